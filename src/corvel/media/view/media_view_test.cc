/*
 * Checks the zoom on its own, and then the whole view in a fake window, by the text that is drawn
 * there. A `Page` starts a real player on a small animation but keeps its events to itself. The
 * view sees only the frame and status that `show()` or a test hands it, so it may show a film of
 * 3000 frames while the player runs the animation. Commands do reach the player, and `await()`
 * reads its events to see what they did. `show()` has to come first, as it makes the page that the
 * other helpers use.
 */
#include "corvel/media/view/media_view.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;
using vantor::Bounds;
using vantor::Point;
using vantor::Size;

// ---- Zoom ----

constexpr Bounds room{{100, 50}, {400, 200}};
// In this room the large one fits at 200 / 800 = 0.25 and the small one at 200 / 20 = 10.
constexpr Size large{800, 800}, small{40, 20};

TEST(MediaZoom, StaysWithinItsLimits) {
  struct Case {
    std::optional<float> before;
    float factor;
    Size picture;
    float after;
  };
  // 7 * 1.25 = 8.75 is held at 8, and 0.12 * 0.5 = 0.06 at 0.1. A picture that fits beyond these
  // limits moves them: the small one stays at 10, and the one 8000 wide at 400 / 8000 = 0.05.
  // Factors of 0 and below change nothing.
  for (const Case& c :
       {Case{7, 1.25f, large, 8}, Case{0.12f, 0.5f, large, 0.1f},
        // It fits at 0.25 and at 10, and at 0.05, where it may stay.
        Case{{}, 2, large, 0.5f}, Case{{}, 1.25f, small, 10}, Case{{}, 0.5f, small, 5},
        Case{{}, 0.8f, {8000, 100}, 0.05f}, Case{1, 0, large, 1}, Case{1, -2, large, 1}}) {
    MediaZoom zoom{.fixed = c.before, .room = room};
    zoom.zoom_at(c.factor, {}, c.picture);
    EXPECT_FLOAT_EQ(zoom.scale(c.picture), c.after) << c.factor;
  }
  // Without a room there is nothing to fit into, and the zoom refuses.
  MediaZoom unseen;
  EXPECT_FALSE(unseen.zoom_at(2, {}, large));
}

TEST(MediaZoom, KeepsThePlaceUnderThePointer) {
  MediaZoom zoom{.fixed = 1, .room = room};
  constexpr Point pointer{180, 90};
  // The pointer's place as a share of the picture's width, which must stay the same at every
  // scale. At first the picture starts at (-100, -250), so it is (280 / 800, 340 / 800) = (0.35,
  // 0.425).
  auto part_at = [&] {
    const Bounds place = zoom.place(large);
    return (pointer - place.origin) * (1 / place.size.width);
  };
  const Point before = part_at();
  for (float factor : {1.5f, 1.5f, 0.8f}) {
    ASSERT_TRUE(zoom.zoom_at(factor, pointer, large));
    EXPECT_NEAR(part_at().x, before.x, 1e-4);
    EXPECT_NEAR(part_at().y, before.y, 1e-4);
  }
}

TEST(MediaZoom, ThePictureCannotLeaveItsRoom) {
  MediaZoom zoom{.fixed = 1, .room = room};
  // The picture is 400 wider and 600 higher than its room, so it can move by 200 and 300 from the
  // middle. Its left edge ends at the room's left, 100, and its lower edge at 250.
  zoom.pan_to({1000, -1000}, large);
  EXPECT_EQ(zoom.place(large), (Bounds{{100, -550}, large}));
  // Smaller than its room, it stays in the middle whatever is asked: 100 + (400 - 40) / 2 = 280
  // and 50 + (200 - 20) / 2 = 140.
  zoom.pan_to({50, 50}, small);
  EXPECT_EQ(zoom.place(small), (Bounds{{280, 140}, small}));
}

// ---- Buttons, keys and the pointer ----

/// An animation without end: its thread hears the commands, and what it shows is played here.
std::string endless() {
  using namespace std::string_literals;
  // The text has zero bytes in it. The `s` suffix keeps its full length, where a plain literal
  // would end at the first of them.
  return "GIF89a\1\0\1\0\x80\0\0\xFF\0\0\0\xFF\0"
         "\x21\xFF\x0BNETSCAPE2.0\3\1\0\0\0"s +
         "\x21\xF9\4\4\xFF\xFF\0\0,\0\0\0\0\1\0\1\0\0\2\2\x44\1\0"s +
         "\x21\xF9\4\4\xFF\xFF\0\0,\0\0\0\0\1\0\1\0\0\2\2\x44\1\0;"s;
}

struct Page {
  MediaView media;
  bool is_compact = false;

  explicit Page(bool has_audio) {
    auto bytes = std::make_shared<std::string>(endless());
    MediaPlayer player = MediaPlayer::start({.input = {*bytes, bytes}}).value();
    // Set by hand, so that the sound buttons can be tried with a picture that has no sound. This
    // and taking the events out must be done before the player is moved into the view.
    player.control->has_audio = has_audio;
    player.control->volume = 70;
    events = std::move(player.events);
    media.open(std::move(player));
  }
  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Page>& cx) {
    // Holds the page weakly, so that listeners don't keep it alive. `notify()` has the page drawn
    // again after each change.
    MediaView::Owner owner = [page = cx.weak()](const auto& change, vantor::Window&,
                                                vantor::App& app) {
      (void)page.update(app, [&](Page& self, vantor::EntityContext<Page>& cx) {
        change(self.media);
        cx.notify();
      });
    };
    return vantor::div()
        .size_full()
        .column()
        .child(vantor::div().flex_1().child(
            media.render_picture(Material::of_window(window), owner, window)))
        .child(media.render_bar({Material::of_window(window), is_compact}, owner));
  }
  base::Receiver<MediaEvent> events;
};

class MediaViewTest : public testing::Test {
 protected:
  void show(std::optional<PlaybackStatus> status, bool has_audio = false) {
    // Each call makes a new page with its own player and window, so nothing is left of the one
    // before.
    shown.emplace(has_audio);
    shown->system->resize({1200, 400});
    shown->update([&](Page& page, auto&) {
      // Four bytes for each pixel. The frame is always needed, as the bar has no buttons without a
      // picture.
      page.media.take(MediaFrame{{{400, 200, std::vector<uint8_t>(400 * 200 * 4)}}});
      if (status) page.media.take(*status);
    });
    // Draws once, so that the room and the track have their bounds before a test uses the pointer.
    seen();
  }
  std::string seen() {
    // Asks for a new drawing first, since a test may have changed the page directly.
    shown->update([](auto&, auto& cx) { cx.notify(); });
    return shown->seen();
  }
  bool press(std::string_view key, vantor::Modifiers held = {}) {
    return shown->update([&](Page& page, auto&) { return page.media.press_key(key, held); });
  }
  /// What the player was told, by what it tells.
  PlaybackStatus await(std::function<bool(const PlaybackStatus&)> is_wanted) {
    return shown->update([&](Page& page, auto&) {
      while (true) {
        // Waits for the next event and drops those that don't match, so a status that never comes
        // would hold the test here.
        MediaEvent event = page.events.recv().value();
        auto* status = std::get_if<PlaybackStatus>(&event);
        if (status && is_wanted(*status)) return *status;
      }
    });
  }

  std::optional<vantor::ShownView<Page>> shown;
};

PlaybackStatus film(uint64_t current) {
  // 3000 frames of 40 ms are 120 s, shown as 2:00.
  return {.total = 3000, .interval = std::chrono::milliseconds(40), .current = current};
}

TEST_F(MediaViewTest, ButtonsSayHowItIs) {
  // 25 frames make a second, so this is 65 s, shown as 1:05.
  show(film(25 * 65), true);
  EXPECT_THAT(seen(),
              AllOf(HasSubstr(" Пауза\n"), HasSubstr(" 1:05 / 2:00\n"), HasSubstr(" Звук 70%\n"),
                    HasSubstr(" 1×\n"), HasSubstr(" Цикл\n"), Not(HasSubstr("Вписать"))));
  press("m");
  press("space");
  EXPECT_THAT(seen(), AllOf(HasSubstr(" Продолжить\n"), HasSubstr(" Без звука\n")));
  shown->update([](Page& page, auto&) { page.is_compact = true; });
  EXPECT_THAT(seen(), AllOf(HasSubstr(" Пуск\n"), HasSubstr(" Выкл\n"), HasSubstr(" ↻\n"),
                            Not(HasSubstr("1:05"))));
  // Louder is heard again, and no more than all of it.
  for (int i = 0; i < 4; ++i) press("up");
  // From 70 the four steps go to 80, 90, 100 and 100 again. The first of them also ended the
  // muting, or "Выкл" would be shown.
  EXPECT_THAT(seen(), HasSubstr(" 100%\n"));

  // What was told before the player heard of it changes nothing.
  shown->update([](Page& page, auto&) { page.media.take(film(25 * 66)); });
  // `film()` sets no count of commands, while the pause above was counted, so the view keeps its
  // own state.
  EXPECT_THAT(seen(), HasSubstr(" Пуск\n"));
  press("space");
  EXPECT_THAT(seen(), HasSubstr(" Пауза\n"));

  // Without an interval it is an animation: frames are counted from 1 in the text, and the zoom
  // buttons are there.
  show(PlaybackStatus{.total = 12, .current = 2});
  EXPECT_THAT(seen(),
              AllOf(HasSubstr(" Кадр 3 / 12"), HasSubstr(" Вписать\n"), Not(HasSubstr("Звук"))));
  show(std::nullopt);
  EXPECT_THAT(seen(), AllOf(HasSubstr("Ctrl + колесо"), Not(HasSubstr("Пауза"))));
}

TEST_F(MediaViewTest, KeysMeanWhatThePictureCanDo) {
  show(std::nullopt);
  EXPECT_FALSE(press("space"));
  // Without a status the key goes to the view keys, which don't know it.
  EXPECT_FALSE(press("up"));
  EXPECT_TRUE(press("+", {.control = true}));
  EXPECT_FALSE(press("b", {.control = true}));
  EXPECT_FALSE(press("b", {.alt = true}));
  // The window leaves 1200 × 368 above the bar. There 400 × 200 fits at 368 / 200 = 1.84, and one
  // step makes that 2.3.
  EXPECT_THAT(seen(), HasSubstr(" 230%\n"));
  press("1");
  EXPECT_THAT(seen(), HasSubstr(" Вписать\n"));

  show(film(0));
  // For a film the key goes to the sound keys, and those refuse without sound.
  EXPECT_FALSE(press("+"));
  EXPECT_FALSE(press("m"));
  EXPECT_TRUE(press("s"));
  EXPECT_EQ(await([](auto& status) { return status.speed != 1; }).speed, 1.5f);
}

TEST_F(MediaViewTest, AClickPausesAndADragMoves) {
  show(PlaybackStatus{.total = 2});
  constexpr Point middle{600, 180};
  shown->click(middle);
  // The player itself has to say so, as the button changes before it has heard of the click.
  await([](auto& status) { return status.state == PlayState::Paused; });
  EXPECT_THAT(seen(), HasSubstr(" Продолжить\n"));

  // 1.84 * 1.25^6 is about 7.02, below the limit of 8. The picture is then some 2800 wide and can
  // be moved in its room of 1200.
  for (int i = 0; i < 6; ++i) press("+");
  const std::string before = seen();
  shown->press(middle);
  // Far beyond the threshold of 3, so the release must not count as a click: the label below still
  // has to say that it is paused.
  shown->move(middle + Point{50, 2}, vantor::MouseButton::Left);
  shown->release(middle + Point{50, 2});
  EXPECT_NE(seen(), before);
  EXPECT_THAT(seen(), HasSubstr(" Продолжить\n"));
}

TEST_F(MediaViewTest, TheTrackSeeksOnThePressAndWhereItIsLetGo) {
  show(film(0));
  const std::string scene = seen();
  // The track ends where the position begins.
  Point end;
  // Goes back from the position to the "text" entry that it belongs to, which begins with its
  // place.
  const size_t line = scene.rfind("text ", scene.find("0:00 / 2:00"));
  ASSERT_EQ(std::sscanf(scene.c_str() + line, "text %f,%f", &end.x, &end.y), 2) << scene;
  // The bar's gap of 5 and the track's margin of 6 lie between, so 14 to the left is 3 inside the
  // track. The bar is 32 high and ends at 400, which puts its middle at 384.
  const Point right{end.x - 14, 384};
  shown->click(right);
  EXPECT_THAT(seen(), HasSubstr(" 1:59 / 2:00")) << "it needn't wait for the player";
  shown->press(right);
  await([](auto& status) { return status.current == 1; });
  // Well past the track's left end and above it: the drag must go on there, and its fraction is
  // cut to 0. That differs from what the press sent, so the release seeks again.
  shown->move(right - Point{2000, 50}, vantor::MouseButton::Left);
  shown->release(right - Point{2000, 50});
  await([](auto& status) { return status.current == 0; });
}

}  // namespace
}  // namespace corvel
