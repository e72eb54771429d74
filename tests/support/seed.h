#pragma once

#include <gtest/gtest.h>

namespace kelvo::test {

// Where a random comparison begins: the same in every run, and another one with --gtest_shuffle, which prints the seed
// that repeats it. tools/judge finds the comparisons by this word.
inline unsigned Seed(unsigned own) {
  // GoogleTest draws a seed without the option too, but does not print it.
  if (!GTEST_FLAG_GET(shuffle)) return own;
  return own + 1'000'003u * static_cast<unsigned>(::testing::UnitTest::GetInstance()->random_seed());
}

}  // namespace kelvo::test
