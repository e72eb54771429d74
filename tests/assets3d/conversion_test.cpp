/*
 * Converts small models held in memory by calling ConvertObject directly, without a service or a
 * database. Successful conversions go through Converted, whose result can be fed into the next
 * step, so a test can chain formats and measure the bounds at the end. Failing ones go through
 * ErrorOf, which hands back the error text to match. The cases include models that crash the
 * reader, ask for huge memory or would run for ages, and the test program has to outlive them all.
 */
#include <gmock/gmock.h>

#include <regex>

#include "base/deadline.h"
#include "geodatabase/objects3d.h"
#include "models.h"
#include "support/geodatabase.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

using ::testing::DoubleNear;
using ::testing::HasSubstr;
using ::testing::Pointwise;

// The model is deliberately not the first asset, so it has to be found by its type. The materials
// name the picture as C:\pictures\Wall.png while the asset is wall.png: only the last part of the
// path counts, and case does not.
AssetList Shed() {
  return {MakeAsset("wall.png", kWallPicture), MakeAsset("shed.obj", kShed), MakeAsset("shed.mtl", kShedMaterials)};
}

// What a conversion makes, as the input of the next.
AssetList Converted(const AssetList& input, const String& format, Bounds3D* bounds = nullptr) {
  // The outputs begin with the input assets, followed by what was made. Skipping as many entries
  // as went in leaves the new files, and leaves nothing if the model already had the target
  // format.
  const ConvertedObject object = ConvertObject(input, {&format, 1});
  EXPECT_FALSE(object.errors);
  if (bounds) *bounds = object.bounds;
  return {object.outputs.begin() + std::ssize(input), object.outputs.end()};
}

// A failed conversion must hand out no assets, not even its input. Without an error the text is
// "no errors", so a match on the expected message fails readably.
String ErrorOf(const AssetList& input, const String& format = "3D_glb") {
  const ConvertedObject object = ConvertObject(input, {&format, 1});
  EXPECT_TRUE(object.outputs.empty());
  String text = "no errors";
  if (object.errors) text = object.errors->ToText();
  return text;
}

TEST(Conversion, EveryFormatKeepsBoundsAndTexture) {
  const AssetList glb = Converted(Shed(), "3D_glb");
  ASSERT_EQ(glb.size(), 1u);
  EXPECT_TRUE(glb[0].data->starts_with("glTF"));
  for (const String& format : ConvertibleFormats()) {
    SCOPED_TRACE(format);
    // GLB to GLB would add no output, hence the use of `glb` itself here and the fallback to
    // `made` when `back` is empty.
    const AssetList made = format == "3D_glb" ? glb : Converted(glb, format);
    ASSERT_FALSE(made.empty());
    EXPECT_EQ(made[0].name, "shed" + AssetExtensionOf(format));
    Bounds3D bounds;
    const AssetList back = Converted(made, "3D_glb", &bounds);
    // The file has y up and z south, the bounds are east, north, up. The corner `5 0 -8` thus lies
    // at east 5, north 8, height 0, and the height of 3 comes from `1 3 -8`.
    EXPECT_THAT(bounds.low, Pointwise(DoubleNear(1e-5), Vector3D{1, 2, 0}));
    EXPECT_THAT(bounds.high, Pointwise(DoubleNear(1e-5), Vector3D{5, 8, 3}));
    EXPECT_THAT(*(back.empty() ? made : back)[0].data, HasSubstr(kWallPicture));
  }
}

TEST(Conversion, TransparencyOutlivesAnyNumberOfSteps) {
  const String half = Replace(kShedMaterials, "newmtl wall", "newmtl wall\nd 0.5");
  AssetList model = {MakeAsset("shed.obj", kShed), MakeAsset("shed.mtl", half), MakeAsset("wall.png", kWallPicture)};
  for (const char* format : {"3D_glb", "3D_gltf", "3D_glb", "3D_gltf"}) {
    model = Converted(model, format);
    // The reader of OBJ adds a material of its own, which is opaque.
    const std::regex colour(R"("baseColorFactor":\s*\[[^\]]*,\s*0?\.50*\s*\])");
    // Checks that some material has a last colour factor, the opacity, of one half, written as .5,
    // 0.5 or 0.500. The search works on GLB as well, because its JSON part is plain text within
    // the file.
    EXPECT_TRUE(std::regex_search(*model[0].data, colour)) << format;
  }
}

TEST(Conversion, AModelSeesItsAssetsAndNoFileOfTheMachine) {
  const TempFolder folder;
  const path file = folder.Path() / "secret.bin";
  // The text has 36 bytes, exactly what the buffer in GltfNaming declares. If the file were read,
  // its length would give no error and the test would notice.
  WriteWholeFile(file, "the password of the administrator is");
  for (const String& name : {file.native(), "../../../../../../../.." + file.native()}) {
    EXPECT_THAT(ErrorOf({MakeAsset("thief.gltf", GltfNaming(name))}), HasSubstr("could not open"));
  }
  const AssetList painted = {MakeAsset("shed.obj", kShed),
                             MakeAsset("shed.mtl", "newmtl wall\nmap_Kd " + file.native())};
  EXPECT_THAT(ErrorOf(painted), HasSubstr("secret.bin' of the model is missing"));

  // The model itself is sound, and its node moves it.
  const float triangle[] = {0, 0, 0, 1, 0, 0, 0, 1, 0};
  // The same path now succeeds, because an asset bears its last part as a name; its bytes are used
  // and not those on the disk. The triangle reaches x = 1 and y = 1, and the node adds 10 to x, so
  // the high corner is east 11, north 0, height 1.
  Bounds3D bounds;
  Converted({MakeAsset("thief.gltf", GltfNaming(file.native())),
             MakeAsset("secret.bin", String(reinterpret_cast<const char*>(triangle), sizeof triangle))},
            "3D_glb", &bounds);
  EXPECT_EQ(bounds.high, (Vector3D{11, 0, 1}));
}

TEST(Conversion, WhatCannotBeDoneIsAnError) {
  const Asset tent = MakeAsset("tent.obj", kTent);
  // A sparse accessor needs no data for its full count. These few bytes thus claim 300 million
  // vectors of 12 bytes, or 3.6 GB.
  const String greedy = Replace(GltfNaming("data:application/octet-stream;base64," + EncodeBase64(String(36, '\0'))),
                                R"("bufferView": 0, "componentType": 5126, "count": 3)",
                                R"("componentType": 5126, "count": 300000000, "sparse": {"count": 1,
             "indices": {"bufferView": 0, "componentType": 5125}, "values": {"bufferView": 0}})");
  const struct {
    AssetList input;
    const char *format, *error;
  } cases[] = {
      {{MakeAsset("loop.dae", kEndlessCollada)}, "3D_glb", "signal 11"},
      {{MakeAsset("greedy.gltf", greedy)}, "3D_glb", "bad_alloc"},
      {{MakeAsset("noise.glb", "no model at all")}, "3D_glb", "cannot be read"},
      {{MakeAsset("empty.dae", DoublingCollada(1))}, "3D_glb", "no vertex"},
      {{MakeAsset("far.obj", Replace(kTent, "v 1", "v 1e60"))}, "3D_glb", "no number"},
      {{MakeAsset("wall.png", kWallPicture)}, "3D_glb", "exactly one"},
      {{tent, MakeAsset("other.obj", kTent)}, "3D_glb", "exactly one"},
      {{MakeAsset("tent.usdz", kTent)}, "3D_glb", "3D_usdz cannot be read"},
      {{tent}, "3D_usdz", "3D_usdz cannot be written"},
      {{tent}, "stl", "stl cannot be written"},
  };
  // The endless model ends in a crash that must arrive as an error text while this loop goes on.
  // 1e60 is beyond the range of a float, DoublingCollada(1) has nodes but no geometry, and
  // tent.usdz is refused for its extension although its content is a sound OBJ.
  for (const auto& [input, format, error] : cases) EXPECT_THAT(ErrorOf(input, format), HasSubstr(error));
}

TEST(Conversion, EndsWithTheTimeOfItsRequest) {
  const DeadlineScope deadline({.milliseconds = 100});
  // Forty levels of doubling make 2^40 nodes, about a trillion, from a short text. No machine gets
  // through them in 100 ms, so only the deadline can end the call.
  const AssetList swarm = {MakeAsset("swarm.dae", DoublingCollada(40))};
  EXPECT_EQ(Guarded([&] { ConvertObject(swarm, ConversionFormats()); }), E_ABORT);
}

}  // namespace
}  // namespace kelvo::test
