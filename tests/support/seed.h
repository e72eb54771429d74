#pragma once

#include <gtest/gtest.h>

namespace kelvo::test {

// Where a random comparison begins: the same in every run, and another one with --gtest_shuffle, which prints the seed
// that repeats it. tools/judge finds the comparisons by this word.
inline unsigned Seed(unsigned own) {
  return own + 1'000'003u * static_cast<unsigned>(::testing::UnitTest::GetInstance()->random_seed());
}

}  // namespace kelvo::test
