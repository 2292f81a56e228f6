/*
 * Feeds operating-system commands to a ShadowOutput and compares the events it gathers, written
 * out by event_text, with the text expected. Tables of single commands go through check, which
 * starts a new output for each case. Sequences go through events_of, which keeps one output, so
 * that open notifications, held-back commands and shell marks carry over from one command to the
 * next. An empty expected text means that no event comes out.
 */
#include <gtest/gtest.h>

#include "base/base64.h"
#include "ondrel_vt/osc_collector.h"
#include "ondrel_vt/testing/event_text.h"

namespace ondrel_vt {
namespace {

// `osc` is the command's number and payload without the escape sequences around them.
struct Case {
  const char* osc;
  const char* events;
};

// Hands the whole text over in one piece. `output` keeps its events and its state, so the next
// call goes on from there.
void send(ShadowOutput& output, std::string_view osc) {
  start_osc(output);
  collect_osc_bytes(output, osc);
  finish_osc(output);
}

/// Reads each command by itself.
void check(std::initializer_list<Case> cases, OscInterest interest = OscInterest::All) {
  for (const Case& c : cases) {
    // With a new output for each case the order of a table doesn't matter.
    ShadowOutput output(interest);
    send(output, c.osc);
    EXPECT_EQ(event_text(output.events), c.events) << c.osc;
  }
}

/// All commands after each other.
std::string events_of(std::initializer_list<std::string> oscs) {
  ShadowOutput output(OscInterest::All);
  for (const std::string& osc : oscs) send(output, osc);
  return event_text(output.events);
}

}  // namespace

// Four zeros still name command 0, but five digits name nothing. A missing separator drops the
// command, while an empty text after it is a title of its own: "0" gives no event and "0;" gives
// an empty title.
TEST(Osc, NumberIsOneToFourDigitsAndASeparator) {
  check({{"0;a;b", "Title a;b"},
         {"2; x ", "Title x"},
         {"0000;x", "Title x"},
         {"0", ""},
         {";x", ""},
         {"12345;x", ""},
         {"0a;x", ""},
         {"3;x", ""},
         {"0;a;\xFF;b", "Title a;b"},
         {"0;", "Title "}});
}

// The commands without an event aren't malformed: "9;12" and "777;precmd" do give events in the
// tests that run with `OscInterest::All`.
TEST(Osc, OnlyChosenGroupsAreRead) {
  check({{"0;title", ""},
         {"7;file:///tmp", ""},
         {"52;c;YQ==", ""},
         {"133;A", ""},
         {"7501;state=idle", ""},
         {"9;hello", "Notification |hello"},
         {"9;4;1;50", ""},
         {"9;9;C:\\", ""},
         {"9;12", ""},
         {"777;precmd", ""},
         {"777;ondrel;peers;a", ""},
         {"777;ondrel;ctx=5", "Context percent=5"},
         {"1337;RequestAttention=yes", "Attention"},
         {"1337;CurrentDir=/tmp", ""},
         {"22;text", "Pointer Set 8"}},
        client_interest);
}

// In brackets stands the report that is kept for sending again. "7;" is left out of it and "9;9;"
// loses one "9;", while those of 633, 697 and 1337 keep their number. ScreenWriter::write_reports
// relies on just these forms when it puts the number back.
TEST(Osc, DirectoriesComeInManyForms) {
  check({
      {"7;file://host/C%3A/x?y=1", "Cwd C:/x [file://host/C%3A/x?y=1] host=host"},
      {"7;file://me@box/a%20b%zz", "Cwd /a b%zz [file://me@box/a%20b%zz] host=box"},
      {"7;file://host", ""},
      {"7;kitty-shell-cwd://h/tmp/a%20b", "Cwd /tmp/a%20b [kitty-shell-cwd://h/tmp/a%20b] host=h"},
      {"7;/tmp", ""},
      {R"(9;9;"C:\a b")", R"(Cwd C:\a b [9;"C:\a b"])"},
      {R"(9;9;C:)", R"(Cwd C: [9;C:])"},
      {R"(9;9;HKLM:\x)", ""},
      {R"(9;9;\\?\C:\x)", R"(Cwd C:\x [9;\\?\C:\x])"},
      {R"(9;9;\\?\UNC\srv\x)", R"(Cwd \\srv\x [9;\\?\UNC\srv\x])"},
      {R"(9;9;Core\FileSystem::D:\x)", R"(Cwd D:\x [9;Core\FileSystem::D:\x])"},
      {R"(9;9;Core\Registry::D:\x)", ""},
      {R"(9;9;)", ""},
      {R"(9;9;file:///C:/x)", R"(Cwd C:/x [9;file:///C:/x] host=)"},
      {R"(633;P;Cwd=C:\\a\x3bb)", R"(Cwd C:\a;b [633;P;Cwd=C:\\a\x3bb])"},
      {R"(633;P;Other=x)", ""},
      {"697;Dir= /home/x ", "Cwd /home/x [697;Dir= /home/x ]"},
      {"1337;CurrentDir=/tmp", "Cwd /tmp [1337;CurrentDir=/tmp]"},
      {"1337;CurrentDir=/t\x7Fmp", ""},
      {"1337;CurrentDir=", ""},
      {"1337;RemoteHost=me@box", "Host box [1337;RemoteHost=me@box]"},
  });
  // One character more than a host's name may have, which is 253.
  EXPECT_EQ(events_of({"1337;RemoteHost=" + std::string(254, 'h')}), "");
}

// The number after PromptStart and InputStart is the code of the letter, such as 65 for "A", or 0.
// After CommandEnd, 0 is success, 1 failure and 2 unknown. A text in "err=" makes it a failure
// even with exit code 0, and an empty one a success. An exit code that isn't a number or is too
// large leaves 2.
TEST(Osc, ShellMarksOfAllDialects) {
  check({
      {"133;A;aid=1", "PromptStart 65"},
      {"133;N", "PromptStart 78"},
      {"633;N", ""},
      {"133;P", "PromptStart 0"},
      {"133;P;k=i", "PromptStart 0"},
      {"133;P;x;k=c", ""},
      {"633;B", "InputStart 66"},
      {"133;I", "InputStart 73"},
      {"133;AB", ""},
      {"133;", ""},
      {"133;C;x;cmdline_url=ls%20-l%0A", "OutputStart 0 line=ls -l"},
      {R"(133;C;cmdline=a\ b\\c\)", R"(OutputStart 0 line=a b\c)"},
      {"133;C;cmdline_url=%20;cmdline=x", "OutputStart 0 line=x"},
      {"133;D", "CommandEnd 2"},
      {"133;D;0", "CommandEnd 0 exit=0"},
      {"633;D;3", "CommandEnd 1 exit=3"},
      {"633;D; -1 ", "CommandEnd 1 exit=-1"},
      {"633;D;+-1", "CommandEnd 2"},
      {"633;D;99999999999999999999", "CommandEnd 2"},
      {"633;D;err=", "CommandEnd 0"},
      {"133;D;0;err=x", "CommandEnd 1 exit=0"},
      {R"(633;E;echo \x3b\x0a;nonce)", "CommandLine 0 line=echo ;"},
      {"633;E;", ""},
      {"133;E;ls", ""},
      {"9;12", "PromptPosition 0"},
      {"9;12;x", "PromptPosition 0"},
      {"777;precmd", "PromptStart 0"},
      {"777;preexec;ls", "OutputStart 0"},
      {"697;StartPrompt", "PromptStart 0"},
      {"697;EndPrompt", "InputStart 0"},
      {"697;ExitCode=1", ""},
      {"697;Other", ""},
  });
  // An exit code counts once after a PreExec; the second has no command left to end.
  EXPECT_EQ(events_of({"697;PreExec", "697;ExitCode=1", "697;ExitCode=2"}),
            "OutputStart 0 / CommandEnd 1 exit=1");
  // An unreadable code uses up the PreExec too, so the good one after it gives nothing.
  EXPECT_EQ(events_of({"697;PreExec", "697;ExitCode=x", "697;ExitCode=2"}), "OutputStart 0");
}

// Values out of range are passed over one by one: "ctx=101" leaves the 40 read before it, and
// 18446744073709551616 is one more than 64 bits hold. In base64, "dmFs" is "val", "dmE" is "va"
// without its padding, and "/w==" is the byte FF, which is no UTF-8.
TEST(Osc, NotificationsProgressAndReports) {
  check({
      {"9;hello; you ", "Notification |hello; you "},
      {"9;7;hello", ""},
      {"9; ", ""},
      {"9;4;1;50", "Progress 4;1;50"},
      {"777;notify;Title;a;b", "Notification Title|a;b"},
      {"777;notify;Title", "Notification Title|"},
      {"777;notify; ; ", ""},
      {"777;other;x", ""},
      {"777;ondrel; ctx = +40 ;tok=81000;ctx=101", "Context tokens=81000 percent=40"},
      {"777;ondrel;ctx=+;tok=-1", ""},
      {"777;ondrel;tok=18446744073709551616", ""},
      {"777;ondrel;peers;a;b", "Peers a;b"},
      {"777;ondrel;notes;", "Notes "},
      {"1337;RequestAttention=no", ""},
      {"1337;SetUserVar=name=dmFs", "Var name=val"},
      {"1337;SetUserVar=name=dmE", "Var name=va"},
      {"1337;SetUserVar==dmFs", ""},
      {"1337;SetUserVar=name=/w==", ""},
      {"52;;dmFs", "Clipboard c val"},
      {"52;p;?", ""},
      {"52;p;dmF", ""},
      {"52;dmFs", ""},
      {"7501;?", "AgentQuery"},
      {"7501;state=done", "Agent state=2 kind=3"},
  });
}

TEST(Osc, NotificationsInSeveralCommands) {
  // `d=0` keeps a notification open; the first part without it ends it.
  EXPECT_EQ(events_of({"99;i=a:d=0;Hello", "99;i=a:p=body;World"}), "Notification Hello|World");
  // "IGI=" is " b" in base64, so the three parts join to "a bc".
  EXPECT_EQ(events_of({"99;d=0;a", "99;d=0:e=1;IGI=", "99;;c"}), "Notification a bc|");
  EXPECT_EQ(events_of({"99;i=a b!c:p=?;"}), "NotificationQuery abc");
  EXPECT_EQ(events_of({"99;i=a:d=0;x", "99;i=a:p=icon;data"}), "Notification x|");
  EXPECT_EQ(events_of({"99;e=1;!", "99;p=close;", "99;no separator", "99; ; "}), "");

  // The ninth open one takes the place of the first.
  ShadowOutput output(OscInterest::All);
  for (int i = 0; i < 9; ++i) send(output, fmt::format("99;i={}:d=0;t{}", i, i));
  // Neither command has `d=0`, so each would end its notification, but only number 1 is still
  // there to be shown.
  send(output, "99;i=0:p=x;");
  send(output, "99;i=1:p=x;");
  EXPECT_EQ(event_text(output.events), "Notification t1|");
}

// A "precmd" right after it swallows the notification. Another command, even an unknown one, lets
// it out first. Of two in a row the first comes out when the second arrives, and only the second
// is swallowed.
TEST(Osc, CompletedCommandIsHeldBackUntilItIsClearWhatFollows) {
  const std::string completed = "777;notify;Command completed;ls";
  EXPECT_EQ(events_of({completed}), "");
  EXPECT_EQ(events_of({completed, "777;precmd"}), "PromptStart 0");
  EXPECT_EQ(events_of({completed, "0;x"}), "Notification Command completed|ls / Title x");
  EXPECT_EQ(events_of({completed, "unknown"}), "Notification Command completed|ls");
  EXPECT_EQ(events_of({completed, completed, "777;precmd"}),
            "Notification Command completed|ls / PromptStart 0");
}

TEST(Osc, TooLongCommandsAreDroppedWhole) {
  struct Limit {
    std::string start;
    size_t payload;
  };
  // The limit counts what follows the number: "ondrel;peers;" takes 13 bytes of its 4608 and
  // "notify;" 7 of its 4096.
  const Limit limits[] = {
      {"2;", 4096}, {"777;ondrel;peers;", 4608 - 13}, {"777;notify;", 4096 - 7}};
  for (const Limit& limit : limits) {
    EXPECT_NE(events_of({limit.start + std::string(limit.payload, 'x')}), "") << limit.start;
    EXPECT_EQ(events_of({limit.start + std::string(limit.payload + 1, 'x')}), "") << limit.start;
  }
  // 786429 bytes are 262143 groups of three, so 1048572 characters of base64. With "c;" that is
  // 1048574, and the two "c" put in front fill it up to 1048576.
  std::string text(786429, 'x');  // as base64 and with "c;" exactly the limit less 2
  std::string payload = "c;" + base::encode_base64(text);
  payload.insert(0, (1 << 20) - payload.size(), 'c');
  ShadowOutput output(OscInterest::All);
  send(output, "52;" + payload);
  // Stops the test on failure, because the next line reads the first event.
  ASSERT_EQ(output.events.size(), 1u);
  EXPECT_EQ(std::get<Clipboard>(output.events[0]).text, text);
  // The large buffer must be given back after the command.
  EXPECT_LE(output.osc.payload.capacity(), 4096u);
  // One more "c" goes over the limit, so no second event may appear.
  send(output, "52;c" + payload);
  EXPECT_EQ(output.events.size(), 1u);
}

}  // namespace ondrel_vt
