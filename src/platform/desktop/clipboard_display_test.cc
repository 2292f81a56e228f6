/*
 * Tests the clipboard and file drops on a real X display, against xclip, scripted owners and raw X
 * clients. A typical test notes the sequence number, lets another program copy, waits until the
 * number changes and then pastes, because news of a new owner arrives some time after the copy.
 * The helpers copy and paste go through the whole Windows-like sequence of opening, handing over
 * memory and closing. Data is compared as bytes in the form of the Windows format, so texts are
 * expected with their final NUL.
 */
#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cstring>
#include <future>
#include <thread>

#include "base/utf16.h"
#include "platform/desktop/clipboard.h"
#include "platform/desktop/drag_drop.h"
#include "platform/desktop/robot/clipboard_owner.h"
#include "platform/desktop/robot/drag_source.h"
#include "platform/desktop/robot/robot.h"
#include "platform/desktop/robot/test_window.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

using robot::run;
using robot::settle;
using robot::wait;
using testing::ElementsAre;

void copy(UINT format, std::string_view bytes) {
  ASSERT_TRUE(OpenClipboard(nullptr));
  EmptyClipboard();
  HGLOBAL memory = GlobalAlloc(GMEM_MOVEABLE, bytes.size());
  std::memcpy(GlobalLock(memory), bytes.data(), bytes.size());
  GlobalUnlock(memory);
  // GlobalUnlock returns 0 both on failure and when the last lock is gone; the error code tells
  // which.
  EXPECT_EQ(GetLastError(), ERROR_SUCCESS);
  // From here the memory belongs to the clipboard, so it isn't freed here.
  EXPECT_NE(SetClipboardData(format, memory), nullptr);
  EXPECT_TRUE(CloseClipboard());
}

// No value when the clipboard can't be opened, and also when it has no such data or its owner
// doesn't answer.
std::optional<std::string> paste(UINT format) {
  if (!OpenClipboard(nullptr)) return std::nullopt;
  std::optional<std::string> bytes;
  if (HGLOBAL memory = GetClipboardData(format)) {
    // Copied before closing, because the handle is valid no longer than that.
    bytes.emplace(static_cast<const char*>(GlobalLock(memory)), GlobalSize(memory));
    GlobalUnlock(memory);
  }
  CloseClipboard();
  return bytes;
}

std::string utf16_bytes(std::string_view text) {
  std::u16string units = base::to_utf16(text);
  // Includes the final NUL, which data() guarantees behind the text: one unit such as "п" gives (1
  // + 1) * 2 = 4 bytes.
  return std::string(reinterpret_cast<const char*>(units.data()), (units.size() + 1) * 2);
}

class Clipboard : public testing::Test {
 protected:
  TestWindow window;
};

// The window's thread is busy all the while: a thread of its own answers.
TEST_F(Clipboard, GivesTextToOtherProgramsAndTakesTheirs) {
  DWORD before = GetClipboardSequenceNumber();
  EXPECT_NE(before, 0u);
  copy(CF_UNICODETEXT, utf16_bytes("Привет, 端"));
  DWORD own = GetClipboardSequenceNumber();
  EXPECT_NE(own, before);
  EXPECT_EQ(run("xclip", {"-o", "-selection", "clipboard"}), "Привет, 端");
  EXPECT_EQ(paste(CF_UNICODETEXT), utf16_bytes("Привет, 端"));
  // Pasting our own text must not count as new content.
  EXPECT_EQ(GetClipboardSequenceNumber(), own);

  // With -loops xclip stays for that many requests, as a paste may need more than one.
  run("xclip", {"-selection", "clipboard", "-loops", "9"}, "other");
  EXPECT_TRUE(wait([&] { return GetClipboardSequenceNumber() != own; }));
  EXPECT_EQ(paste(CF_UNICODETEXT), utf16_bytes("other"));
  // The last byte, FF, can't occur in UTF-8 and has to come out as U+FFFD, while the letters
  // before it survive.
  run("xclip", {"-selection", "clipboard", "-loops", "9"}, "Gr\xC3\xBC\xC3\x9F\xFF");
  EXPECT_TRUE(wait([&] { return paste(CF_UNICODETEXT) == utf16_bytes("Grüß\uFFFD"); }));
}

TEST_F(Clipboard, TakesTheBestOfSeveralTexts) {
  const DWORD before = GetClipboardSequenceNumber();
  // The full text is last in the owner's order: the first is the escaped form as six plain
  // characters, the second a question mark. Taking the first that fits would fail here.
  robot::ClipboardOwner other({{"text/plain", R"(\u043f)"}, {"STRING", "?"}, {"UTF8_STRING", "п"}});
  ASSERT_TRUE(wait([&] { return GetClipboardSequenceNumber() != before; }));
  EXPECT_EQ(paste(CF_UNICODETEXT), utf16_bytes("п"));
}

TEST_F(Clipboard, HasWhatWasCopiedRightAfterAnotherProgramsCopy) {
  OwnConnection other;
  XWindow owner = XCreateSimpleWindow(other, DefaultRootWindow(+other), 0, 0, 1, 1, 0, 0, 0);
  Atom clipboard = XInternAtom(other, "CLIPBOARD", false);
  for (int i = 0; i < 100; ++i) {
    XSetSelectionOwner(other, clipboard, owner, CurrentTime);
    // The server now knows the other owner, but its notice may still be on the way to us. If that
    // were handled after our own copy, it would drop the new content and xclip would get nothing.
    XSync(other, false);
    std::string text = std::to_string(i);
    copy(CF_UNICODETEXT, utf16_bytes(text));
    EXPECT_EQ(run("xclip", {"-o", "-selection", "clipboard"}), text);
  }
}

TEST_F(Clipboard, ExchangesLargePicturesInPieces) {
  std::string png = "\x89PNG\r\n\x1a\n";
  // With the 8 bytes of the signature this makes 3145736 bytes: 12 full pieces of 256 KiB and one
  // of 8 bytes. Without i / 251 the pattern would repeat every 256 bytes, and a lost or swapped
  // full piece could look like its neighbour.
  for (int i = 0; i < 3 << 20; ++i) png += static_cast<char>(i * 7 + i / 251);
  UINT format = RegisterClipboardFormatW("PNG");

  DWORD before = GetClipboardSequenceNumber();
  run("xclip", {"-selection", "clipboard", "-t", "image/png"}, png);
  ASSERT_TRUE(wait([&] { return GetClipboardSequenceNumber() != before; }));
  EXPECT_TRUE(IsClipboardFormatAvailable(format));
  EXPECT_FALSE(IsClipboardFormatAvailable(CF_UNICODETEXT));
  // Compared outside the macro, so that a failure doesn't print megabytes.
  EXPECT_TRUE(paste(format) == png);

  copy(format, png);
  EXPECT_TRUE(run("xclip", {"-o", "-selection", "clipboard", "-t", "image/png"}) == png);
}

TEST_F(Clipboard, IsFilledWhileAnotherThreadReadsIt) {
  ASSERT_TRUE(OpenClipboard(nullptr));
  // The same thread can't open it twice, yet the other thread below can, since each opens it for
  // itself.
  EXPECT_FALSE(OpenClipboard(nullptr));
  std::thread([] { copy(CF_UNICODETEXT, utf16_bytes("copied meanwhile")); }).join();
  EXPECT_TRUE(CloseClipboard());
  // A second close fails, as nothing is open any more.
  EXPECT_FALSE(CloseClipboard());
  EXPECT_EQ(paste(CF_UNICODETEXT), utf16_bytes("copied meanwhile"));
}

TEST_F(Clipboard, GivesUpOnAProgramThatHangs) {
  DWORD before = GetClipboardSequenceNumber();
  robot::ClipboardOwner hanging({{"UTF8_STRING", "lost"}});
  ASSERT_TRUE(wait([&] { return GetClipboardSequenceNumber() != before; }));
  // Shows that the owner answers at first, so that the failure below comes from hanging alone.
  EXPECT_EQ(paste(CF_UNICODETEXT), utf16_bytes("lost"));
  hanging.hang();
  EXPECT_EQ(paste(CF_UNICODETEXT), std::nullopt);
  before = GetClipboardSequenceNumber();
  // A request left over from the silent program must not stand in the way of the next owner.
  robot::ClipboardOwner other({{"UTF8_STRING", "found"}});
  ASSERT_TRUE(wait([&] { return GetClipboardSequenceNumber() != before; }));
  EXPECT_EQ(paste(CF_UNICODETEXT), utf16_bytes("found"));
}

// Most programs end where the window that they send to is gone, and what was copied goes with them.
TEST_F(Clipboard, WhatItGivesUpStaysWithItsProgram) {
  DWORD before = GetClipboardSequenceNumber();
  // In a thread of its own, since the call lasts until the shell has ended.
  auto owner = std::async(std::launch::async, [] {
    return run("sh", {"-c",
                      "head -c 3000000 /dev/zero | "
                      "xclip -quiet -loops 1 -selection clipboard -t image/png && echo sent"});
  });
  ASSERT_TRUE(wait([&] { return GetClipboardSequenceNumber() != before; }));
  ASSERT_TRUE(OpenClipboard(nullptr));
  // The limit is far below the 3000000 bytes, so the caller gets its error early while the rest is
  // still taken in.
  EXPECT_EQ(GetClipboardDataWithin(RegisterClipboardFormatW("PNG"), 100'000), nullptr);
  EXPECT_EQ(GetLastError(), ERROR_FILE_TOO_LARGE);
  CloseClipboard();
  // Waits for the shell; the output proves that xclip could send everything although nobody wanted
  // it.
  EXPECT_EQ(owner.get(), "sent\n");

  before = GetClipboardSequenceNumber();
  robot::Running other("sh", {"-c", "printf text | xclip -quiet -selection clipboard"});
  ASSERT_TRUE(wait([&] { return GetClipboardSequenceNumber() != before; }));
  other.pause();
  EXPECT_EQ(paste(CF_UNICODETEXT), std::nullopt);
  other.go_on();
  // Tried repeatedly, because the program may need a moment to answer again after the pause.
  EXPECT_TRUE(wait([&] { return paste(CF_UNICODETEXT) == utf16_bytes("text"); }));
}

TEST_F(Clipboard, WaitsAsLongAsItIsToldForAProgramThatHasToMakeItsData) {
  const DWORD before = GetClipboardSequenceNumber();
  robot::ClipboardOwner slow({{"UTF8_STRING", "made"}});
  ASSERT_TRUE(wait([&] { return GetClipboardSequenceNumber() != before; }));
  slow.hang();
  std::atomic<bool> is_done = false;
  std::string made;
  std::jthread reader([&] {
    OpenClipboard(nullptr);
    // Instead of the usual half second.
    SetClipboardPatience(60'000);
    if (HGLOBAL memory = GetClipboardData(CF_UNICODETEXT))
      made.assign(static_cast<const char*>(GlobalLock(memory)), GlobalSize(memory));
    CloseClipboard();
    is_done = true;
  });
  // 700 ms is longer than the usual patience, so a reader that ignored the setting would be done
  // by now.
  EXPECT_FALSE(wait([&] { return is_done.load(); }, std::chrono::milliseconds(700)));
  slow.go_on();
  // Joined before `made` is read, which the other thread writes.
  reader.join();
  EXPECT_EQ(made, utf16_bytes("made"));
}

TEST_F(Clipboard, RefusesTypesThatNameNothing) {
  copy(CF_UNICODETEXT, utf16_bytes("text"));
  OwnConnection other;
  XWindow asking = XCreateSimpleWindow(other, DefaultRootWindow(+other), 0, 0, 1, 1, 0, 0, 0);
  auto atom = [&](const char* name) { return XInternAtom(other, name, false); };
  // Pairs of target and property: a number that names no atom, then 0, then a type that can be
  // given. Xlib wants longs for format 32, which Atom matches in size.
  std::array<Atom, 6> pairs{0x1FFFFFFF, atom("A"), 0, atom("B"), atom("UTF8_STRING"), atom("C")};
  XChangeProperty(other, asking, atom("PAIRS"), atom("ATOM_PAIR"), 32, PropModeReplace,
                  reinterpret_cast<unsigned char*>(pairs.data()), pairs.size());
  XConvertSelection(other, atom("CLIPBOARD"), atom("MULTIPLE"), atom("PAIRS"), asking, CurrentTime);
  XEvent answer;
  // XCheckTypedEvent doesn't block, so wait() can call it until the notice is there.
  ASSERT_TRUE(wait([&] { return XCheckTypedEvent(other, SelectionNotify, &answer) != 0; }));
  Atom type;
  int format;
  unsigned long count = 0, left;
  unsigned char* found = nullptr;
  XGetWindowProperty(other, asking, atom("PAIRS"), 0, 6, true, atom("ATOM_PAIR"), &type, &format,
                     &count, &left, &found);
  ASSERT_EQ(count, 6u);
  auto* answers = reinterpret_cast<Atom*>(found);
  // The two bad targets have their property set to 0 in the list, while the good one after them
  // keeps its own: a refusal doesn't stop the rest.
  EXPECT_EQ(answers[1], 0u);
  EXPECT_EQ(answers[3], 0u);
  EXPECT_EQ(answers[5], atom("C"));
  XFree(found);
}

TEST_F(Clipboard, HasFilesAndBitmapsInWindowsOwnForm) {
  DWORD before = GetClipboardSequenceNumber();
  // Of the four addresses only the first and the last are files of this computer; the web address
  // and the file on another host have to be left out, which leaves 2.
  run("xclip", {"-selection", "clipboard", "-t", "text/uri-list"},
      "file:///tmp/a%20b\r\nhttp://x/y\r\nfile://elsewhere/c\r\nfile://localhost/d\r\n");
  ASSERT_TRUE(wait([&] { return GetClipboardSequenceNumber() != before; }));
  ASSERT_TRUE(OpenClipboard(nullptr));
  EXPECT_EQ(EnumClipboardFormats(0), CF_HDROP);
  auto files = reinterpret_cast<HDROP>(GetClipboardData(CF_HDROP));
  ASSERT_NE(files, nullptr);
  EXPECT_EQ(DragQueryFileW(files, 0xFFFFFFFF, nullptr, 0), 2u);
  char name[32];
  // The length without the NUL: "/tmp/a b" has 8 characters once %20 has become a space.
  EXPECT_EQ(DragQueryFileW(files, 0, name, sizeof name), 8u);
  EXPECT_STREQ(name, "/tmp/a b");
  CloseClipboard();

  std::string bitmap(44, '\0');  // a header and one pixel
  // The size of the header, 40, in its lowest byte; at offset 14 stand the bits per pixel.
  bitmap[0] = 40;
  bitmap[14] = 32;
  copy(CF_DIB, bitmap);
  std::string file = run("xclip", {"-o", "-selection", "clipboard", "-t", "image/bmp"});
  EXPECT_EQ(file.substr(0, 2), "BM");
  // Offset 10 of a bitmap file tells where the pixels start: after the file header of 14 bytes and
  // the 40 of the bitmap's own header, as there is no palette.
  EXPECT_EQ(file[10], 14 + 40);
  EXPECT_EQ(file.substr(14), bitmap);
}

// Records the calls as lines of text, so that a test can compare their order, places and file
// names at once. It refuses a drag without files and otherwise leaves the effect as it came.
struct Target : DropTarget {
  std::vector<std::string> log;

  static std::string at(POINT point) {
    return std::to_string(point.x) + "," + std::to_string(point.y);
  }
  void drag_enter(HDROP files, POINT point, DWORD* effect) override {
    if (!files) *effect = DROPEFFECT_NONE;
    std::string names;
    for (UINT i = 0; files && i < DragQueryFileW(files, 0xFFFFFFFF, nullptr, 0); ++i) {
      char name[256];
      DragQueryFileW(files, i, name, sizeof name);
      names += std::string(" ") + name;
    }
    log.push_back("enter " + at(point) + names);
  }
  void drag_over(POINT point, DWORD*) override { log.push_back("over " + at(point)); }
  void drag_leave() override { log.push_back("leave"); }
  void drop(POINT point, DWORD*) override { log.push_back("drop " + at(point)); }
};

TEST_F(Clipboard, AndDropsTakeFilesOfAnotherProgram) {
  Target target;
  ASSERT_EQ(RegisterDragDrop(window.handle, &target), S_OK);
  auto drag = [&](robot::Drag drag) {
    // Each drag is judged by its own calls.
    target.log.clear();
    drag.over = native_window(window.handle);
    robot::DragAnswers answers;
    std::atomic<bool> done = false;
    std::jthread other([&] {
      answers = perform(drag);
      done = true;
    });
    wait([&] { return done.load(); }, std::chrono::seconds(15));
    settle();
    return answers;
  };
  robot::DragAnswers answers = drag({.data = "file:///tmp/a%20b\r\nfile:///tmp/c\r\n",
                                     .places = {{110, 90}, {120, 95}},
                                     .dropped_at = 123});
  EXPECT_TRUE(answers.taken);
  EXPECT_EQ(x11()->last_input, 123u);  // so that the window may ask for the keys
  // The first place gives the enter, the second the over, and the drop happens at the last one.
  EXPECT_THAT(target.log,
              ElementsAre("enter 110,90 /tmp/a b /tmp/c", "over 120,95", "drop 120,95"));

  // Ends without a drop, so the target must hear that the drag has left.
  answers = drag({.data = "file:///tmp/c", .places = {{110, 90}}, .drops = false});
  EXPECT_THAT(answers.accepted, ElementsAre(true));
  EXPECT_THAT(target.log, ElementsAre("enter 110,90 /tmp/c", "leave"));

  // More names than fit into one message.
  std::string many;
  // 88890 bytes in all, which the source sends as nine pieces of at most 10000.
  for (int i = 0; i < 5000; ++i) many += "file:///tmp/" + std::to_string(i) + "\r\n";
  answers = drag({.data = many, .piece_size = 10'000, .places = {{110, 90}}});
  EXPECT_TRUE(answers.taken);
  ASSERT_EQ(target.log.size(), 2u);
  // Two slashes in each of the 5000 paths and none in the rest of the line, so no name is lost or
  // doubled.
  EXPECT_EQ(std::ranges::count(target.log[0], '/'), 10'000);

  answers = drag({.type = "text/html", .data = "x", .places = {{110, 90}}});
  EXPECT_THAT(answers.accepted, ElementsAre(false));
  // Revoked while `target` still exists, since it was registered by its address.
  EXPECT_EQ(RevokeDragDrop(window.handle), S_OK);
}

}  // namespace
}  // namespace platform
