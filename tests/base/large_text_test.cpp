#include "base/large_text.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

namespace kelvo {
namespace {

// 0 when the text grew whole and the process never held much more than it.
int GrowText() {
  const auto peakBytes = [] {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    return static_cast<size_t>(usage.ru_maxrss) * 1024;
  };
  constexpr size_t kPiece = 1000, kPieces = 130'000;
  const size_t before = peakBytes();
  std::string text;
  for (size_t i = 0; i < kPieces; ++i) {
    text.append(kPiece, static_cast<char>(1 + i % 101));
    KeepRoom(&text);
  }
  for (size_t at = 0; at < kPiece * kPieces; at += kPiece / 2) {
    if (text[at] != static_cast<char>(1 + at / kPiece % 101)) return 1;
  }
  return peakBytes() - before < text.size() * 3 / 2 ? 0 : 2;
}

// In a process of its own, whose peak no other test has raised.
TEST(LargeTextDeathTest, GrowsWithoutBeingHeldTwice) {
#ifdef __has_feature
#if __has_feature(address_sanitizer)
  GTEST_SKIP() << "The sanitizer has memory of its own for every byte.";
#endif
#endif
  EXPECT_EXIT(_exit(GrowText()), ::testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace kelvo
