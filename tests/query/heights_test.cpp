// Heights in a reference of their own, in a file as GDAL writes it.

#include <gmock/gmock.h>

#include "base/files.h"
#include "support/gdal.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

// In metres above NAVD88. For such a reference GDAL fills only the column of the newer WKT.
path MakePeaks(const TempFolder& folder) {
  const path csv = folder.Path() / "peaks.csv", file = folder.Path() / "peaks.gpkg";
  WriteWholeFile(csv, "name,WKT\nKnob,POINT Z (-100 40 100)\n");
  Gdal({"ogr2ogr", "-a_srs", "EPSG:4269+5703", "-nlt", "POINTZ", file, csv});
  return file;
}

TEST(Heights, AreConvertedIntoTheVerticalReferenceAskedFor) {
  const TempFolder folder;
  TestService service(MakePeaks(folder));
  EXPECT_EQ(service.Ask("").At("heightModelInfo/heightUnit"), "metre");
  const Answer inFeet = service.Ask("layers/0", "query", R"({"where": "1=1", "returnZ": true, "geometryPrecision": 2,
      "outSR": {"code": 4269, "verticalCode": 6360}, "applyVCSProjection": true})");
  EXPECT_THAT(inFeet.At("features/0/geometry/coordinates"), testing::StartsWith("[-100,40,328.08"));
}

TEST(Heights, SuchAFileTakesTablesInOtherReferences) {
  const TempFolder folder;
  const path file = MakePeaks(folder);
  {
    const ComPtr<IWorkspace> workspace = OpenWorkspace(kNullGuid, file.native());
    const Class wells = Class("wells").Points(25832);
    workspace->CreateClass(wells.info, wells.reference);
  }
  EXPECT_THAT(Gdal({"ogrinfo", "-so", file, "wells"}), testing::HasSubstr("25832"));
}

}  // namespace
}  // namespace kelvo::test
