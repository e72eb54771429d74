/*
 * Looks up codes by text and texts by code in a table where a code may have several spellings;
 * misses give nullopt or an empty text.
 */
#include "json/code_table.h"

#include <gtest/gtest.h>

namespace kelvo {
namespace {

TEST(CodeTable, ReadsEverySpellingAndWritesTheFirst) {
  constexpr CodeText kSides[] = {{0, "left"}, {1, "right"}, {1, "starboard"}};
  EXPECT_EQ(CodeOf(kSides, "starboard"), 1);
  EXPECT_EQ(CodeOf(kSides, "Left"), std::nullopt);
  EXPECT_EQ(CodeOfNoCase(kSides, "Left"), 0);
  EXPECT_EQ(CodeOfNoCase(kSides, ""), std::nullopt);
  EXPECT_EQ(TextOf(kSides, 1), "right");
  EXPECT_EQ(TextOf(kSides, 2), "");
}

}  // namespace
}  // namespace kelvo
