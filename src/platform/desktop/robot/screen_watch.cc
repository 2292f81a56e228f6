/*
 * Looks for colours on the screen of the display. `ScreenWatch` holds two pictures in memory
 * shared with the X server, one of the whole screen for searching and counting, and one of a
 * single pixel for `color_at`. Each question takes a fresh copy, and the top byte of every pixel
 * is ignored when colours are compared.
 */
#include "platform/desktop/robot/screen_watch.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>
#include <X11/extensions/XShm.h>
#include <sys/ipc.h>
#include <sys/shm.h>

#include <algorithm>
#include <span>

#include "base/fatal.h"
#include "platform/desktop/robot/selection_source.h"

namespace platform::robot {
namespace {

/// A part of the screen, which the display copies into memory that it shares with us.
class Picture {
 public:
  Picture(Display* display, int width, int height) : display_(display) {
    int screen = DefaultScreen(display);
    image_ = XShmCreateImage(display, DefaultVisual(display, screen),
                             static_cast<unsigned>(DefaultDepth(display, screen)), ZPixmap, nullptr,
                             &memory_, static_cast<unsigned>(width), static_cast<unsigned>(height));
    // The rest reads each pixel as one uint32_t and reserves four bytes for it, so other formats
    // are refused.
    if (!image_ || image_->bits_per_pixel != 32) base::fatal("the display can't be read");
    memory_.shmid = shmget(IPC_PRIVATE, pixels() * 4, IPC_CREAT | 0600);
    memory_.shmaddr = image_->data = static_cast<char*>(shmat(memory_.shmid, nullptr, 0));
    XShmAttach(display, &memory_);
    // The server has to attach the segment before the next line marks it for removal, so this
    // waits until it has.
    XSync(display, False);
    shmctl(memory_.shmid, IPC_RMID, nullptr);  // gone with the last one who has it
  }
  ~Picture() {
    XShmDetach(display_, &memory_);
    // XDestroyImage would free the data, but that is shared memory, which shmdt gives back.
    image_->data = nullptr;
    XDestroyImage(image_);
    shmdt(memory_.shmaddr);
  }
  Picture(const Picture&) = delete;

  // The result points into the shared memory, so the next `take` overwrites it. The whole picture
  // has to lie on the screen from `corner` on, or the server refuses the request.
  std::span<const uint32_t> take(ScreenPoint corner) {
    XShmGetImage(display_, DefaultRootWindow(display_), image_, corner.x, corner.y, AllPlanes);
    return {reinterpret_cast<const uint32_t*>(image_->data), pixels()};
  }
  int width() const { return image_->width; }

 private:
  size_t pixels() const { return static_cast<size_t>(image_->width * image_->height); }

  Display* const display_;
  XShmSegmentInfo memory_{};
  XImage* image_;
};

// 0xFF336699 becomes 0x336699. A colour to compare with must have a top byte of 0, or nothing
// matches it.
uint32_t color_of(uint32_t pixel) {
  return pixel & 0xFFFFFF;
}

}  // namespace

struct ScreenWatch::Pictures {
  explicit Pictures(Display* display)
      : display(display),
        screen(std::make_unique<Picture>(display, DisplayWidth(display, DefaultScreen(display)),
                                         DisplayHeight(display, DefaultScreen(display)))),
        pixel(std::make_unique<Picture>(display, 1, 1)) {}
  // The pictures detach their memory through the display, so they go before it is closed. Left to
  // the members' own destruction, they would go after.
  ~Pictures() {
    screen.reset();
    pixel.reset();
    XCloseDisplay(display);
  }

  Display* const display;
  std::unique_ptr<Picture> screen;
  std::unique_ptr<Picture> pixel;
};

ScreenWatch::ScreenWatch() : pictures_(std::make_unique<Pictures>(open_display())) {}
ScreenWatch::~ScreenWatch() = default;

std::optional<ScreenPoint> ScreenWatch::wait_for(uint32_t color,
                                                 std::chrono::milliseconds at_most) {
  auto deadline = std::chrono::steady_clock::now() + at_most;
  do {
    std::span<const uint32_t> pixels = pictures_->screen->take({});
    auto place = std::ranges::find(pixels, color, color_of);
    // `continue` goes on to the loop's condition, so the deadline holds here too. With an
    // `at_most` of 0 the screen is still looked at once.
    if (place == pixels.end()) continue;
    auto index = static_cast<int>(place - pixels.begin());
    int width = pictures_->screen->width();
    // Pixels lie row by row: with a width of 1920, index 3845 is x = 5, y = 2. The place found is
    // the topmost one, and the leftmost in its row.
    return ScreenPoint{index % width, index / width};
  } while (std::chrono::steady_clock::now() < deadline);
  return std::nullopt;
}

int ScreenWatch::count(uint32_t color) {
  return static_cast<int>(std::ranges::count(pictures_->screen->take({}), color, color_of));
}

uint32_t ScreenWatch::color_at(ScreenPoint place) {
  // The picture of one pixel spares copying the whole screen.
  return color_of(pictures_->pixel->take(place)[0]);
}

}  // namespace platform::robot
