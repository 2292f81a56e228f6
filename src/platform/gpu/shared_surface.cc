/*
 * Shows pictures by writing them into memory that the X server reads for itself, over a connection
 * that belongs to the surface. A picture is read back from the device into the shared segment, the
 * server is asked to copy it into the window, and its completion event says that the memory is
 * free again. Until then is_read_ is set and the segment must not be written or released, so show
 * and the destructor first wait, for a second at most.
 */
#include <poll.h>
#include <sys/ipc.h>
#include <sys/shm.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <cstdlib>

#include "platform/gpu/surface.h"

namespace platform::gpu {
namespace {

using std::chrono::steady_clock;

std::unexpected<base::Error> surface_failure(std::string_view text) {
  return base::fail(base::ErrorKind::Other, std::string(text));
}

/// Memory that this process and the X server both see.
class SharedMemory {
 public:
  ~SharedMemory() {
    // pixels_ is set at the end of a successful open, so a failed one leaves nothing to undo here.
    if (!pixels_) return;
    xcb_shm_detach(connection_, segment_);
    shmdt(pixels_);
  }
  SharedMemory() = default;
  SharedMemory(const SharedMemory&) = delete;
  SharedMemory& operator=(const SharedMemory&) = delete;

  base::Result<> open(xcb_connection_t* connection, size_t bytes) {
    int id = shmget(IPC_PRIVATE, bytes, IPC_CREAT | 0600);
    if (id < 0) return surface_failure("no memory can be shared with the X server");
    void* pixels = shmat(id, nullptr, 0);
    connection_ = connection;
    segment_ = xcb_generate_id(connection);
    bool attached = pixels != reinterpret_cast<void*>(-1) && attach(id);
    // Both sides have tried to attach by now. With the mark set, the kernel frees the segment
    // after the last detach, even if the program ends without running its destructors.
    shmctl(id, IPC_RMID, nullptr);  // goes when both have let go
    if (!attached) {
      if (pixels != reinterpret_cast<void*>(-1)) shmdt(pixels);
      return surface_failure("the X server can't see this machine's memory");
    }
    pixels_ = pixels;
    bytes_ = bytes;
    return {};
  }

  void* pixels() const { return pixels_; }
  size_t bytes() const { return bytes_; }
  xcb_shm_seg_t segment() const { return segment_; }

 private:
  bool attach(int id) {
    auto request = xcb_shm_attach_checked(connection_, segment_, static_cast<uint32_t>(id), 0);
    // Waits for the server's answer; null means that it has attached the segment.
    xcb_generic_error_t* error = xcb_request_check(connection_, request);
    std::free(error);
    return !error;
  }

  xcb_connection_t* connection_ = nullptr;
  xcb_shm_seg_t segment_ = 0;
  void* pixels_ = nullptr;
  size_t bytes_ = 0;
};

class SharedSurface : public Surface {
 public:
  SharedSurface(std::shared_ptr<Device> device, xcb_connection_t* connection, NativeWindow window,
                int depth)
      : device_(std::move(device)),
        connection_(connection),
        window_(static_cast<xcb_window_t>(window)),
        depth_(static_cast<uint8_t>(depth)) {}

  ~SharedSurface() override {
    wait_until_shown(std::chrono::seconds(1));
    // The detach is sent over the connection, so it has to come before the disconnect.
    memory_ = nullptr;
    xcb_disconnect(connection_);
  }

  base::Result<> open() {
    const xcb_query_extension_reply_t* extension = xcb_get_extension_data(connection_, &xcb_shm_id);
    if (!extension || !extension->present) return surface_failure("the X server shares no memory");
    completion_event_ = extension->first_event + XCB_SHM_COMPLETION;
    drawing_ = xcb_generate_id(connection_);
    xcb_create_gc(connection_, drawing_, window_, 0, nullptr);
    // One byte is enough to learn whether the server can attach our memory, while the caller can
    // still choose another way; show makes the real room.
    return make_room(1);
  }

  base::Result<> show(const Texture& picture, AlphaMode alpha_mode) override;
  bool wait_until_shown(std::chrono::milliseconds at_most) override;

 private:
  base::Result<> make_room(size_t bytes) {
    // Room only grows: after 60 by 50 pixels (12000 bytes), a picture of 40 by 30 (4800) uses the
    // same segment. A failure below leaves memory_ empty, and the next call tries again.
    if (memory_ && memory_->bytes() >= bytes) return {};
    memory_ = nullptr;
    auto memory = std::make_unique<SharedMemory>();
    TRY(memory->open(connection_, bytes));
    memory_ = std::move(memory);
    return {};
  }

  std::shared_ptr<Device> device_;
  xcb_connection_t* connection_;
  xcb_window_t window_;
  uint8_t depth_;
  xcb_gcontext_t drawing_ = 0;
  int completion_event_ = 0;
  std::unique_ptr<SharedMemory> memory_;
  bool is_read_ = false;  // by the server, at this moment
};

base::Result<> SharedSurface::show(const Texture& picture, AlphaMode alpha_mode) {
  if (!wait_until_shown(std::chrono::seconds(1)))
    return surface_failure("the X server doesn't answer");
  size_t pixels = size_t{picture.width()} * picture.height();
  TRY(make_room(pixels * 4));
  device_->context().read(
      picture,
      {0, 0, static_cast<int32_t>(picture.width()), static_cast<int32_t>(picture.height())},
      Format::Bgra8, memory_->pixels());
  if (alpha_mode == AlphaMode::Ignore && depth_ == 32) {
    auto* pixel = static_cast<uint32_t*>(memory_->pixels());
    // Alpha is the top byte of each number on a little-endian machine: 0x80000080, a
    // half-transparent blue, becomes 0xFF000080.
    for (size_t i = 0; i < pixels; ++i) pixel[i] |= 0xFF000000;
  }
  auto width = static_cast<uint16_t>(picture.width());
  auto height = static_cast<uint16_t>(picture.height());
  // The 1 before the segment asks for the completion event, without which is_read_ would stay set.
  xcb_shm_put_image(connection_, window_, drawing_, width, height, 0, 0, width, height, 0, 0,
                    depth_, XCB_IMAGE_FORMAT_Z_PIXMAP, 1, memory_->segment(), 0);
  is_read_ = true;
  if (xcb_flush(connection_) <= 0) return surface_failure("the X server is gone");
  return {};
}

bool SharedSurface::wait_until_shown(std::chrono::milliseconds at_most) {
  auto deadline = steady_clock::now() + at_most;
  while (is_read_) {
    // The queue is emptied before poll, which sees only the socket: an event that xcb has already
    // taken in would be waited for in vain.
    while (xcb_generic_event_t* event = xcb_poll_for_event(connection_)) {
      // An error stands for a picture too: the window was closed.
      int type = event->response_type & 0x7F;
      if (type == completion_event_ || type == 0) is_read_ = false;
      std::free(event);
    }
    // Rounded towards zero, so that less than a millisecond counts as 0: one poll that doesn't
    // block, and the loop ends. Even with at_most at 0 the queue has been looked at once.
    auto left =
        std::chrono::duration_cast<std::chrono::milliseconds>(deadline - steady_clock::now());
    if (!is_read_ || left.count() < 0 || xcb_connection_has_error(connection_)) break;
    pollfd server{xcb_get_file_descriptor(connection_), POLLIN, 0};
    poll(&server, 1, static_cast<int>(left.count()));
    if (left.count() == 0) break;
  }
  return !is_read_;
}

}  // namespace

base::Result<std::unique_ptr<Surface>> open_shared_surface(std::shared_ptr<Device> device,
                                                           NativeWindow window,
                                                           const WindowLook& look) {
  if (!look.is_bgra) return surface_failure("the window's pixels are of another kind");
  // The surface owns the connection, so its destructor closes it when open fails. xcb_connect
  // gives an object even on failure, and open then finds no extension.
  auto surface = std::make_unique<SharedSurface>(std::move(device), xcb_connect(nullptr, nullptr),
                                                 window, look.depth);
  TRY(surface->open());
  return surface;
}

}  // namespace platform::gpu
