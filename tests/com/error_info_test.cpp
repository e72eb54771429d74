#include "com/error_info.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <thread>

namespace kelvo {
namespace {

String TakeText() { return ErrorInfoText(TakeErrorInfo().value_or(ErrorInfo{})); }

template <class Exception>
HRESULT Throwing(Exception exception) {
  return Guarded([&]() -> HRESULT { throw exception; });
}

TEST(ErrorInfo, BelongsToItsThreadAndPrefersRecords) {
  Ignore(Refuse(E_FAIL, "description"));
  std::thread([] { EXPECT_FALSE(TakeErrorInfo()); }).join();
  AddErrorRecord(E_DETAIL, "one ");
  AddErrorRecord(E_DETAIL, "two");
  EXPECT_EQ(TakeText(), "one two");
  EXPECT_FALSE(TakeErrorInfo());
}

TEST(ErrorInfo, ExceptionsBecomeResults) {
  ClearErrorInfo();
  EXPECT_EQ(Throwing(HResultError(E_ABORT, "first")), E_ABORT);
  EXPECT_EQ(Throwing(HResultError(S_FALSE, "second")), E_FAIL);
  EXPECT_EQ(TakeText(), "first");
  EXPECT_EQ(Throwing(std::runtime_error("standard")), E_FAIL);
  EXPECT_EQ(TakeText(), "standard");
  EXPECT_EQ(Throwing(std::bad_alloc()), E_OUTOFMEMORY);
  EXPECT_EQ(Throwing(7), E_FAIL);
}

}  // namespace
}  // namespace kelvo
