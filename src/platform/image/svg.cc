/*
 * Draws an SVG file into RGBA pixels with librsvg, which is loaded at run time instead of being
 * linked. The first drawing looks up the functions it needs, and later ones use the same table.
 * Cairo draws directly into the memory of the result, whose pixels are then rearranged in place
 * from cairo's layout to plain RGBA.
 */
#include "platform/image/svg.h"

#include <dlfcn.h>
#include <librsvg/rsvg.h>

#include <memory>

#include "platform/image/codecs.h"

namespace platform {
namespace {

/// What a drawing takes of librsvg, and of cairo and GLib behind it.
struct Library {
  decltype(&rsvg_handle_new_from_data) open;
  decltype(&rsvg_handle_render_document) draw;
  decltype(&g_object_unref) close;
  decltype(&g_error_free) free_error;
  decltype(&cairo_image_surface_create_for_data) create_surface;
  decltype(&cairo_surface_destroy) destroy_surface;
  decltype(&cairo_create) create_context;
  decltype(&cairo_destroy) destroy_context;
};

template <class F>
bool find(void* file, const char* name, F*& function) {
  function = reinterpret_cast<F*>(dlsym(file, name));
  return function != nullptr;
}

// Runs the lookup once, even with several threads, and keeps its outcome: after a failure, later
// calls get the same error without another try. The library is never closed after success, so the
// pointers stay good.
const base::Result<Library>& library() {
  static const auto loaded = []() -> base::Result<Library> {
    Library found;
    void* file = dlopen("librsvg-2.so.2", RTLD_NOW);
    // A lookup through this handle also searches the libraries that librsvg depends on, which is
    // how the cairo and GLib functions are found. The first one missing ends the chain, and
    // dlerror() then tells of it.
    if (file && find(file, "rsvg_handle_new_from_data", found.open) &&
        find(file, "rsvg_handle_render_document", found.draw) &&
        find(file, "g_object_unref", found.close) && find(file, "g_error_free", found.free_error) &&
        find(file, "cairo_image_surface_create_for_data", found.create_surface) &&
        find(file, "cairo_surface_destroy", found.destroy_surface) &&
        find(file, "cairo_create", found.create_context) &&
        find(file, "cairo_destroy", found.destroy_context)) {
      return found;
    }
    return base::fail(base::ErrorKind::NotFound, std::string("SVG: ") + dlerror());
  }();
  return loaded;
}

}  // namespace

base::Result<Pixels> draw_svg(std::span<const uint8_t> file, uint32_t width, uint32_t height) {
  Pixels pixels = TRY(blank_pixels(width, height, {}));
  const Library& svg = TRY(library());
  GError* error = nullptr;
  auto failure = [&] {
    // The text is copied before the error that owns it is freed.
    std::string text = std::string("SVG: ") + (error ? error->message : "it can't be drawn");
    if (error) svg.free_error(error);
    return base::fail(base::ErrorKind::InvalidData, std::move(text));
  };
  std::unique_ptr<RsvgHandle, decltype(svg.close)> drawing(
      svg.open(file.data(), file.size(), &error), svg.close);
  if (!drawing) return failure();

  {
    // The block ends the context and then the surface before the loop below changes the pixels, so
    // cairo is done with the memory by then.
    std::unique_ptr<cairo_surface_t, decltype(svg.destroy_surface)> surface(
        svg.create_surface(pixels.rgba.data(), CAIRO_FORMAT_ARGB32, static_cast<int>(width),
                           static_cast<int>(height), static_cast<int>(width * 4)),
        svg.destroy_surface);
    std::unique_ptr<cairo_t, decltype(svg.destroy_context)> context(
        svg.create_context(surface.get()), svg.destroy_context);
    const RsvgRectangle everywhere{0, 0, static_cast<double>(width), static_cast<double>(height)};
    if (!svg.draw(drawing.get(), context.get(), &everywhere, &error)) return failure();
  }
  // Cairo has blue first, and colours that are multiplied by alpha.
  for (auto pixel = pixels.rgba.begin(); pixel != pixels.rgba.end(); pixel += 4) {
    std::swap(pixel[0], pixel[2]);
    // A colour of 64 under alpha 128 becomes 64 * 255 / 128 = 127. With alpha 0 there is nothing
    // to divide by, and the pixel stays as it is.
    for (int color = 0; pixel[3] != 0 && color < 3; ++color)
      pixel[color] = static_cast<uint8_t>(pixel[color] * 255 / pixel[3]);
  }
  return pixels;
}

}  // namespace platform
