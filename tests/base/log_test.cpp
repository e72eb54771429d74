/*
 * Checks which messages reach the log, how they are written as JSON with secrets masked, and how a
 * failure passes through the log with its code and words. Most tests here replace the sink with
 * one that collects lines in memory. The test of a reader that has stopped uses the real standard
 * error in a child process instead. The last one checks that the caller's identity is kept per
 * thread.
 */
#include "base/log.h"

#include <gmock/gmock.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "base/caller.h"
#include "base/errors.h"
#include "com/error_info.h"

namespace kelvo {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class Log : public testing::Test {
 protected:
  void SetUp() override {
    SetLogSink([this](std::string_view line) { m_lines.emplace_back(line); });
  }
  // The sink captures the fixture, so it must be gone before the fixture is.
  void TearDown() override { SetLogSink({}); }

  std::vector<String> m_lines;
};

TEST_F(Log, WritesOneLineOfJsonUpToTheLevelSet) {
  ServerLogger::LogMessage(4, "Hidden", 1, "text");
  ServerLogger::LogMessage(3, "Query", 17, 0.5, "a\n\"b\"\\\t\xFF");
  ASSERT_THAT(
      m_lines,
      ElementsAre(HasSubstr(
          R"(Z","level":3,"method":"Query","code":17,"text":"a\n\"b\"\\\u0009\u00ff","seconds":0.500000,"thread":)")));
}

TEST_F(Log, MasksSecrets) {
  // Where a secret ends depends on its surroundings: at an ampersand, a semicolon, a blank, or the
  // closing quote, but not at an escaped quote within it.
  const std::pair<const char*, const char*> cases[] = {
      {"/query?Token=s3cret&f=json", "/query?Token=***&f=json"},
      {R"({"password": "s3 \"c\" ret","a":1})", R"({\"password\": \"***\",\"a\":1})"},
      {"USER=me;PWD=s3cret;DB=x", "USER=me;PWD=***;DB=x"},
      {"url=a%3Ftoken%3Ds3cret next", "url=a%3Ftoken*** next"},
      {"token password: s3cret next", "token *** next"},
      {"no token", "no token"},
  };
  for (const auto& [text, masked] : cases) {
    ServerLogger::LogMessage(1, "", 0, text);
    EXPECT_THAT(m_lines.back(), HasSubstr(Format(R"("text":"%s")", masked)));
  }
}

TEST_F(Log, FailuresAreHandedOnWithTheirWords) {
  String text;
  Ignore(Refuse(E_FAIL, "Own words."));
  EXPECT_EQ(LogFailure(E_INVALID_SQL, "Query", &text), E_INVALID_SQL);
  EXPECT_EQ(text, "Own words.");
  // LogFailure left the error information in place for the caller. Taking it here makes the next
  // failure fall back on the standard words of its code.
  EXPECT_TRUE(TakeErrorInfo());
  EXPECT_EQ(LogFailure(E_NO_SUCH_ROW, "Query", &text), E_NO_SUCH_ROW);
  EXPECT_EQ(text, "The feature or row does not exist.");
  // S_FALSE counts as success, so it must not be handed on as a failure.
  EXPECT_EQ(LogFailure(S_FALSE, "Query"), E_FAIL);

  m_lines.clear();
  EXPECT_EQ(FormattingLogger(1, "Edit", 5).Log(E_ABORT, "layer %d", 3), E_ABORT);
  {
    // The line is written when the block ends and the object is destroyed.
    const ElapsedTimeLogger elapsed("Edit", "done", 2, 6);
  }
  EXPECT_THAT(m_lines, ElementsAre(HasSubstr("layer 3"), HasSubstr(R"("text":"done","seconds":)")));
}

TEST(Errors, AnUnknownCodeHasNoWordsOfAnother) {
  constexpr HRESULT kUnknown = ResultOf(0x80049999);
  EXPECT_EQ(ErrorName(kUnknown), "Unknown or new error");
  EXPECT_EQ(ErrorText(kUnknown), "");
  EXPECT_EQ(ErrorName(E_NO_SUCH_ROW), "E_NO_SUCH_ROW");
}

TEST(LogDeathTest, AReaderWhoHasStoppedHoldsUpNobody) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto logMuch = [] {
    int ends[2];
    // Standard error now leads into a pipe that nobody reads yet.
    if (pipe(ends) != 0 || dup2(ends[1], STDERR_FILENO) < 0) _exit(2);
    // Ends the child if logging blocks, which fails the test instead of hanging it.
    alarm(30);
    // Over 300,000 bytes, far more than the 64 KiB a Linux pipe holds by default.
    for (int i = 0; i < 3000; ++i) ServerLogger::LogMessage(kLogFailure, "Test", 0, String(100, 'x'));
    String read(1 << 20, '\0');
    if (::read(ends[0], read.data(), read.size()) <= 0) _exit(3);
    // With room in the pipe again, this message must bring the note about dropped lines with it,
    // and end as a whole line.
    ServerLogger::LogMessage(kLogFailure, "Test", 0, "last");
    const ssize_t size = ::read(ends[0], read.data(), read.size());
    const std::string_view tail(read.data(), static_cast<size_t>(std::max<ssize_t>(size, 0)));
    _exit(tail.find("lines were dropped") != tail.npos && tail.ends_with("}\n") ? 0 : 4);
  };
  EXPECT_EXIT(logMuch(), testing::ExitedWithCode(0), "");
}

TEST(Caller, BelongsToItsThread) {
  SetCaller({.user = "ada", .isOwner = true});
  std::thread([] { EXPECT_FALSE(CurrentCaller().isOwner); }).join();
  EXPECT_EQ(CurrentCaller().user, "ada");
  SetCaller({.user = "null"});
  EXPECT_EQ(CurrentCaller().user, "");
}

}  // namespace
}  // namespace kelvo
