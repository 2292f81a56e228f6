/*
 * Puts scenes on a window's screen through a DirectXRenderer and replaces that renderer when its
 * device is lost. Creation and recovery both go through attach, which builds a renderer at the
 * remembered size and may fall back from glass to an opaque surface. The atlas outlives the
 * renderers, so a caller can keep its pointer across a device loss. A null renderer_ is the state
 * without a usable surface: drawing fails then, while resizing just records the size for the next
 * attach.
 */
#include "vantor/render/window_renderer.h"

#include <fmt/format.h>

#include <thread>

#include "base/log.h"
#include "vantor/platform/key_present.h"
#include "vantor/platform/stand_present.h"
#include "vantor/render/env_switch.h"
#include "vantor/render/gpu_driver_info.h"
#include "vantor/render/log_names.h"
#include "vantor/render/present_pacing.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;

}  // namespace

// ---- Getting a renderer ----

WindowRenderer::WindowRenderer(const WindowRendererOptions& options)
    : options_(options), paces_frames_(!env_switch("VANTOR_DISABLE_FRAME_LATENCY_WAIT")) {
  if (perf_enabled()) timer_.emplace();
  if (!paces_frames_) {
    base::log(base::LogLevel::Info, window_log,
              "VANTOR_DISABLE_FRAME_LATENCY_WAIT is set; the swap chain is not waitable");
  }
}

base::Result<std::unique_ptr<WindowRenderer>> create_window_renderer(
    const GpuDevices& devices, const WindowRendererOptions& options) {
  auto window = std::make_unique<WindowRenderer>(options);
  // The atlas has to exist before attach, which hands it on to the new renderer.
  window->atlas_ = std::make_shared<GpuAtlas>(devices);
  if (base::Result<> attached = window->attach(devices); !attached) {
    base::Error error = std::move(attached).error();
    error.text = "Creating DirectX renderer: " + error.text;
    return std::unexpected(std::move(error));
  }
  return window;
}

base::Result<> WindowRenderer::attach(const GpuDevices& devices) {
  base::Result<> attached = attach_once(devices, options_.disable_composition);
  // A second try only makes sense if glass was wanted and the first try used composition.
  // Otherwise the first error is the answer.
  if (attached || !options_.glass || options_.disable_composition) return attached;
  base::log(base::LogLevel::Warn, window_log,
            "Corvel could not attach its composition surface; using an opaque HWND chain: {}",
            attached.error().text);
  return attach_once(devices, true);
}

base::Result<> WindowRenderer::attach_once(const GpuDevices& devices, bool disable_composition) {
  auto renderer =
      TRY(DirectXRenderer::create(devices, {options_.window, disable_composition}, atlas_));
  // The surface gets its size before renderer_ is set, so a failure here leaves renderer_ as it
  // was. Until the first call of resize the size is 1 by 1.
  TRY(renderer->resize(width_, height_));
  renderer_ = std::move(renderer);
  return {};
}

void WindowRenderer::recover_from_device_loss(const GpuDevices& devices) {
  if (renderer_) {
    // The old surface has to be gone before the window can have another.
    renderer_->device().context().clear_state();
    renderer_ = nullptr;
  }
  // The old timer belongs to the lost device's context. Where none was kept, none is made.
  if (timer_) timer_.emplace();
  // This comes before attach, since the next renderer draws from the same atlas on the new device.
  atlas_->handle_device_lost(devices);
  // Five tries with four pauses block the calling thread for at least 400 ms if all fail.
  // renderer_ is then still null, and draw reports an error until a later recovery succeeds.
  for (int attempt = 0; attempt < 5; ++attempt) {
    if (attempt > 0) std::this_thread::sleep_for(100ms);
    base::Result<> attached = attach(devices);
    if (attached) return;
    base::log(base::LogLevel::Error, window_log, "DirectXRenderer handling device lost: {}",
              attached.error().text);
  }
  base::log(base::LogLevel::Error, window_log,
            "No usable DirectX surface on the replacement device");
}

base::Result<> WindowRenderer::resize(uint32_t width, uint32_t height) {
  // The size is kept even without a renderer, so that the next attach_once can use it.
  width_ = width;
  height_ = height;
  return renderer_ ? renderer_->resize(width, height) : base::Result<>();
}

std::optional<GpuDriverInfo> WindowRenderer::gpu_driver_info() const {
  if (!renderer_) return std::nullopt;
  return describe_driver(renderer_->device().identity());
}

// ---- A frame ----

bool WindowRenderer::is_ready_for_frame() {
  // A wait of 0 ms only asks and doesn't block. Without a renderer or without pacing there is
  // nothing to wait for.
  return !renderer_ || !paces_frames_ || renderer_->swap_chain().wait_for_frame(0ms);
}

void WindowRenderer::wait_for_last_frame() {
  // This also covers a null renderer_, which makes the dereference below valid, and keeps frames
  // that needn't wait out of the statistics.
  if (is_ready_for_frame()) return;
  gpu::SwapChain& chain = renderer_->swap_chain();
  Instant start = std::chrono::steady_clock::now();
  // The result is ignored: after 100 ms drawing goes on whether or not the last frame was
  // reported.
  chain.wait_for_frame(100ms);
  Duration waited = std::chrono::steady_clock::now() - start;
  with_perf_stats([&](PerfStats& stats) {
    ++stats.latency_waits;
    stats.longest_latency_wait = std::max(stats.longest_latency_wait, waited);
  });
}

base::Result<> WindowRenderer::draw(const Scene& scene) {
  if (!renderer_) return base::fail(base::ErrorKind::Other, "no DirectX device");
  if (!renderer_->swap_chain().back_buffer())
    return base::fail(base::ErrorKind::Other, "back buffer unavailable");
  wait_for_last_frame();

  gpu::Context& context = renderer_->device().context();
  GpuTimer* timer = timer_ ? &*timer_ : nullptr;
  Instant now = std::chrono::steady_clock::now();
  PassCounters counters{};
  if (timer) timer->begin_frame(context);
  // The result is kept rather than returned at once, so that the timer is ended and idle textures
  // are released after a failed draw too.
  base::Result<> drawn = renderer_->draw(scene, opaque_backing_, now, timer, counters);
  if (timer) {
    timer->end_frame(context);
    with_perf_stats([&](PerfStats& stats) { stats.record_pass_counters(counters); });
  }
  renderer_->release_idle_textures(now);
  TRY(std::move(drawn));

  // The picture is read before present, while the back buffer holds this frame. Clearing the
  // request first makes it good for one frame; if drawing failed above, it stays for the next.
  if (std::exchange(capture_requested_, false)) TRY(capture());
  if (StandPresent* stand = stand_present()) wait_for_present_time(*stand);
  if (base::Result<> shown = renderer_->swap_chain().present(); !shown) {
    shown.error().text = "Presenting swap chain failed: " + shown.error().text;
    return shown;
  }
  // Reached only after a successful present, so failed frames aren't noted.
  if (StandPresent* stand = stand_present()) stand->note_present(std::chrono::steady_clock::now());
  key_present::mark_presented();
  return {};
}

base::Result<> WindowRenderer::capture() {
  const gpu::Texture& picture = renderer_->swap_chain().back_buffer();
  gpu::Box all{0, 0, static_cast<int32_t>(picture.width()), static_cast<int32_t>(picture.height())};
  CapturedFrame frame{{all.right, all.bottom}, {}};
  // Four bytes for a pixel. The cast comes first so that the whole product is computed as size_t.
  frame.rgba.resize(static_cast<size_t>(picture.width()) * picture.height() * 4);
  renderer_->device().context().read(picture, all, gpu::Format::Rgba8, frame.rgba.data());
  captured_ = std::move(frame);
  return {};
}

base::Result<CapturedFrame> WindowRenderer::take_captured_frame() {
  if (!renderer_) return base::fail(base::ErrorKind::Other, "no DirectX device");
  if (!captured_) return base::fail(base::ErrorKind::Other, "no DirectX frame captured");
  // Taking the picture empties captured_, so a second call fails until another frame was captured.
  return *std::exchange(captured_, std::nullopt);
}

}  // namespace vantor
