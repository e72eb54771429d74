/*
 * Sends requests to the asset operations of a service over a small geodatabase and checks the
 * answers, the stored rows and the differences between versions. An asset is addressed by the
 * SHA-256 of its bytes, so the tests compute the address from the content and need no id from the
 * upload. The usual path is to upload bytes, tie them to a house with an asset map, and then
 * query, convert or clean up. GoogleTest builds the fixture anew for each test, so assets do not
 * carry over. Service and SQL work on the same data, which lets a test age or block rows behind
 * the service's back.
 */
#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "street.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;

class Assets : public Street {
 protected:
  // The bytes serve only to compute the hash in the path. Passing content that was not uploaded
  // therefore asks for an unknown asset, as the test of wrong requests does.
  Answer Fetch(std::string_view bytes, std::string_view format = "image") {
    return Service().Ask("layers/0/assets/" + Sha256Hex(bytes), "", "", format);
  }
  // The hash sent is that of kTent whatever `name` says, so a test has to upload kTent first.
  Answer Convert(std::string_view format, std::string_view name = "tent.obj") {
    return Ask("convert3D", Format(R"({"targetFormat": "%s", "assets": [{"assetName": "%s", "assetHash": "%s"}]})",
                                   format, name, Sha256Hex(kTent)));
  }
};

// Six entries give six results in the order of the input, and a bad entry does not stop those
// after it. The bad ones are, in turn, data without a type, an empty object, a number instead of
// an object, and data together with an upload id.
TEST_F(Assets, EachUploadHasItsResultAndOnlyGoodOnesAreStored) {
  const Answer answer = Ask("uploadAssets", R"({"assets": [{"assetData": "b25l", "assetType": "png"},
      {"assetData": "dHdv"}, {}, 7, {"assetData": "?", "assetUploadId": "http://example.org/a.obj", "assetType": "3D_obj"},
      {"assetData": "b25l", "assetType": "jpg"}]})");
  EXPECT_EQ(answer.At("uploadResults/0"), Format(R"({"success":true,"assetHash":"%s"})", Sha256Hex("one")));
  EXPECT_EQ(answer.At("uploadResults/*/success"), "true,false,false,false,false,true");
  for (const auto& [position, kind] : {std::pair(1, 61), {2, 59}, {3, 60}, {4, 58}}) {
    EXPECT_EQ(answer.At(Format("uploadResults/%d/error/code", position)), CodeOfKind(kind));
  }
  EXPECT_TRUE(Has("one"));
  // The last entry has the same bytes as the first under another type. It succeeds but adds no
  // row, so the type of the first upload stays.
  EXPECT_THAT(data.Sql("SELECT AssetType FROM houses__assets"), ::testing::ElementsAre("png"));
}

TEST_F(Assets, ComeAsBytesAsBase64OrByAddress) {
  Upload(kTent);
  const String hash = Sha256Hex(kTent);
  const Answer bytes = Fetch(kTent);
  EXPECT_EQ(bytes.body, kTent);
  EXPECT_EQ(JsonAt(bytes.properties, "Content-Type"), "model/obj");
  // The key holds the start of the header up to the equals sign, and the value is just the quoted
  // file name: the hash plus the extension of the asset's type.
  EXPECT_EQ(JsonAt(bytes.properties, "Content-Disposition: attachment;filename="), '"' + hash + ".obj\"");
  EXPECT_EQ(Fetch(kTent, "JSON").At("assetData"), EncodeBase64(kTent));

  EXPECT_EQ(Ask("hasAssets", Format(R"({"assets": ["%s"]})", hash)).At("assetHashes/0"), hash);
  // The hash stands twice in the list, around a text that is no hash. One address has to come
  // back: `*` joins several matches with commas, so an answer without a comma holds a single
  // asset.
  const String list = Format(R"("assetHashes": ["%s", "' OR 1=1 --", "%s"])", hash, hash);
  EXPECT_THAT(Ask("queryAssets", "{" + list + "}").At("assets/*/assetURL"),
              ::testing::AllOf(StartsWith("http://localhost/"), EndsWith("/Orvane/0/assets/" + hash),
                               ::testing::Not(HasSubstr(","))));
  EXPECT_EQ(
      Ask("queryAssets", "{" + list + R"(, "transportType": "kelvoTransportTypeEmbedded"})").At("assets/0/assetData"),
      EncodeBase64(kTent));

  // An ETag has double quotes as part of its value, hence the escaped pair inside the JSON string.
  // A match saves sending the body again.
  Service().requestProperties = Format(R"({"ETag": "\"%s\""})", hash);
  const Answer again = Fetch(kTent);
  EXPECT_EQ(again.status, 304);
  EXPECT_THAT(again.body, IsEmpty());
}

TEST_F(Assets, WrongRequestsAreRefused) {
  Upload(kTent);
  EXPECT_EQ(Service().Ask("layers/0/assets").Error(),
            "Resource: assets is not supported. Resource: asset is supported.");
  EXPECT_EQ(Fetch("never stored").result, E_FAIL);
  // `toGlb` is itself a format string; each case below puts one entry into its `%s`. The entries
  // go from no object at all, through a missing hash and a missing name, to one that has both but
  // whose hash is malformed, so each gets past the check before it.
  const String hash = Sha256Hex(kTent), toGlb = R"({"targetFormat": "3D_glb", "assets": [%s]})";
  const struct {
    const char *layer, *operation;
    String input;
    int32_t kind;
  } cases[] = {
      {"layers/0", "hasAssets", Format(R"({"assetHashes": ["%s", "%s"]})", hash, ToUpper(hash)), 52},
      {"layers/1", "queryAssets", R"({"assetHashes": []})", 48},
      {"layers/1", "uploadAssets", R"({"assets": []})", 48},
      {"layers/0", "convert3D", Format(toGlb, "1"), 54},
      {"layers/0", "convert3D", Format(toGlb, R"({"assetName": "a.obj"})"), 51},
      {"layers/0", "convert3D", Format(toGlb, R"({"assetHash": "a"})"), 50},
      {"layers/0", "convert3D", Format(toGlb, R"({"assetHash": "a", "assetName": "a.obj"})"), 52},
  };
  // Layer 1 has no 3D objects, so even an empty list is refused there. In the first case one good
  // hash does not save the request from the upper-case spelling beside it.
  for (const auto& [layer, operation, input, kind] : cases) {
    const Answer answer = Service().Ask(layer, operation, input);
    EXPECT_EQ(answer.status, 400) << input;
    EXPECT_EQ(answer.At("error/extendedCode"), CodeOfKind(kind)) << input;
  }
  // The details name the offending hash itself, so a caller can tell which entry of a list was
  // wrong.
  EXPECT_EQ(Ask("hasAssets", R"({"assetHashes": ["short"]})").At("error/details"), R"([{"error":"short"}])");
}

TEST_F(Assets, AreConvertedAndStoredOrRefused) {
  Upload(kTent);
  // The new name keeps the stem of the input and takes the extension of the target, so tent.obj
  // becomes tent.glb. Only the new file is listed, not the source.
  const Answer glb = Convert("3D_glb");
  EXPECT_EQ(glb.At("assets/*/assetName"), "tent.glb") << glb.body;
  EXPECT_EQ(glb.At("transform"), "absent");
  EXPECT_THAT(Service().Ask("layers/0/assets/" + glb.At("assets/0/assetHash"), "", "", "image").body,
              StartsWith("glTF"));
  // Format names ignore case. The target is the format the model already has, so the answer is the
  // hash of the uploaded bytes.
  EXPECT_EQ(Convert("3d_OBJ").At("assets/*/assetHash"), Sha256Hex(kTent));

  const Answer usdz = Convert("3D_usdz");
  EXPECT_EQ(usdz.At("error/extendedCode"), CodeOfKind(57));
  EXPECT_THAT(usdz.At("error/details/0/error"), HasSubstr("cannot be written"));
  // From here on the database refuses new assets. The conversion may succeed, but storing its
  // result cannot, and that has to reach the caller as a failed conversion too.
  data.Sql("CREATE TRIGGER full BEFORE INSERT ON houses__assets BEGIN SELECT RAISE(ABORT, 'full'); END");
  EXPECT_EQ(Convert("3D_dae").At("error/extendedCode"), CodeOfKind(57));
}

// The picture is stored once with 1 MiB, but 2000 entries name it, which makes about 1.95 GiB of
// input. The limit thus has to count each mention, not each distinct hash.
TEST_F(Assets, OneThatIsNamedVeryOftenMakesNoHugeModel) {
  const String picture(1 << 20, 'x');
  Upload(kTent);
  Upload(picture, "png");
  std::vector<String> inputs(2000, Map(2, 1, "wall.png", picture));
  inputs.push_back(Map(1, 1, "tent.obj", kTent));
  const Answer answer = Ask("convert3D", Format(R"({"targetFormat": "3D_glb", "assets": [%s]})", Join(inputs, ",")));
  EXPECT_THAT(answer.At("error/details/0/error"), HasSubstr("more than 1 GB"));
}

TEST_F(Assets, CleaningUpSparesWhatIsYoungOrNamedAnywhere) {
  // A line with `#` is a remark in OBJ, so the six models have different hashes but the same
  // shape.
  const auto model = [](const char* remark) { return Format("# %s\n%s", remark, kTent); };
  for (const char* remark : {"past", "deleted", "present", "version", "unused", "again"}) Upload(model(remark));
  // These steps leave each model with one kind of reference. Map 11 moves from "past" to
  // "present", so "past" remains in the history alone; deleting house 2 does the same to
  // "deleted"; "version" is named only in plan. No map names "unused" or "again".
  Tie({Map(11, 1, "a.obj", model("past")), Map(21, 2, "a.obj", model("deleted"))});
  Tie({Map(11, 1, "a.obj", model("present"))}, "", "updates");
  Ask("deleteFeatures", R"({"objectIds": "2"})");
  const ComPtr<IVersion> version =
      query<IVersion>(data.Get())->CreateVersion({.name = "plan", .access = VersionAccess::Public});
  const Answer inVersion = Tie({Map(12, 1, "plan.obj", model("version"))}, R"(, "gdbVersion": "plan")");
  EXPECT_EQ(Files("3D_obj", R"(, "gdbVersion": "plan")"), "plan.obj") << inVersion.body;
  EXPECT_EQ(Files("3D_obj"), "a.obj");
  // Makes all six three hours old. The upload that follows has to renew the time of "again", which
  // has no map to protect it.
  data.Sql("UPDATE houses__assets SET Stored = strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '-3 hours')");
  Upload(model("again"));

  const auto cleanUp = [&](int hours) {
    return Ask("cleanupAssets", Format(R"({"retentionPeriod": %d, "retentionPeriodUnits": "hours"})", hours));
  };
  // The order matters: the first call runs as an ordinary user, and the caller becomes the owner
  // only afterwards.
  EXPECT_EQ(cleanUp(2).Error(), "cleanupAssets is not supported for non-admin user.");
  Service().caller.isOwner = true;
  EXPECT_EQ(cleanUp(0).result, E_INVALIDARG);
  // At an age of three hours a retention of four spares even "unused". With two hours it goes,
  // while the others stay through a reference or, for "again", through the renewed time.
  EXPECT_EQ(cleanUp(4).body, R"({"success":true})");
  EXPECT_TRUE(Has(model("unused")));
  EXPECT_EQ(cleanUp(2).body, R"({"success":true})");
  EXPECT_FALSE(Has(model("unused")));
  for (const char* remark : {"past", "deleted", "present", "version", "again"})
    EXPECT_TRUE(Has(model(remark))) << remark;
}

// Both models have the same bounds and differ in a remark, so nothing but the hash in the map
// tells them apart. House 1 must still count as updated, and posting must carry the new hash to
// the default version.
TEST_F(Assets, AnotherModelInTheSameBoxIsAChangeOfItsVersion) {
  const String first = Format("# first\n%s", kTent), second = Format("# second\n%s", kTent);
  for (const String& model : {first, second}) Upload(model);
  Tie({Map(11, 1, "a.obj", first)});
  const ComPtr<IVersion> version =
      query<IVersion>(data.Get())->CreateVersion({.name = "plan", .access = VersionAccess::Public});
  Tie({Map(11, 1, "a.obj", second)}, R"(, "gdbVersion": "plan")", "updates");
  const DifferenceIds changes = GetDifferenceIds(query<IWorkspace>(version)->OpenTable("houses"), 0, -1);
  EXPECT_TRUE(changes.updates.Contains(1));
  version->Post("");
  EXPECT_THAT(data.Sql("SELECT AssetHash FROM houses__assetmaps"), ::testing::Contains(Sha256Hex(second)));
}

TEST_F(Assets, AnotherModelInTheSameBoxIsAChangeOfDefault) {
  const String first = Format("# first\n%s", kTent), second = Format("# second\n%s", kTent);
  for (const String& model : {first, second}) Upload(model);
  Tie({Map(11, 1, "a.obj", first), Map(21, 2, "a.obj", first)});
  // Taken between the two edits, so the difference from here covers the update alone. House 2
  // keeps the first model and must not appear, and from the later moment nothing has changed.
  const Moment before = data->GetMoment();
  Tie({Map(11, 1, "a.obj", second)}, "", "updates");
  const Moment after = data->GetMoment();
  const auto changed = [&](Moment from) { return GetDifferenceIds(data.Open("houses"), from, -1).updates; };
  EXPECT_EQ(changed(before), IdSet{1});
  EXPECT_EQ(changed(after), IdSet());
}

TEST_F(Assets, ALargeOneGoesOutAsAFile) {
  // One byte more than 16 MiB. `largest` drops the first byte and is exactly 16 MiB, the greatest
  // size that still comes back in the body.
  String large((16 << 20) + 1, 'x');
  // Every thousandth byte gets a running value, which wraps at 256, so a lost or swapped block
  // would show in the comparison. Zero bytes are among them.
  for (size_t i = 0; i < large.size(); i += 1000) large[i] = static_cast<char>(i / 1000);
  const String largest = large.substr(1);
  {
    // The program lives only in this block. The fixture starts its own service over the same data
    // at the first Fetch below.
    const RunningProgram program({data.Path()});
    HttpClient client = program.Service("test");
    for (const String& bytes : {large, largest}) {
      const String item = client.PostFile("/uploads/upload", {"file", "big", "", bytes}).At("item/itemID");
      client.Post("/0/uploadAssets", {{"assets", Format(R"([{"assetUploadId": "%s", "assetType": "3D_glb"}])", item)}});
    }
    const HttpResult fetched = client.Get("/0/assets/" + Sha256Hex(large));
    // Comparing inside EXPECT_TRUE keeps a failure from printing 16 MiB; the first 200 characters
    // are enough to show an error text.
    EXPECT_TRUE(fetched.body == large) << fetched.body.substr(0, 200);
    EXPECT_EQ(fetched.Header("Content-Type"), "model/gltf-binary");
  }
  const Answer file = Fetch(large);
  EXPECT_EQ(JsonAt(file.properties, "returnType"), "file");
  EXPECT_EQ(file.At("name"), Sha256Hex(large) + ".glb");
  EXPECT_THAT(file.At("outputPath"), ::testing::Not(HasSubstr(Sha256Hex(large))));
  // A second request gets the same path, so the file is reused and not written once per request.
  EXPECT_EQ(Fetch(large).At("outputPath"), file.At("outputPath"));
  EXPECT_TRUE(Fetch(largest).body == largest);
}

}  // namespace
}  // namespace kelvo::test
