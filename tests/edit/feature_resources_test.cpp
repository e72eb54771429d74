/*
 * Reads single features, their popups and their attachments as resources of a service and checks
 * what is shown and what is withheld. A test prepares rows and attachments first, then asks a
 * TestService whose map, properties, capabilities and caller decide how much of them appears.
 * Error texts are compared in full, so a change of their wording fails here.
 */
#include "geodatabase/attachments.h"
#include "module/results.h"
#include "support/wells.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::Not;

TEST(FeatureResource, ShowsWhatTheMapPublishesAndIsTagged) {
  Wells town;
  Update(town.wells, 2, {{"shape", Point(5.26, 6)}});
  TestService service(town, {.map = R"({"layers": [{"id": 0, "name": "Wells", "source": "wells",
      "fields": [{"name": "depth", "visible": false}], "popup": {"type": "text", "content": "<b>{name}</b>"}}]})"});
  const Answer feature = service.Ask("layers/0/features/2", "", R"({"geometryPrecision": 1})");
  EXPECT_EQ(feature.At("feature/attributes/name"), "Deep") << feature.body;
  EXPECT_EQ(feature.At("feature/attributes/depth"), "absent");
  // With one decimal place asked for, 5.26 becomes 5.3, while 6 stays without decimals.
  EXPECT_EQ(feature.At("feature/geometry/coordinates"), "[5.3,6]");
  EXPECT_EQ(service.Ask("layers/0/features/2/htmlPopup").body,
            R"({"htmlPopupType":"kelvoServerHTMLPopupTypeAsHTMLText","content":"<b>Deep</b>"})");

  // The tag of a first answer goes along with the later requests. It matches until row 1 changes,
  // so the answer is 304 before the update and 200 after it.
  service.requestProperties =
      Format(R"({"ETag": "%s"})", JsonAt(service.Ask("layers/0/features/1").properties, "ETag"));
  EXPECT_EQ(service.Ask("layers/0/features/1").status, 304);
  Update(town.wells, 1, {{"name", "Older"}});
  EXPECT_EQ(service.Ask("layers/0/features/1").status, 200);
}

TEST(FeatureResource, WhatIsNotThereIsSaidSo) {
  Wells town;
  town.EnableAttachments(town.wells)->Add(1, {.data = "one"});
  TestService service(town);
  // 4294967297 is 2^32 + 1: cut to 32 bits it would be 1 and find an existing well. The attachment
  // belongs to well 1, so asking for it under well 2 must fail too.
  const struct {
    const char* resource;
    int status;
    const char* text;
  } cases[] = {
      {"layers/0/features/9", 404, "Feature not found."},
      {"layers/0/features/-1", 404, "Feature not found."},
      {"layers/0/features/4294967297", 404, "Feature not found."},
      {"layers/0/features/x", 404, "Wrong feature id."},
      {"layers/0/features/x/htmlPopup", 404, "Wrong feature id."},
      {"layers/0/features/1/attachments/x", 404, "Wrong attachment id."},
      {"layers/0/features/1/attachments/-1", 404, "No Attachment found."},
      {"layers/0/features/2/attachments/1", 404, "No Attachment found."},
      {"layers/1/features/1/attachments", 400, "Error in querying feature attachments."},
      {"layers/1/features/1/attachments/1", 400, "Error in querying feature attachment."},
  };
  for (const auto& [resource, status, text] : cases) {
    const Answer answer = service.Ask(resource);
    EXPECT_EQ(answer.status, status) << resource;
    EXPECT_EQ(answer.Error(), text) << resource;
  }
  // The list of a feature that does not exist is empty, whereas the feature itself answers 404.
  EXPECT_EQ(service.Ask("layers/0/features/-1/attachments").body, R"({"attachmentInfos":[]})");
}

TEST(FeatureResource, AListOfAttachmentsSaysWhenItIsCut) {
  Wells town;
  const auto files = town.EnableAttachments(town.wells);
  // Attachment ids run on across the wells: 1 to 3 for the first, 4 and 5 for the second. With a
  // limit of 2 the first list is cut, while the second just fills the limit and must not claim
  // that there is more.
  for (const int64_t well : {1, 1, 1, 2, 2}) files->Add(well, {.data = "x"});
  TestService service(town, {.map = R"({"maxRecordCount": 2, "layers": [{"id": 0, "source": "wells"}]})"});
  for (const auto& [well, ids, exceeded] : {std::tuple(1, "1,2", "true"), std::tuple(2, "4,5", "absent")}) {
    const Answer answer = service.Ask(Format("layers/0/features/%d/attachments", well));
    EXPECT_EQ(answer.At("attachmentInfos/*/id"), ids);
    EXPECT_EQ(answer.At("exceededTransferLimit"), exceeded);
  }
}

TEST(FeatureResource, NothingOfARowReachesThoseWhoMayNotQueryIt) {
  TestGeodatabase town;
  const auto notes = town.Create(Class("notes").Points().Text("text").Tracked());
  Insert(notes, {{"text", "secret"}, {"shape", Point(1, 2)}});
  // The word stands in the text, in the attachment's name and in its data, so each of the four
  // resources shows it to the owner and would betray a leak to the other user.
  town.EnableAttachments(notes)->Add(1, {.name = "secret", .data = "secret"});
  town.Sql("UPDATE notes SET creator = 'ann'");
  TestService owned(town,
                    {.properties = {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}}});
  TestService writeOnly(town, {.capabilities = "Create"});
  for (const String tail : {"", "/htmlPopup", "/attachments", "/attachments/1"}) {
    const String resource = "layers/0/features/1" + tail;
    owned.caller.user = "ann";
    EXPECT_THAT(owned.Ask(resource, "", "", "").body, HasSubstr("secret")) << tail;
    owned.caller.user = "bob";
    EXPECT_THAT(owned.Ask(resource, "", "", "").body, Not(HasSubstr("secret"))) << tail;
    EXPECT_EQ(writeOnly.Ask(resource).result, orvane::E_CAPABILITY_NOT_SUPPORTED) << tail;
  }
}

}  // namespace
}  // namespace kelvo::test
