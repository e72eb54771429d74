/*
 * Checks that lists of ids are split into the valid ones and those to report back.
 */
#include "request/request_values.h"

#include <gmock/gmock.h>

#include "support/published_wells.h"

namespace orvane {
namespace {

using ::testing::ElementsAre;

TEST(RequestValues, IdListsKeepWhatIsNoId) {
  // 5000000000 does not fit into 32 bits and must survive whole.
  const ObjectIdList text = ParseObjectIdList(nullptr, "3, 1,x,5000000000");
  EXPECT_THAT(text.ids, ElementsAre(3, 1, 5000000000));
  EXPECT_THAT(text.rejected, ElementsAre("x"));
  const auto list = Member<ComPtr<IJSONArray>>(ParseJSON(R"({"deletes": [4, "5", null]})"), "deletes").value();
  const ObjectIdList array = ParseObjectIdList(list, "9");
  // The array wins over the text "9", and null is dropped without being reported.
  EXPECT_THAT(array.ids, ElementsAre(4));
  EXPECT_THAT(array.rejected, ElementsAre("5"));

  const GlobalIdList global =
      ParseGlobalIdSet(std::vector<String>{"0b0c1d2e-aaaa-4bbb-8ccc-0123456789ab", "') OR 1=1"});
  EXPECT_THAT(global.ids, ElementsAre("{0B0C1D2E-AAAA-4BBB-8CCC-0123456789AB}"));
  // Positions count from 0.
  EXPECT_THAT(global.invalidPositions, ElementsAre(1));
}

}  // namespace
}  // namespace orvane
