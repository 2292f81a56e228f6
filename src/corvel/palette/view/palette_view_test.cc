/*
 * Draws the palette in a simulated window and checks what can be seen and what a press or key asks
 * for. Client owns the palette and the view's memory, as a real window would, and notes the index
 * of each effect without carrying it out. The fixture looks texts up in the written record of the
 * drawn frame, clicks at their place and changes the palette through updates that ask for a new
 * frame. The later tests look into the drawn scene itself, for focus rings and for letters that
 * overlap.
 */
#include "corvel/palette/view/palette_view.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <charconv>
#include <ranges>

#include "corvel/dictation/voice_settings.h"
#include "corvel/palette/settings_pages.h"
#include "corvel/palette/testing/sample_session.h"
#include "corvel/palette/view/palette_keys.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

constexpr SlotId here{1};

/// A palette whose window carries out nothing, but notes what it was asked for.
struct Client {
  // Both live here and not in render, since they have to last from frame to frame.
  std::shared_ptr<Palette> palette = std::make_shared<Palette>();
  PaletteViewMemory memory;
  std::vector<size_t> effects;

  explicit Client(std::string_view session) {
    // The source is named before the servers are shown, and both name the slot `here`.
    palette->set_source({here});
    show(sample_session(session));
  }
  void show(std::shared_ptr<const ProjectedSession> session, std::optional<PaneKey> active = {}) {
    palette->show_servers({{.slot = here, .target = "local", .session = std::move(session)}},
                          {here, std::move(active)});
  }
  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Client>& cx) {
    // A weak handle, so that a handler kept in a drawn frame does not keep the view itself alive.
    auto act = [view = cx.weak()](PaletteAction action, vantor::Window&, vantor::App& app) {
      (void)view.update(app, [&](Client& self, auto& cx) {
        // act may return nothing, when a press changes just the palette; then no index is noted.
        // An effect is noted by its position in the variant `what`, which the constants below
        // refer to.
        if (auto effect = self.palette->act(std::move(action)))
          self.effects.push_back(effect->what.index());
        cx.notify();
      });
    };
    // The view gets a copy of the memory, while other tests read rows_per_page from the Client's
    // own after a frame was drawn. They rely on the copies having their state in common.
    return palette_view(
        {.palette = palette, .memory = memory, .insets = {12, 12, 36}, .on_action = act}, window,
        cx.app());
  }
};

class PaletteViewTest : public testing::Test {
 protected:
  // Starts anew each time: emplace destroys an earlier view, which lets a test open several
  // sessions one after the other.
  vantor::ShownView<Client>& open(std::string_view session) {
    shown.emplace(session);
    shown->system->resize({940, 600});
    return *shown;
  }
  /// Where the text stands; the last one of several.
  std::optional<vantor::Point> find(std::string_view text) {
    const std::string seen = shown->seen();
    // The space before and the line break after tie the match to the end of a line, so "Space-5"
    // does not find "Space-50". A longer text that ends with the wanted words does match: "Дом"
    // finds "Space Дом".
    size_t at = seen.rfind(fmt::format(" {}\n", text));
    if (at == std::string::npos) return std::nullopt;
    // Goes back to the start of the line and past its first word. In "text 24,80 Проект" x is read
    // as 24 up to the comma and y as 80 after it. On the first line rfind gives npos, and adding 1
    // wraps to 0, the start of the record.
    const char* line = seen.data() + seen.rfind('\n', at) + 1 + std::string_view("text ").size();
    vantor::Point place;
    const char* comma = std::from_chars(line, seen.data() + at, place.x).ptr;
    std::from_chars(comma + 1, seen.data() + at, place.y);
    return place;
  }
  void click(std::string_view text, size_t clicks = 1) {
    std::optional<vantor::Point> place = find(text);
    // A failed ASSERT leaves just this helper; the test itself goes on after it.
    ASSERT_TRUE(place) << text << " is missing in:\n" << shown->seen();
    shown->click(*place + vantor::Point{2, -2}, clicks);
  }
  template <class F>
  auto with_palette(F f) {
    // Serves for reading as well as for changes, and asks for a new frame in either case. The
    // result is returned by value, so it may be used after the update is over.
    return shown->update([&](Client& self, auto& cx) {
      cx.notify();
      return f(*self.palette);
    });
  }
  std::string selected() {
    return with_palette([](Palette& palette) -> std::string {
      const SessionList& list = palette.sessions();
      return list.selected() ? list.title(list.rows()[*list.selected()]) : "";
    });
  }
  std::vector<size_t> effects() {
    // Empties the list too, so each check sees what was asked for since the one before.
    return shown->update([](Client& self, auto&) { return std::exchange(self.effects, {}); });
  }

  std::optional<vantor::ShownView<Client>> shown;
  // Positions in the variant of effects; they have to follow when its alternatives change their
  // order.
  static constexpr size_t open_pane = 1;
  static constexpr size_t set_favorite = 2;
};

TEST_F(PaletteViewTest, DoesWhatIsPressed) {
  open("Проект[: make vim] Игры[: bash]");
  click("Проект");
  EXPECT_TRUE(find("vim"));
  // Both panes of the opened space have a star, and find takes the last, that of "vim".
  click("☆");  // of the last pane
  EXPECT_EQ(effects(), std::vector{set_favorite});
  EXPECT_EQ(selected(), "Проект") << "the star doesn't choose the row";
  click("Имена · F2");
  EXPECT_EQ(selected(), "vim");
  EXPECT_TRUE(find("Рабочее пространство"));
  click("make");
  EXPECT_EQ(effects(), std::vector{open_pane});
  // The request to open "make" is never answered, as Client carries nothing out, so the palette
  // lets nothing else begin. That is also why the page of appearance does not open below, though
  // the same click opens it in the next test. The star before did not hold things up in this way.
  click("Новая сессия");
  EXPECT_TRUE(effects().empty()) << "one after the other";
  click("Оформление");
  EXPECT_FALSE(find("Плавно"));
}

TEST_F(PaletteViewTest, AFormTakesItsPlace) {
  open("Проект[: make]");
  click("Space", 1);  // the button below the list
  EXPECT_TRUE(find("Имя…"));
  EXPECT_FALSE(find("Проект"));
  // The line break is shown as the two characters \n and does not split the line, but such a name
  // is refused on creation.
  with_palette([](Palette& palette) { palette.type("a\nb"); });
  EXPECT_TRUE(find("a\\nb"));
  click("Создать Space");
  EXPECT_TRUE(find("Ошибка: Введите имя без перевода строки и управляющих символов."));
  click("Отмена");
  EXPECT_TRUE(find("Проект"));
  click("Оформление");
  EXPECT_TRUE(find("Плавно"));
}

TEST_F(PaletteViewTest, AllOfItCanBeDoneWithKeys) {
  open("Проект[Сборка: make vim] Игры[: bash]");
  std::string effects;
  auto press = [&](std::string_view keys) {
    // Every key gets its own update and its own frame, because paging depends on what was drawn
    // last. A key that nobody takes is typed as text if its name is one character long, so "m"
    // goes into the filter while "tab" does not.
    for (auto word : std::views::split(keys, ' ')) {
      auto keystroke = vantor::Keystroke::parse(std::string_view(word)).value();
      shown->update([&](Client& self, auto& cx) {
        PaletteKeyUse use =
            press_palette_key(*self.palette, self.memory, {.keystroke = keystroke}, {});
        if (!use.is_taken && keystroke.key.size() == 1) self.palette->type(keystroke.key);
        if (use.effect) effects += fmt::format("{} ", use.effect->what.index());
        cx.notify();
      });
      shown->draw();
    }
  };
  press("right right right right");
  EXPECT_EQ(selected(), "make");
  press("f2");
  EXPECT_TRUE(find("Рабочее пространство"));
  press("pagedown escape");
  EXPECT_FALSE(find("Рабочее пространство"));
  // "max" less its last letter leaves "ma", which finds "make". Once the filter is empty again,
  // the selection is back on the row it was on before the typing.
  press("left left left left down m a x backspace");
  EXPECT_EQ(selected(), "make");
  press("backspace backspace");
  EXPECT_EQ(selected(), "Игры");
  press("tab enter n e w");
  EXPECT_TRUE(find("new"));
  press("escape");
  EXPECT_FALSE(find("new"));
  EXPECT_EQ(effects, "");
  // "v" filters down to "vim" and enter opens it. The names, the filter and the new name that was
  // given up have asked the window for nothing until then.
  press("v enter");
  EXPECT_EQ(effects, fmt::format("{} ", open_pane));
  press("escape");
  EXPECT_EQ(effects, fmt::format("{} 6 ", open_pane)) << "to the terminal";
}

std::string many() {
  std::string text;
  for (int i = 0; i < 60; ++i) text += fmt::format("Space-{}[: x{}] ", i, i);
  return text;
}

TEST_F(PaletteViewTest, TheSelectedRowIsSeenAndOthersKeepTheirPlace) {
  open(many());
  shown->draw();
  for (int i = 1; i < 60; ++i) {
    with_palette([](Palette& palette) { palette.move_selection(1); });
    ASSERT_TRUE(find(fmt::format("Space-{}", i)));
  }
  // From row 59 back by 30 is row 29, which leaves Space-31 in sight a little below the selection.
  with_palette([](Palette& palette) { palette.move_selection(-30); });
  ASSERT_TRUE(find("Space-29"));
  const float place = find("Space-31")->y;
  auto session = sample_session(many(), 2);
  // A space in front moves every row down by one. Were the place kept as an index or a distance
  // from the top, Space-31 would now stand elsewhere.
  session->spaces.insert(session->spaces.begin(), {"new", "Новый", "", {}});
  shown->update([&](Client& self, auto& cx) {
    self.show(session);
    cx.notify();
  });
  EXPECT_EQ(find("Space-31")->y, place) << "another client has created a space above it";

  with_palette([](Palette& palette) { palette.type("Space-5"); });
  EXPECT_TRUE(find("Space-5"));
  with_palette([](Palette& palette) {
    while (!palette.sessions().filter().empty()) palette.delete_char();
  });
  EXPECT_EQ(find("Space-31")->y, place) << "where it was before anything was typed";
  const size_t page =
      shown->update([](Client& self, auto&) { return self.memory.rows_per_page(); });
  EXPECT_GT(page, 5u);
  EXPECT_LT(page, 15u);
}

TEST_F(PaletteViewTest, WhyAStarWasNotKeptComesIntoSight) {
  open(many());
  // Scrolls the top of the list away first, so that the message cannot be in sight by chance.
  with_palette([](Palette& palette) { palette.move_selection(50); });
  EXPECT_FALSE(find("Space-0"));
  with_palette([](Palette& palette) { palette.show_settings_error("no disk"); });
  EXPECT_TRUE(find("Ошибка: no disk"));
}

TEST_F(PaletteViewTest, TheHeadingsOfServersComeIntoSight) {
  std::string session;
  for (int i = 0; i < 60; ++i) session += fmt::format("Space-{}[: x y] ", i);
  open(session);
  EXPECT_TRUE(find("Space-0"));
  with_palette([](Palette& palette) {
    // A copy, so that the session is still there while show_servers replaces the servers it came
    // from.
    const ConnectedServer first = palette.sessions().server();
    palette.show_servers({{.slot = here, .label = "First", .session = first.session},
                          {.slot = SlotId{2}, .label = "Second", .session = first.session}},
                         {here});
  });
  ASSERT_TRUE(find("First"));
  EXPECT_GT(find("First")->y, find("Поиск…")->y) << "below the filter";
}

TEST_F(PaletteViewTest, TheNextOneBeginsWithTheShownTerminalInSight) {
  open(many());
  with_palette([](Palette& palette) { palette.act(*palette.action_of(Button::ExpandAll)); });
  EXPECT_FALSE(find("x50"));
  shown->update([](Client& self, auto& cx) {
    auto session = sample_session(many());
    const PaneKey active{"local", session->rows[50].instance_uuid, session->rows[50].pane_id};
    // The new palette gets the memory of the old one, but the view's memory is blank. So where the
    // list stood before cannot help, and the active pane must bring itself into sight.
    self.palette = std::make_shared<Palette>(self.palette->memory());
    self.memory = {};
    self.palette->set_source({here, active});
    self.show(session, active);
    cx.notify();
  });
  EXPECT_TRUE(find("x50"));
  EXPECT_EQ(selected(), "x50");
}

TEST_F(PaletteViewTest, NamesBeginWithTheirPaneInALowWindow) {
  open("Проект[: make vim]");
  shown->system->resize({1000, 260});
  click("Проект");
  with_palette([](Palette& palette) {
    palette.move_selection(2);
    palette.act({PaletteAction::ToggleNames{*palette.sessions().selected_key()->pane()}});
  });
  // Looked at repeatedly, so that a list which scrolls on after the first look is noticed.
  for (int frame = 0; frame < 3; ++frame) EXPECT_TRUE(find("vim")) << frame;
}

TEST_F(PaletteViewTest, TheSelectedRowStaysInAWindowThatIsMadeLower) {
  open(many());
  shown->system->resize({940, 900});
  with_palette([](Palette& palette) { palette.move_selection(10); });
  ASSERT_TRUE(find("Space-10"));
  // Goes down and up again, so that growing is covered as well as shrinking.
  for (float height : {700, 260, 500, 220}) {
    shown->system->resize({940, height});
    EXPECT_TRUE(find("Space-10")) << height;
  }
}

TEST_F(PaletteViewTest, TheSelectedRowStaysWhenAServerAboveItGrows) {
  auto show = [&](std::string_view above) {
    with_palette([&](Palette& palette) {
      palette.show_servers({{.slot = here, .session = sample_session(above, 2)},
                            {.slot = SlotId{2}, .session = sample_session("Дом[: top vi]")}},
                           {here});
    });
  };
  for (bool has_message : {false, true}) {
    open("Проект[: vim]");
    show("Проект[: vim]");
    with_palette([&](Palette& palette) {
      if (has_message) {
        // The slot belongs to neither of the two servers.
        palette.show_list_error("Связь потеряна", SlotId{3});
        palette.move_selection(1);  // the error has taken the selection away
      }
      palette.move_selection(2);
    });
    EXPECT_TRUE(find("Space Дом"));
    // The first server grows from one space to sixty, all of them above the selected row.
    show(many());
    EXPECT_TRUE(find("Space Дом")) << has_message;
  }
}

TEST_F(PaletteViewTest, TheSelectedRowStaysWhenItsNamesGo) {
  open(many());
  shown->system->resize({940, 260});
  with_palette([](Palette& palette) { palette.act(*palette.action_of(Button::ExpandAll)); });
  auto press = [&](std::string_view key) {
    shown->update([&](Client& self, auto& cx) {
      const vantor::Keystroke keystroke{.key = std::string(key)};
      press_palette_key(*self.palette, self.memory, {.keystroke = keystroke}, {});
      cx.notify();
    });
    shown->draw();
  };
  // These are distances, not positions: the second pass moves on from the row where the first one
  // ended.
  for (int row : {21, 119}) {
    with_palette([&](Palette& palette) { palette.move_selection(row); });
    const std::string pane = selected();
    press("f2");
    EXPECT_TRUE(find(pane));
    press("f2");
    EXPECT_TRUE(find(pane));
    // Opens the names once more and scrolls them, so that they are closed from a place other than
    // their beginning.
    press("f2");
    press("pagedown");
    press("f2");
    EXPECT_TRUE(find(pane));
  }
}

TEST_F(PaletteViewTest, APageOfMachinesIsAsLongAsTheWindowIsHigh) {
  open("Проект[: make]");
  with_palette([](Palette& palette) {
    Machines::Catalog machines;
    for (int i = 0; i < 100; ++i) machines.places.push_back({{fmt::format("m{}", i), 1}, "far"});
    palette.show_servers({{.slot = here, .target = "far:office"}}, {here});
    palette.machines.are_offered = true;
    palette.machines.set_catalog(std::make_shared<Machines::Catalog>(std::move(machines)));
  });
  // Tells how far one pagedown goes from the first machine, which is the length of a page. The
  // frame has to be drawn after the resize, as the length comes from what was drawn.
  auto page = [&](float height) {
    shown->system->resize({940, height});
    with_palette([](Palette& palette) { palette.act({PaletteAction::Focus{FleetRow{0}}}); });
    shown->draw();
    return shown->update([](Client& self, auto&) {
      press_palette_key(*self.palette, self.memory, {.keystroke = {.key = "pagedown"}}, {});
      return std::get<FleetRow>(self.palette->focus()).index;
    });
  };
  const size_t low = page(300);
  const size_t high = page(900);
  EXPECT_TRUE(low > 1 && low < 6) << low;
  EXPECT_TRUE(high > 14 && high < 20) << high;
}

TEST_F(PaletteViewTest, HasRoomForSomethingInEveryWindow) {
  open("Проект[: make vim]");
  for (float width : {360, 450, 700, 2000}) {
    for (float height : {220, 260, 400, 1000}) {
      shown->system->resize({width, height});
      EXPECT_TRUE(find("Проект")) << width << " by " << height;
    }
  }
}

/// Calls `f` with each record of that kind.
template <class Record, class F>
void each_drawn(const vantor::Scene& scene, F f) {
  vantor::SceneBatches batches = scene.batches();
  while (std::optional<vantor::SceneBatch> batch = batches.next()) {
    // A batch holds records of a single kind, so get_if gives null for the others and they are
    // passed over.
    if (const auto* records = std::get_if<std::span<const Record>>(&*batch))
      std::ranges::for_each(*records, f);
  }
}

/// How many letters lie over another one.
size_t count_covered(const vantor::Scene& scene) {
  std::vector<vantor::Bounds> letters;
  size_t count = 0;
  each_drawn<vantor::MonochromeSprite>(scene, [&](const vantor::MonochromeSprite& glyph) {
    // Just the visible part counts, so letters that are scrolled or clipped away cover nothing.
    const vantor::Bounds letter = glyph.bounds.intersect(glyph.content_mask);
    // Compares with the letters drawn before, and a letter counts once however many it covers. A
    // common area of 1 by 20 is let through, one of 2 by 2 is not.
    count += std::ranges::any_of(letters, [&](const vantor::Bounds& other) {
      const vantor::Size common = letter.intersect(other).size;
      return common.width > 1 && common.height > 1;  // neighbours share a pixel
    });
    letters.push_back(letter);
  });
  return count;
}

TEST_F(PaletteViewTest, EachPageCanBeReadAndPressedInATile) {
  open("Проект[: make vim] Игры[: bash]");
  // With a profile for the voice and headless servers present, the pages for both are meant to be
  // offered, which makes the navigation as crowded as it gets.
  shown->app->set_global(VoiceSettings{.profile = VoiceProfile()});
  with_palette([](Palette& palette) {
    palette.has_headless = true;
    palette.act(*palette.action_of(Button::ExpandAll));
  });
  const vantor::Size sizes[] = {{240, 200}, {240, 260}, {240, 300}, {240, 480}, {320, 200},
                                {320, 480}, {360, 220}, {480, 300}, {640, 480}};
  for (const vantor::Size& size : sizes) {
    shown->system->resize(size);
    for (const SettingsPage& page : settings_pages()) {
      SCOPED_TRACE(fmt::format("{} at {} by {}", page.label.view(), size.width, size.height));
      with_palette([&](Palette& palette) {
        // Goes back to the sessions and puts the focus on the tab without opening it, so that it
        // is the click below that has to change the page.
        palette.act({PaletteAction::ShowPage{Page::Sessions}});
        palette.act({PaletteAction::Focus{page.page}});
      });
      shown->draw();
      const vantor::Hsla accent = shown->with_window([](vantor::Window& window, vantor::App&) {
        return Material::of_window(window).accent();
      });
      vantor::Bounds ring;
      vantor::Bounds seen;
      each_drawn<vantor::Quad>(*shown->system->last_scene, [&](const vantor::Quad& quad) {
        // The focus ring is known by a border of 2 in the accent colour.
        if (quad.border_widths.top != 2 || quad.border_color != accent) return;
        ring = quad.bounds;
        seen = bounds_union(seen, quad.bounds.intersect(quad.content_mask));
      });
      // `seen` joins the visible parts of all rings, `ring` is the whole of the last one. They
      // differ if the ring is clipped, or if another one stands elsewhere.
      EXPECT_EQ(seen, ring);
      shown->click(ring.center());
      EXPECT_EQ(with_palette([](Palette& palette) { return palette.page(); }), page.page);
      EXPECT_EQ(count_covered(*shown->system->last_scene), 0u) << shown->seen();
    }
  }
}

TEST_F(PaletteViewTest, NamesOfOthersBreakNothing) {
  open("Проект[: make]");
  auto session = sample_session("Проект[: make]", 2);
  session->spaces[0].label = "a\x1b[31m\nb";
  // The tree in `spaces` and the flat `rows` hold their own copies of the names, so each is
  // spoiled separately: the list reads the first, the line about the current pane the second.
  ProjectedRow& row = session->spaces[0].tabs[0].panes[0].row;
  row.title = "first\nsecond" + std::string(1'000'000, 'x');
  row.directory = std::string(1'000'000, 'y');
  session->rows[0].space_label = "a\nb";
  session->rows[0].directory = "/home";
  const PaneKey active{"local", session->rows[0].instance_uuid, session->rows[0].pane_id};
  shown->update([&](Client& self, auto& cx) {
    self.show(session, active);
    self.palette->act(*self.palette->action_of(Button::ExpandAll));
    cx.notify();
  });
  // Here the line break has become a space, in the list it is written out, and a title ends at it
  // with an ellipsis.
  EXPECT_TRUE(find("Текущая панель · a b · s1 · /home")) << shown->seen();
  EXPECT_TRUE(find("a\\u{1b}[31m\\nb"));
  EXPECT_TRUE(find("first…"));
}

}  // namespace
}  // namespace corvel
