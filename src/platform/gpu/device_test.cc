/*
 * Runs devices against the real driver and checks the outcome by reading single pixels back. Each
 * test gets a fresh device, its context and a target of 8 x 8 from the fixture; the thread of the
 * test is the one that draws. Tests that draw rather than clear send rectangles as records to the
 * small shaders below.
 */
#include <gmock/gmock.h>

#include <thread>

#include "base/log.h"
#include "platform/gpu/driver.h"

namespace platform::gpu {
namespace {

// One rectangle a record: left, top, right and bottom as parts of the target, then
// its colour.
constexpr std::string_view rectangle_vs = R"(#version 450
struct Rectangle { vec4 edges; vec4 color; };
layout(binding = 1, std430) readonly buffer Records { Rectangle rectangles[]; };
layout(location = 0) flat out vec4 color;
void main() {
  Rectangle rectangle = rectangles[gl_VertexID >> 2];
  vec2 corner = vec2(gl_VertexID & 1, gl_VertexID >> 1 & 1);
  vec2 place = mix(rectangle.edges.xy, rectangle.edges.zw, corner);
  gl_Position = vec4(place.x * 2 - 1, 1 - place.y * 2, 0, 1);
  color = rectangle.color;
})";
constexpr std::string_view rectangle_ps = R"(#version 450
layout(location = 0) flat in vec4 color;
layout(location = 0) out vec4 drawn;
void main() { drawn = color; })";

// Has to match the shader's struct: under std430 that is two vec4 without padding, 32 bytes a
// record.
struct Rectangle {
  std::array<float, 4> edges;
  std::array<float, 4> color;
};

class DeviceTest : public testing::Test {
 protected:
  using Pixel = std::array<uint8_t, 4>;

  // Reads a box of one texel, as right and bottom are exclusive. Asking for Rgba8 gives red,
  // green, blue, alpha whatever the texture's own format.
  static Pixel pixel(Device& device, const Texture& texture, int x, int y) {
    Pixel found;
    device.context().read(texture, {x, y, x + 1, y + 1}, Format::Rgba8, found.data());
    return found;
  }
  Pixel pixel(int x, int y) { return pixel(*device, target, x, y); }

  void draw(Buffer& buffer, std::initializer_list<Rectangle> rectangles) {
    std::span<const Rectangle> records(rectangles.begin(), rectangles.size());
    // A failed assertion leaves only this helper; the test itself goes on.
    ASSERT_TRUE(context.write(buffer, std::as_bytes(records)));
    // 1 is the binding of Records in rectangle_vs.
    context.set_records(1, buffer);
    // The shader takes four vertices a record. Vertex 6 reads record 6 >> 2 = 1 and has the corner
    // (0, 1), the left bottom one.
    context.draw_quads(0, static_cast<uint32_t>(records.size()));
  }

  // The order counts: members are initialised from top to bottom, and the two below need the
  // device.
  std::shared_ptr<Device> device = driver().create_device(Adapter::Default).value();
  Context& context = device->context();
  Texture target = device->create_texture({.width = 8, .height = 8}).value();
};

constexpr std::array<uint8_t, 4> red{255, 0, 0, 255};
constexpr std::array<uint8_t, 4> green{0, 255, 0, 255};
constexpr std::array<uint8_t, 4> blue{0, 0, 255, 255};

TEST_F(DeviceTest, TheFirstRowIsTheTopRowEverywhere) {
  context.clear(target, {0, 0, 1, 1});
  // Covers columns 2 and 3 of row 0 only, so the pixel just below must stay blue.
  constexpr Box top{2, 0, 4, 1};
  context.clear(target, {1, 0, 0, 1}, std::span(&top, 1));
  constexpr uint8_t green_in_bgra[] = {0, 255, 0, 255};
  context.update(target, {7, 1, 8, 2}, green_in_bgra);
  EXPECT_EQ(pixel(2, 0), red);
  EXPECT_EQ(pixel(2, 1), blue);
  EXPECT_EQ(pixel(7, 1), green);
  EXPECT_EQ(pixel(7, 7), blue);

  Texture copy = device->create_texture({.width = 8, .height = 8}).value();
  // Source row 1 and destination row 5 aren't mirror images of each other, so a flip on either
  // side would miss the green texel.
  context.copy_region(copy, 0, 5, target, {7, 1, 8, 2});
  EXPECT_EQ(pixel(*device, copy, 0, 5), green);
}

TEST_F(DeviceTest, RecordsMayBeWrittenAgainWhileEarlierDrawsWait) {
  Program program = device->create_program(rectangle_vs, rectangle_ps).value();
  Buffer buffer = device->create_buffer(Buffer::Use::Records, 2 * sizeof(Rectangle)).value();
  context.clear(target, {});
  context.set_targets(target);
  context.set_viewport({0, 0, 8, 8});
  context.set_program(program);
  context.set_blend(std::nullopt);
  // A quarter of 8 rows is 2: red fills rows 0 and 1, green rows 2 and 3.
  draw(buffer, {{{0, 0, 1, 0.25f}, {1, 0, 0, 1}}, {{0, 0.25f, 1, 0.5f}, {0, 1, 0, 1}}});
  // Overwrites the first record, perhaps before the draw above has run. If that draw saw the new
  // content, the red rows would be missing.
  draw(buffer, {{{0, 0.5f, 1, 1}, {0, 0, 1, 1}}});
  EXPECT_EQ(pixel(0, 1), red);
  EXPECT_EQ(pixel(7, 2), green);
  EXPECT_EQ(pixel(0, 7), blue);

  context.set_blend(Blend{BlendFactor::One, BlendFactor::InverseSourceAlpha, BlendFactor::One,
                          BlendFactor::InverseSourceAlpha});
  // The colour is already multiplied by its alpha of one half. Over blue this gives green 0.5 *
  // 255 = 127.5 and blue 255 * (1 - 0.5) = 127.5, which may round either way.
  draw(buffer, {{{0, 0, 1, 1}, {0, 0.5f, 0, 0.5f}}});
  EXPECT_NEAR(pixel(0, 7)[1], 128, 1);
  EXPECT_NEAR(pixel(0, 7)[2], 127, 1);
}

TEST_F(DeviceTest, OtherThreadsCreateWhileThisOneDraws) {
  for (int round = 0; round < 5; ++round) {
    Texture texture;
    Program program;
    std::thread other([&] {
      texture = device->create_texture({.width = 4, .height = 4}).value();
      program = device->create_program(rectangle_vs, rectangle_ps).value();
      // Dies on the other thread, so its name has to wait for the drawing thread.
      Texture dropped_here = device->create_texture({.width = 64, .height = 64}).value();
    });
    for (int i = 0; i < 20; ++i) context.clear(target, {1, 0, 0, 1});
    // Only after the join may this thread touch what the other one assigned.
    other.join();
    context.clear(texture, {0, 0, 1, 1});
    EXPECT_EQ(pixel(*device, texture, 3, 3), blue);
    EXPECT_TRUE(program);
    context.flush();
  }
}

TEST_F(DeviceTest, FailuresAreTold) {
  EXPECT_FALSE(device->create_texture({.width = 0, .height = 8}));
  // Above the limit of 16384.
  EXPECT_FALSE(device->create_texture({.width = 20'000, .height = 8}));
  // The vertex shader is good, so the error comes from the pixel shader.
  base::Result<Program> broken =
      device->create_program(rectangle_vs, "#version 450\nvoid main( {}");
  ASSERT_FALSE(broken);
  EXPECT_THAT(broken.error().text, testing::HasSubstr("compiling a shader"));
}

TEST_F(DeviceTest, MistakesAreLoggedAndForgotten) {
  std::string log;
  base::set_log_sink([&](base::LogLevel, std::string_view, std::string_view text) { log += text; });
  context.copy_region(target, 0, 0, target, {0, 0, 99, 99});
  // The sink refers to the local log, so it must be gone before that is.
  base::set_log_sink({});
  EXPECT_THAT(log, testing::HasSubstr("GL_INVALID"));
  // An old GL error must not count as a failure of this creation.
  EXPECT_TRUE(device->create_texture({.width = 8, .height = 8}));
}

TEST_F(DeviceTest, ALostDeviceStaysLostAndCanStillBeUsed) {
  auto chain = driver().create_swap_chain(device, {.width = 8, .height = 8}).value();
  EXPECT_TRUE(chain->present());
  device->lose();
  // A result that tests false holds an error: the device is lost.
  EXPECT_FALSE(device->removed_reason());
  EXPECT_FALSE(chain->present());
  // lose() only sets a flag, so the GL context behind it still works and the clear takes effect.
  context.clear(target, {1, 0, 0, 1});

  std::shared_ptr<Device> next = driver().create_device(Adapter::Software).value();
  Texture texture = next->create_texture({.width = 8, .height = 8}).value();
  next->context().clear(texture, {0, 1, 0, 1});
  // Two devices now take turns on one thread, and each must reach its own textures.
  EXPECT_EQ(pixel(*next, texture, 0, 0), green);
  EXPECT_EQ(pixel(0, 0), red) << "the old one's textures are still there";
}

}  // namespace
}  // namespace platform::gpu
