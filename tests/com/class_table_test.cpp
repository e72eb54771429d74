/*
 * Tests how classes are found by XML type and created from the rows given to AddClasses, how
 * RegisterLibrary writes the register file named classes, and how GUIDs turn into text and back.
 * Lookup and creation read the rows that AddClasses was handed, while registration works on a file
 * below the folder in KELVO_DATA, so the two can be tested apart. Created objects are dropped at
 * once and counted with LiveObjects.
 */
#include "com/class_table.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "base/files.h"
#include "com/persist.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

class Marker : public Object<INoPersistInMireloDocument> {};

constexpr Guid kMarker = "5D0F3C52-7C0B-4F43-9A55-0E6E1C2B7A01"_guid;
constexpr Guid kOther = "5D0F3C52-7C0B-4F43-9A55-0E6E1C2B7A02"_guid;
// Both rows carry the same class id and XML type, but the first has no create function. Creation
// can succeed only if the later row replaces the earlier one.
constexpr ClassInfo kMarkerClasses[] = {
    {kMarker, "Replaced", "Test.Marker", "Marker", false, nullptr},
    {kMarker, "Marker", "Test.Marker", "Marker", false, CreateInstanceOf<Marker>},
};
constexpr ClassInfo kOtherClasses[] = {{kOther, "Other", nullptr, nullptr, false, nullptr}};

TEST(ClassTable, FindsAndCreatesByTheLaterRow) {
  AddClasses(kMarkerClasses);
  EXPECT_EQ(FindClassByXmlType("Marker"), &kMarkerClasses[1]);
  EXPECT_EQ(FindClassByXmlType("marker"), nullptr);

  const int64_t before = LiveObjects();
  EXPECT_EQ(CreateObject(kMarker, ComPtr<INoPersistInMireloDocument>().Out()), S_OK);
  // An object that lacks the requested interface must be released again, or the count below would
  // stay one too high.
  EXPECT_EQ(CreateObject(kMarker, ComPtr<IClone>().Out()), E_NOINTERFACE);
  EXPECT_EQ(LiveObjects(), before);
}

TEST(ClassTable, TheRegisterKeepsTheLinesOfEachLibrary) {
  const TempFolder folder;
  const auto lines = [] { return ReadWholeFile(DataFolder() / "classes"); };
  setenv("KELVO_DATA", (folder.Path() / "data").c_str(), 1);
  EXPECT_EQ(RegisterLibrary("/none/a.so", {}), S_OK);
  EXPECT_EQ(RegisterLibrary("/none/a.so", kMarkerClasses), S_OK);
  EXPECT_EQ(RegisterLibrary("/none/b.so", kOtherClasses), S_OK);
  // Registering a library again replaces its old lines and puts the new ones last, so a.so now
  // follows b.so. Giving no classes, as further down, removes its lines altogether.
  EXPECT_EQ(RegisterLibrary("/none/a.so", std::span(kMarkerClasses).first(1)), S_OK);
  // The two tabs in a row enclose an empty column, because kOther has a null name there.
  const String otherLine = "{5D0F3C52-7C0B-4F43-9A55-0E6E1C2B7A02}\t\t/none/b.so\n";
  EXPECT_EQ(lines(), otherLine + "{5D0F3C52-7C0B-4F43-9A55-0E6E1C2B7A01}\tTest.Marker\t/none/a.so\n");
  EXPECT_EQ(RegisterLibrary("/none/a.so", {}), S_OK);
  EXPECT_EQ(lines(), otherLine);
  EXPECT_EQ(CreateObject(kOther, ComPtr<IUnknown>().Out()), REGDB_E_CLASSNOTREG);

  // The register written above is a plain file, so no folder can be made below it and registering
  // must fail.
  setenv("KELVO_DATA", (folder.Path() / "data/classes/below a file").c_str(), 1);
  EXPECT_EQ(RegisterLibrary("/none/a.so", kMarkerClasses), SELFREG_E_CLASS);
  unsetenv("KELVO_DATA");
}

TEST(Guid, TextAndBack) {
  EXPECT_NE(NewGuid(), NewGuid());
  const std::optional<Guid> id = GuidOf("5d0f3c52-7c0b-4f43-9a55-0e6e1c2b7a01");
  // In turn: no text, an opening brace that is not closed, and a last digit that is not
  // hexadecimal.
  for (const char* text : {"", "{5D0F3C52-7C0B-4F43-9A55-0E6E1C2B7A02", "5D0F3C52-7C0B-4F43-9A55-0E6E1C2B7A0G"}) {
    EXPECT_EQ(GuidOf(text), std::nullopt) << text;
  }
  EXPECT_EQ(GuidText(id.value(), false), "5D0F3C52-7C0B-4F43-9A55-0E6E1C2B7A01");
}

}  // namespace
}  // namespace kelvo
