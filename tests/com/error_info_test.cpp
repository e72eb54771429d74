/*
 * Tests the error information that each thread keeps beside an HRESULT, and how Guarded and
 * ThrowIfFailed carry it across exceptions. Refuse and SetErrorInfo store it, AddErrorRecord
 * appends to it, and TakeErrorInfo hands it out and leaves nothing behind.
 */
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

TEST(ErrorInfo, BelongsToItsThreadAndTellsAll) {
  Ignore(Refuse(E_FAIL, "description"));
  std::thread([] { EXPECT_FALSE(TakeErrorInfo()); }).join();
  AddErrorRecord(E_DETAIL, "one.");
  AddErrorRecord(E_DETAIL, "two.");
  // Text is the description, a colon and the records joined by spaces. Taking it empties the
  // store, as the next line checks.
  EXPECT_EQ(TakeText(), "description: one. two.");
  EXPECT_FALSE(TakeErrorInfo());
}

TEST(ErrorInfo, ExceptionsBecomeResults) {
  ClearErrorInfo();
  EXPECT_EQ(Throwing(HResultError(E_ABORT, "first")), E_ABORT);
  // S_FALSE is a success code, so an exception that carries it is turned into E_FAIL. Its text
  // also replaces that of the first exception.
  EXPECT_EQ(Throwing(HResultError(S_FALSE, "second")), E_FAIL);
  EXPECT_EQ(TakeText(), "second");
  EXPECT_EQ(Throwing(std::runtime_error("standard")), E_FAIL);
  EXPECT_EQ(TakeText(), "standard");
  EXPECT_EQ(Throwing(std::bad_alloc()), E_OUTOFMEMORY);
  EXPECT_EQ(Throwing(7), E_FAIL);
}

TEST(ErrorInfo, WordsTravelWithTheException) {
  const ErrorInfo info{.description = "why", .iid = kEditErrorId, .records = {{E_DETAIL, "line 1"}}};
  EXPECT_EQ(Guarded([&] {
              SetErrorInfo(info);
              try {
                ThrowIfFailed(E_ABORT);
              } catch (const HResultError& error) {
                // ThrowIfFailed has moved the information into the exception, so the thread holds
                // none here. The Refuse below stores another text, as a cleanup step might, and
                // rethrowing must still bring back the first description, iid and records.
                EXPECT_FALSE(TakeErrorInfo());
                EXPECT_EQ(error.text, "why");
                Ignore(Refuse(E_FAIL, "of a step that undoes"));
                throw;
              }
              return S_OK;
            }),
            E_ABORT);
  const ErrorInfo back = TakeErrorInfo().value();
  EXPECT_EQ(back.description, "why");
  EXPECT_EQ(back.iid, kEditErrorId);
  EXPECT_EQ(ErrorInfoText(back), "why: line 1");
}

}  // namespace
}  // namespace kelvo
