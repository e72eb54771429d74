/*
 * Checks how spatial references are read from codes, URNs, JSON and WKT, compared, and written
 * back. Text goes through Read, which wraps it in a Variant for ReadReference, and JsonOf turns
 * the result back into text, so most cases state an input beside its canonical JSON. Failures are
 * caught by Guarded and compared as result codes. Further tests cover projection with grid files,
 * tolerances through stream and message, height models and the conversion of units.
 */
#include "base/text.h"
#include "com/persist.h"
#include "com/variant.h"
#include "geometry/geometry.pb.h"
#include "geometry/projection.h"
#include "geometry/shapes.h"
#include "support/stream_copy.h"

namespace kelvo::test {
namespace {

// Builds a WKT1 transverse Mercator system on WGS 84. With a meridian of 9 the parameters are
// those of UTM zone 32 north, code 32632, which the equality test relies on. `more` lands behind
// the unit and inside the closing bracket, so it must bring its own leading comma.
String Transverse(const String& meridian, const String& more = "") {
  return R"(PROJCS["Mine",GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563]],)"
         R"(PRIMEM["Greenwich",0],UNIT["degree",0.0174532925199433]],PROJECTION["Transverse_Mercator"],)"
         R"(PARAMETER["latitude_of_origin",0],PARAMETER["central_meridian",)" +
         meridian +
         R"(],PARAMETER["scale_factor",0.9996],PARAMETER["false_easting",500000],PARAMETER["false_northing",0],)"
         R"(UNIT["metre",1])" +
         more + "]";
}

// The result may be null without an error, as for `{"ics":{}}`, so a caller that dereferences it
// must know that its text yields a reference.
ComPtr<ISpatialReference> Read(const String& text) { return ReadReference(Variant(text)); }

String JsonOf(ISpatialReference* reference, bool tolerances = false) {
  String json;
  AppendReference(reference, tolerances, &json);
  return json;
}

TEST(Reference, KnowsItsKindUnitAndTolerance) {
  const auto degrees = Reference(4326), feet = Reference(2263);
  EXPECT_TRUE(query<ISpatialReference>(degrees, kGeographicReferenceIid));
  EXPECT_FALSE(query<ISpatialReference>(degrees, kProjectedReferenceIid));
  EXPECT_FALSE(query<ISpatialReference>(UnknownReference(), kUsableReferenceIid));
  EXPECT_EQ(degrees->LinearUnit().code, 0);
  // One millimetre on the ground in degrees: 0.001 / 111319.49 is about 8.983e-9. The tolerance
  // below is the same millimetre in US survey feet, 0.001 * 3937 / 1200 = 0.00328083.
  EXPECT_EQ(degrees->Tolerance().xy, 8.983e-9);
  EXPECT_EQ(feet->LinearUnit().code, 9003);
  EXPECT_NEAR(feet->Tolerance().xy, 0.00328083, 1e-8);
  EXPECT_EQ(Reference(25832)->Tolerance().xyResolution, 0.0001);
  // Compares pointers, not values: the same code yields one shared object. That is why Assign on
  // such a reference has to fail further down.
  EXPECT_EQ(degrees.Get(), Reference(4326).Get());
}

TEST(Reference, IsReadInEverySpelling) {
  // The JSON on the right names a current code only where it differs from the code, as with 102100
  // and 3857. A compound code such as 5555 also shows its vertical part. The empty object yields a
  // reference without a code, not a null pointer.
  const std::pair<String, const char*> cases[] = {
      {"25832", R"({"code":25832})"},
      {"epsg:25832+7837", R"({"code":25832,"verticalCode":7837})"},
      {"urn:ogc:def:crs:EPSG::25832", R"({"code":25832})"},
      {"http://www.opengis.net/def/crs/OGC/1.3/CRS84", R"({"code":4326})"},
      {R"({"code":102100})", R"({"code":102100,"currentCode":3857})"},
      {"900913", R"({"code":900913,"currentCode":3857})"},
      {R"({"currentCode":5555})", R"({"code":5555,"verticalCode":5783})"},
      {Wkt1Definition(Reference(31467)), R"({"code":31467})"},
      {Reference(25832)->Definition(), R"({"code":25832})"},
      {"{}", "{}"},
  };
  for (const auto& [text, json] : cases) {
    EXPECT_EQ(JsonOf(Read(text)), json);
    // Reading the canonical JSON must lead back to an equal reference, so nothing that counts for
    // equality may be lost in writing.
    EXPECT_TRUE(Read(json)->IsEqual(Read(text))) << text;
  }
}

// As GDAL writes them. The places are those that GDAL finds.
TEST(Reference, AProjTextMayNameInstalledGrids) {
  // The PROJ4 extension must win over the WKT around it. It describes a sphere of radius 6378137,
  // where latitude 48 gives y = 6378137 * ln(tan(69°)) = 6106854.83; the ellipsoid of the WKT
  // would give a y some 30 km smaller. The title contains "proj =" to show that such words in a
  // name do no harm.
  const String mercator = R"(PROJCS["My proj =4 map",GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,)"
                          R"(298.257223563]],PRIMEM["Greenwich",0],UNIT["degree",0.0174532925199433]],)"
                          R"(PROJECTION["Mercator_1SP"],PARAMETER["central_meridian",0],PARAMETER["scale_factor",1],)"
                          R"(PARAMETER["false_easting",0],PARAMETER["false_northing",0],UNIT["metre",1],EXTENSION[)"
                          R"("PROJ4","+proj=merc +a=6378137 +b=6378137 +lat_ts=0 +lon_0=0 +x_0=0 +y_0=0 +k=1 )"
                          R"(+units=m +nadgrids=@null +wktext +no_defs"]])";
  // Here the grid stands in the datum, once in its name and once in the PROJ4_GRIDS extension.
  const String national = R"(PROJCS["unknown",GEOGCS["unknown",DATUM["Unknown using nadgrids=BETA2007.gsb",)"
                          R"(SPHEROID["Bessel 1841",6377397.155,299.1528128],EXTENSION["PROJ4_GRIDS","BETA2007.gsb"]],)"
                          R"(PRIMEM["Greenwich",0],UNIT["degree",0.0174532925199433]],)"
                          R"(PROJECTION["Transverse_Mercator"],PARAMETER["latitude_of_origin",0],)"
                          R"(PARAMETER["central_meridian",9],PARAMETER["scale_factor",1],)"
                          R"(PARAMETER["false_easting",3500000],PARAMETER["false_northing",0],UNIT["metre",1]])";
  // The third case sends the national system through its own Definition first, so a grid lost in
  // writing would shift the place and fail the comparison.
  const std::tuple<String, double, double> cases[] = {{mercator, 667916.9448, 6106854.8349},
                                                      {national, 3276209.1989, 5322344.7647},
                                                      {Read(national)->Definition(), 3276209.1989, 5322344.7647}};
  for (const auto& [definition, x, y] : cases) {
    // Longitude comes first: 6 degrees east, 48 degrees north.
    Shape place = ShapeOf("6,48", kWgs84);
    ASSERT_TRUE(Project(&place, Read(definition)));
    EXPECT_NEAR(place.VertexAt(0).x, x, 1e-3);
    EXPECT_NEAR(place.VertexAt(0).y, y, 1e-3);
  }
  // Only the bare name of an installed grid is accepted. Paths, a name that is not installed, and
  // a list that merely begins with an installed name are refused.
  for (const char* grid : {"/etc/passwd", "../x.gsb", "absent.gsb", "BETA2007.gsb,~/x"}) {
    EXPECT_EQ(Guarded([&] { Read(Replace(national, "BETA2007.gsb", grid)); }), E_INVALIDARG) << grid;
  }
}

TEST(Reference, RefusesWhatIsUnknownOrNamesFiles) {
  // 4978 is a geocentric system, and 4326 is no vertical system that could follow the plus sign.
  // The texts that name files vary the spelling on purpose: a blank before the bracket, round
  // brackets, typographic quotes, and a PROJ string inside a remark. A check for one exact
  // spelling would let the others through.
  const String cases[] = {
      "999999",
      "4978",
      "EPSG:25832+4326",
      "+proj=longlat +nadgrids=/etc/passwd",
      "/usr/share/proj/nad27:101",
      Transverse("9", R"(,EXTENSION ["PROJ4","+init=/etc/passwd:1"])"),
      Transverse("9", R"(,EXTENSION(PROJ4,+proj=utm +nadgrids=/etc/passwd))"),
      Transverse("9", ",EXTENSION[\u201CPROJ4_GRIDS\u201D,\u201C/etc/passwd\u201D]"),
      Transverse("9", R"(,REMARK["PROJ CRS string: +proj=pipeline +step +proj=tinshift +file=/etc/passwd"])"),
      "PROJCS[",
      R"({"code":1e99})",
      R"({"kode":4326})",
      "[4326]",
  };
  for (const String& text : cases) EXPECT_EQ(Guarded([&] { Read(text); }), E_INVALIDARG) << text;
  // No reference at all is a valid answer and not an error: both inputs give a null pointer.
  EXPECT_FALSE(ReadReference(Variant::Null()));
  EXPECT_FALSE(Read(R"({"ics":{}})"));
}

TEST(Reference, EqualityGoesByTheSystemNotByItsName) {
  EXPECT_TRUE(Read(Transverse("9"))->IsEqual(Reference(32632)));
  // The text carries no authority code, so 32632 must have been found by comparing the definition
  // itself.
  EXPECT_EQ(Read(Transverse("9"))->CurrentCode(), 32632);
  EXPECT_TRUE(Reference(102100)->IsEqual(Reference(3857)));
  // 5555 is the compound of 25832 and the heights of 5783. The next line shows that the vertical
  // part counts: without it the systems differ.
  EXPECT_TRUE(Reference(5555)->IsEqual(Reference(25832, 5783)));
  EXPECT_FALSE(Reference(25832)->IsEqual(Reference(25832, 5783)));
  EXPECT_FALSE(Reference(4326)->IsEqual(Reference(4258)));
  EXPECT_FALSE(SameReference(Reference(4326), nullptr));

  // The text claims to be 32632 but has its meridian at 9.5 instead of 9. The claim is dropped,
  // leaving code 0, so that equality cannot be won by a label.
  const auto impostor = Read(Transverse("9.5", R"(,AUTHORITY["EPSG","32632"])"));
  EXPECT_EQ(impostor->Code(), 0);
  EXPECT_EQ(impostor->Authority(), "");
  EXPECT_FALSE(impostor->IsEqual(Reference(32632)));
}

TEST(Reference, TolerancesSurviveStreamAndMessageAndAreNeverZero) {
  // Only the usable values are taken over: xy and mResolution stay as given, while the negative z
  // falls back to 0.001. The 0.05 follows from the given xy, as a tenth of 0.5.
  const auto coarse = Read(R"({"code":25832,"tolerance":{"xy":0.5,"z":-1,"mResolution":1e-6}})");
  EXPECT_EQ(coarse->Tolerance(), (Tolerances{0.5, 0.001, 0.001, 0.05, 0.0001, 1e-6}));
  ComPtr<IUnknown> loaded;
  ASSERT_EQ(CopyByStream(coarse, loaded.Out()), S_OK);
  EXPECT_TRUE(EqualObjects(coarse, loaded));
  // The object for 4326 is shared by its holders, so overwriting it in place would change the
  // system under each of them.
  EXPECT_EQ(query<IClone>(Reference(4326))->Assign(query<IClone>(coarse)), E_FAIL);

  kelvoPBuffer::KelvoTypes_SpatialReference message;
  // A message that was never filled reads as no reference, so this check must come before
  // WriteReference.
  EXPECT_FALSE(ReadReference(message));
  WriteReference(coarse, &message);
  const ComPtr<ISpatialReference> read = ReadReference(message);
  EXPECT_EQ(read->Code(), 25832);
  EXPECT_EQ(read->Tolerance().xy, 0.5);
}

TEST(Reference, TellsItsHeights) {
  EXPECT_FALSE(HeightModel(Reference(25832)));
  EXPECT_EQ(HeightModel(Reference(25832, 7837)),
            R"({"heightModel":"gravityRelated","verticalReference":"DHHN2016 height","heightUnit":"metre"})");
  // 4979 has no vertical code here; its heights belong to the three-dimensional geographic system
  // itself and are ellipsoidal.
  EXPECT_NE(HeightModel(Reference(4979)).value().find("ellipsoidal"), String::npos);
}

TEST(Units, ALengthStandsForItsSquare) {
  // Codes of lengths are accepted as areas: 9002 is the foot, so 100 square feet are 100 * 0.3048²
  // = 9.290304 square metres. 9102 is the degree, an angle, and therefore no linear unit.
  EXPECT_NEAR(Convert(100, FindAreaUnit(9002).value(), FindAreaUnit(109404).value()), 9.290304, 1e-9);
  EXPECT_FALSE(FindLinearUnit(9102));
}

}  // namespace
}  // namespace kelvo::test
