#include "geodatabase/store/write_turn.h"

#include <future>

#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using namespace std::chrono_literals;

TEST(WriteTurn, IsOneForEachFileAndSkipsThoseWhoGaveUp) {
  WriteTurn writer, elsewhere, impatient, patient;
  ASSERT_OK(writer.Await("town", 0ms));
  EXPECT_OK(elsewhere.Await("county", 0ms));
  EXPECT_EQ(impatient.Await("town", 1ms), E_DATA_LOCKED);

  auto waited = std::async(std::launch::async, [&] { return patient.Await("town", 5min); });
  writer.End();
  EXPECT_OK(waited.get());
  EXPECT_EQ(writer.Await("town", 0ms), E_DATA_LOCKED);
}

}  // namespace
}  // namespace kelvo::test
