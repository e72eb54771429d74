// Where the service is hosted, result files go to the host's output store.

#include "exchange/synced_service.h"

namespace kelvo::test {
namespace {

using ::testing::Contains;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::MatchesRegex;

constexpr char kCopied[] = "Successfully copied file to output store.";
constexpr char kDurable[] = R"("syncModel": "none", "dataFormat": "csv", "replicaOptions": {"returnDurableUrl": true})";

class OutputStore : public ::testing::Test {
 protected:
  // The bytes at the answer's address, which must have gone through the store.
  String Fetch(const Answer& answer) {
    // Without the Clear below, the message of an earlier copy would satisfy the next call, even if
    // its file had bypassed the store.
    EXPECT_THAT(service.log.Texts(), Contains(kCopied)) << answer.body;
    service.log.Clear();
    return service.BytesAt(service.FileOf(answer));
  }

  WellField data;
  SyncedService service{data, {}, kOfflineCapabilities, WellField::kMap, {.hosted = true}};
};

TEST_F(OutputStore, GetsReplicasDownloadsAndTheirAttachments) {
  // The slashes must not become folders: the name asked for below begins with north_.._side, so
  // the part up to the first dot is gone and each slash is an underscore.
  const Answer made = service.CreateReplica(R"("replicaName": "ada.north/../side", "returnAttachments": true)");
  EXPECT_THAT(Fetch(made), HasSubstr("Near"));
  const FieldCopy copy(service.FileOf(made));
  data.AddWell("New", 5, 1, 2, "ada");
  EXPECT_THAT(Fetch(service.Request(copy, "")), HasSubstr("New"));

  const Answer inJSON = service.Request(copy, R"("dataFormat": "json")");
  EXPECT_THAT(inJSON.At("URL"), MatchesRegex(".*/output/test/north_\\.\\._side[0-9a-f]{32}\\.json"));
  EXPECT_THAT(Fetch(inJSON), HasSubstr("New"));
  const String photo = service.DocumentAt(service.FileOf(inJSON)).At("edits/0/attachments/adds/0/url");
  EXPECT_EQ(service.BytesAt(service.FileAt(photo)), WellField::PhotoOf("New"));
  // One file each for the replica, the answer to the plain request, the JSON document and the
  // photo that it refers to.
  EXPECT_EQ(service.OutputFiles().size(), 4u);
}

TEST_F(OutputStore, KeepsALastingExtractUntilItsLayerIsEdited) {
  EXPECT_THAT(Fetch(service.CreateReplica(kDurable)), HasSubstr("Near"));
  // The same request again is met from the extract at hand. The edit then makes that extract
  // stale, so the third request has to show the new name.
  service.CreateReplica(kDurable);
  EXPECT_THAT(service.log.Texts(), Contains("Generating JSON response for existing data."));
  Update(data.wells, 1, {{"name", "Renamed"}});
  EXPECT_THAT(Fetch(service.CreateReplica(kDurable)), HasSubstr("Renamed"));
}

TEST_F(OutputStore, ThatTakesNoFileFailsTheRequest) {
  const path taken = service.FileOf(service.CreateReplica(kDurable));
  RemoveTree(taken.parent_path());
  // A folder that is not empty now bears the name of the extract, so the copy cannot replace it.
  // This relies on the same request leading to the same file name.
  CreateFolder(taken / "in the way");
  EXPECT_EQ(service.CreateReplica(kDurable).status, 500);
  EXPECT_THAT(service.log.Texts(kLogFailure), Contains(HasSubstr("Failed to copy file")));
  EXPECT_THAT(service.OutputFiles(), IsEmpty());
}

}  // namespace
}  // namespace kelvo::test
