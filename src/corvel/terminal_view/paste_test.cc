// Stories of somebody who pastes pictures.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <chrono>

#include "corvel/terminal_view/testing/desk.h"
#include "headless/attachments/attachment_store.h"
#include "platform/desktop/keyboard.h"
#include "platform/image/image.h"

namespace corvel {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;
using PasteImage = FarCommand::PasteImage;

// The 32 letters a are the receipt that Shelf gives by default, so this is the path the window has
// to make of it.
const std::string path = "~/.ondrel-paste-v1/" + std::string(32, 'a') + ".png";

// One pixel, but encoded for real, so that whatever decodes the clipboard's bytes finds a valid
// PNG. A test that wants a broken picture overwrites the bytes afterwards.
vantor::CopiedPicture picture() {
  auto png = platform::encode_png({.width = 1, .height = 1, .rgba = {1, 2, 3, 4}}).value();
  return {vantor::CopiedPicture::Kind::Png, {png.begin(), png.end()}};
}

// Stands in for the store on the terminal's machine and keeps the last picture in memory. A test
// sets `receipt` to choose the answer, and reads `stored` to learn whether the picture was still
// wanted.
struct Shelf final : headless::AttachmentStore {
  std::string stored;
  std::string receipt = std::string(32, 'a');
  base::Result<std::string> store(uint32_t, std::string_view png,
                                  const headless::StillWanted& still_wanted) override {
    // The question is put at the moment of storing, so a picture called off after its Upload was
    // sent leaves `stored` empty. The receipt is returned either way; it is up to the window not
    // to use it.
    if (still_wanted()) stored = png;
    return receipt;
  }
};

/// A terminal whose shell takes pastes, and a picture on the clipboard.
struct Pasting : Terminal {
  // The escape sequence switches bracketed paste on, without which the window refuses a picture.
  // Settling lets the window take that in before a test presses its first key.
  Pasting() {
    pane.print("\x1b[?2004h");
    desk.settle();
    desk.platform->copied_picture = picture();
  }

  /// The user reads the window.
  void pause() {
    // One second does for both waits that the tests need: the picture counts as late, and keys
    // typed after a loss reach the program again. Work that is already due runs first, before the
    // clock moves.
    desk.settle();
    desk.platform->fake_dispatcher->advance(std::chrono::seconds(1));
  }
  /// What the window asks its worker for next, if it is a step of a picture's way.
  template <class Step>
  std::optional<Step> next() {
    // Settles first, so that a step just set off has reached the queue. One command is taken out
    // whatever it is: if it is of another kind, the result is empty and that command is gone for
    // later checks.
    desk.settle();
    auto command = worker.commands.try_recv();
    auto* paste = command ? std::get_if<PasteImage>(&command->what) : nullptr;
    auto* step = paste ? std::get_if<Step>(&paste->step) : nullptr;
    return step ? std::optional(std::move(*step)) : std::nullopt;
  }
  /// Does the worker's part up to the typing.
  std::optional<PasteImage::Insert> store_picture() {
    // Empty if no Upload was waiting, or if the window made no Insert of the receipt. The caller
    // still has to answer the Insert's `reply`; until then the typed text is held back.
    auto upload = next<PasteImage::Upload>();
    if (!upload) return std::nullopt;
    upload->store(shelf, std::move(upload->reply));
    return next<PasteImage::Insert>();
  }
  // Lets go of the key as well, so that a second call is a new press and not a key held down.
  void press_paste(const char* keys = "ctrl-v") {
    desk.press(keys, 'V');
    desk.release("v", 'V');
  }

  std::shared_ptr<Shelf> shelf = std::make_shared<Shelf>();
};

TEST(Paste, WhatIsTypedFollowsThePicturesPath) {
  Pasting terminal;
  Desk& desk = terminal.desk;
  desk.type("ls ");
  EXPECT_EQ(terminal.worker.asked(), "ls ");
  // From here on the keys wait for the picture, while "ls " has gone out already. That goes for
  // text, Enter and the step to another pane alike.
  terminal.press_paste();
  desk.type(" | wc");
  desk.press("enter", platform::VK_RETURN);
  desk.press("ctrl-tab", platform::VK_TAB);
  auto insert = terminal.store_picture();
  ASSERT_TRUE(insert);
  EXPECT_EQ(insert->path, path);
  EXPECT_TRUE(terminal.shelf->stored.starts_with(headless::png_start));
  // The path has been handed over but the worker has not said that it is typed, so nothing may
  // follow yet.
  EXPECT_EQ(terminal.worker.asked(), "");
  // An empty answer means no problem. It ends the picture, and the queue is replayed in the order
  // of the keys: the text, Enter as \r, then the step.
  insert->reply.try_send(std::nullopt);
  desk.settle();
  EXPECT_EQ(terminal.worker.asked(), " | wc\r<walk 1>");
}

// Told once with nothing typed after the picture and once with a command's end behind it, which
// has to go along when Escape calls the picture off.
TEST(Paste, OneThatTakesItsTimeIsToldOfAndEscapeCallsItOff) {
  for (bool types_on : {false, true}) {
    Pasting terminal;
    Desk& desk = terminal.desk;
    terminal.press_paste();
    if (types_on) desk.type(" | wc");
    desk.press("escape", platform::VK_ESCAPE);
    EXPECT_THAT(desk.seen(), Not(HasSubstr("Снимок не вставлен"))) << "so soon it is the program's";
    terminal.pause();
    EXPECT_THAT(desk.seen(), HasSubstr("Вставка снимка… · Esc — отменить"));
    if (types_on) {
      // The picture is late by now, but this Escape comes right after a letter and not after a
      // pause, so it goes to the program and the picture stays on its way.
      desk.type("i");
      desk.press("escape", platform::VK_ESCAPE);
      EXPECT_THAT(desk.seen(), HasSubstr("Вставка снимка…")) << "somebody types in an editor";
      terminal.pause();
    }
    desk.press("escape", platform::VK_ESCAPE);
    EXPECT_THAT(desk.seen(), HasSubstr("Снимок не вставлен"));
    terminal.pause();
    // Empties what the worker was asked so far, so that the next check sees the x alone.
    terminal.worker.asked();
    desk.type("x");
    EXPECT_EQ(terminal.worker.asked(), "x");
  }
}

// The second picture waits behind the first as typed text does, and the x behind both.
TEST(Paste, TwoPicturesComeInTheirOrder) {
  Pasting terminal;
  terminal.press_paste();
  terminal.press_paste();
  terminal.desk.type("x");
  for (int i = 0; i < 2; ++i) {
    auto insert = terminal.store_picture();
    ASSERT_TRUE(insert);
    insert->reply.try_send(std::nullopt);
    // Nothing lay in the queue behind the Insert, so neither the second picture nor the x went
    // ahead of its turn. The next round settles before it looks, and finds the second Upload then.
    EXPECT_EQ(terminal.worker.commands.try_recv().has_value(), false);
  }
  terminal.desk.settle();
  EXPECT_EQ(terminal.worker.asked(), "x");
}

TEST(Paste, ACommandDoesNotRunWithoutItsPicture) {
  Pasting terminal;
  // Not of the form of a receipt, so the window makes no path of it and store_picture comes back
  // empty.
  terminal.shelf->receipt = "../../etc/passwd";
  terminal.press_paste();
  terminal.desk.type("; rm");
  EXPECT_FALSE(terminal.store_picture());
  EXPECT_THAT(terminal.desk.seen(), HasSubstr(image_not_stored));
  // Typed straight after the loss, so it belongs to the command that was dropped. Sent alone, it
  // would reach the shell as a line of its own.
  terminal.desk.type(" -r x");
  EXPECT_EQ(terminal.worker.asked(), "") << "nor does its end";
  terminal.pause();
  terminal.desk.type("x");
  EXPECT_EQ(terminal.worker.asked(), "x");

  // The next one works.
  terminal.shelf->receipt = std::string(32, 'a');
  terminal.press_paste();
  EXPECT_TRUE(terminal.store_picture());
}

// With a text and a picture on the clipboard, ctrl-v pastes the text between the bracket marks and
// alt-v the picture.
TEST(Paste, TextComesFirstUnlessThePictureIsAskedFor) {
  Pasting terminal;
  Desk& desk = terminal.desk;
  desk.platform->clipboard = vantor::ClipboardItem::from_text("text");
  terminal.press_paste();
  EXPECT_EQ(terminal.worker.asked(), "\x1b[200~text\x1b[201~");
  terminal.press_paste("alt-v");
  auto insert = terminal.store_picture();
  ASSERT_TRUE(insert);
  // Ends the first picture before the next paste is tried, which would otherwise wait behind it.
  insert->reply.try_send(std::nullopt);
  desk.settle();

  // The text is still on the clipboard, yet alt-v does not fall back to it.
  desk.platform->copied_picture.reset();
  terminal.press_paste("alt-v");
  EXPECT_THAT(desk.seen(), HasSubstr("В буфере нет изображения"));
  EXPECT_EQ(terminal.worker.asked(), "");
}

// After alt-v without a picture the next key goes out at once. After ctrl-v with nothing to paste
// it is held back, since it may be the end of a command whose middle is missing.
TEST(Paste, WhoeverAsksForAPictureWhereThereIsNoneTypesOn) {
  Pasting terminal;
  terminal.desk.platform->copied_picture.reset();
  terminal.press_paste("alt-v");  // in Emacs it turns a page
  EXPECT_THAT(terminal.desk.seen(), HasSubstr("В буфере нет изображения"));
  terminal.desk.type("x");
  EXPECT_EQ(terminal.worker.asked(), "x");
  terminal.press_paste();
  terminal.desk.type("x");
  EXPECT_EQ(terminal.worker.asked(), "") << "a text was to be pasted";
}

TEST(Paste, TheUserReadsWhyThereIsNone) {
  Pasting terminal;
  Desk& desk = terminal.desk;
  // Still marked as a PNG, but its bytes can't be decoded.
  desk.platform->copied_picture->bytes = "no picture";
  terminal.press_paste();
  EXPECT_THAT(desk.seen(), HasSubstr("Не удалось прочитать снимок"));

  desk.platform->copied_picture = picture();
  terminal.pause();
  terminal.press_paste();
  // The picture itself is fine this time; the changed number alone makes the window refuse it.
  ++desk.platform->clipboard_number;  // something else is copied before the picture is read
  EXPECT_THAT(desk.seen(), HasSubstr("Не удалось прочитать снимок"));

  desk.platform->is_clipboard_silent = true;
  terminal.press_paste();
  EXPECT_THAT(desk.seen(), HasSubstr("Не удалось прочитать текст из буфера обмена"));
  desk.platform->is_clipboard_silent = false;

  // Takes back what the constructor switched on. The picture is still there, but the program would
  // not be told where a paste begins and ends.
  terminal.pane.print("\x1b[?2004l");
  terminal.press_paste();
  EXPECT_THAT(desk.seen(), HasSubstr("В панели недоступна защищённая вставка"));
  // The worker was not looked at before in this test, so this covers all four attempts.
  EXPECT_EQ(terminal.worker.asked(), "");
}

TEST(Paste, APictureStaysWithItsPane) {
  Pasting terminal;
  Desk& desk = terminal.desk;
  terminal.press_paste();
  desk.type("x");
  auto upload = terminal.next<PasteImage::Upload>();
  ASSERT_TRUE(upload);
  // The window loses the keyboard for a moment, after the Upload has been taken by the worker.
  // That is enough to give the picture up, though the same pane is in front again when the worker
  // stores it.
  desk.system->set_active(false);
  desk.system->set_active(true);
  upload->store(terminal.shelf, std::move(upload->reply));
  EXPECT_FALSE(terminal.next<PasteImage::Insert>());
  EXPECT_EQ(terminal.shelf->stored, "") << "nobody wants it";
  // The x went with the picture; after a pause the y is taken as something new.
  terminal.pause();
  desk.type("y");
  EXPECT_EQ(terminal.worker.asked(), "y");
}

TEST(Paste, APictureEndsWhenSomethingElseComesInFront) {
  Pasting terminal;
  Desk& desk = terminal.desk;
  terminal.press_paste();
  auto upload = terminal.next<PasteImage::Upload>();
  ASSERT_TRUE(upload);
  // Puts something in front of the terminal. Settling gives the window the chance to notice it
  // before the worker asks whether the picture is still wanted.
  desk.press("ctrl-,", platform::VK_OEM_COMMA);
  desk.settle();
  upload->store(terminal.shelf, std::move(upload->reply));
  EXPECT_EQ(terminal.shelf->stored, "") << "nobody wants it";
}

// " a", "b", Enter and "c" are typed before and after the connection breaks. None of them may
// reach the next worker, or Enter would run an "rm" that lacks its file.
TEST(Paste, APictureThatIsLostWithItsConnectionTakesItsCommandAlong) {
  Pasting terminal;
  Desk& desk = terminal.desk;
  desk.type("rm ");
  terminal.press_paste();
  desk.type(" a");
  terminal.worker.connected->connection->mark_lost("the gateway was killed");
  desk.type("b");
  desk.press("enter", platform::VK_RETURN);
  terminal.worker.events.send({WorkerEvent::Status{"Связь потеряна"}});
  desk.type("c");

  Worker again;
  // The new worker takes over the channel on which the window listens, so the window hears it as
  // the successor of the lost one.
  std::swap(again.events, terminal.worker.events);
  again.attach();
  Pane pane(again, "p1", "$ rm ");
  pane.epoch = 2;
  pane.open();
  EXPECT_THAT(desk.seen(), HasSubstr("Снимок не вставлен. Последний ввод мог не дойти."));
  // The one thing the new worker is asked for; nothing of the old queue is among it.
  EXPECT_EQ(again.asked(), "<129x27>");
  terminal.pause();
  desk.type("x");
  EXPECT_EQ(again.asked(), "x");
}

}  // namespace
}  // namespace corvel
