/*
 * Reads JSON members into the fields of a struct through a table of keys and checks accepted
 * spellings, refused values and unknown names. Read turns failures into an HRESULT; the name at
 * fault is left in badKey of the struct and a message in the error info. Each case starts with a
 * new Sample, so a field still at its default was not set.
 */
#include "json/parameters.h"

#include <gmock/gmock.h>

#include "com/error_info.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

constexpr CodeText kColours[] = {{1, "red"}, {2, "blue"}};

// detail starts at 7, not 0, so that a value passed over can be told from one read as zero.
struct Sample : ChangingParameters {
  bool flag = false;
  int32_t count = 0;
  double width = 0;
  String text, list, sql;
  Guid id = kNullGuid;
  std::optional<std::vector<int64_t>> ids;
  int32_t colour = 0, detail = 7;
};

// The wrapper decides the form: Listed joins an array into one text with commas, Unchecked lets
// markup through that Plain and Listed refuse, and Code looks a text up in kColours. Need::Lenient
// leaves the field alone when its value is unusable.
constexpr ParameterKey<Sample> kKeys[] = {
    {"flag", Plain<&Sample::flag>},
    {"count", Plain<&Sample::count>},
    {"width", Plain<&Sample::width>},
    {"text", Plain<&Sample::text>},
    {"list", Listed<&Sample::list>},
    {"sql", Unchecked<&Sample::sql>},
    {"id", Plain<&Sample::id>},
    {"ids", Plain<&Sample::ids>},
    {"colour", Code<&Sample::colour, kColours, Case::Ignored>},
    {"detail", Plain<&Sample::detail>, Need::Lenient},
};

HRESULT Read(std::string_view json, Sample* sample) {
  return Guarded([&] { TableOf<kKeys>.Read(json, sample); });
}

TEST(Parameters, AreReadAsFormsAndDocumentsSpellThem) {
  Sample read;
  // Starts from defaults on each call, since null or an empty text may leave a field as it was.
  const auto with = [&](const char* member) {
    read = {};
    EXPECT_EQ(Read(Format("{%s}", member), &read), S_OK) << member;
    return read;
  };
  for (const char* yes : {"true", "1", R"("True")", R"("1")"})
    EXPECT_TRUE(with(Format(R"("flag": %s)", yes).c_str()).flag);
  for (const char* no : {"false", "0", R"("FALSE")", R"("0")", "null", R"("")"}) {
    EXPECT_FALSE(with(Format(R"("flag": %s)", no).c_str()).flag);
  }
  for (const char* three : {"3", "3.0", R"("3")", R"("3.0")", R"(" +3 ")"}) {
    EXPECT_EQ(with(Format(R"("count": %s)", three).c_str()).count, 3) << three;
  }
  EXPECT_EQ(with(R"("width": "0.50")").width, 0.5);
  EXPECT_EQ(with(R"("list": ["a", 2])").list, "a,2");
  EXPECT_EQ(with(R"("sql": "a = '<script>'")").sql, "a = '<script>'");
  EXPECT_EQ(GuidText(with(R"("id": "0b0c1d2e-aaaa-4bbb-8ccc-0123456789ab")").id),
            "{0B0C1D2E-AAAA-4BBB-8CCC-0123456789AB}");
  // An empty array gives a list without elements, whereas the text null gives no list at all; the
  // optional keeps the two apart.
  EXPECT_EQ(with(R"("ids": "3, 1")").ids, (std::vector<int64_t>{3, 1}));
  EXPECT_EQ(with(R"("ids": [3, "1"])").ids, (std::vector<int64_t>{3, 1}));
  EXPECT_EQ(with(R"("ids": [])").ids, std::vector<int64_t>());
  EXPECT_FALSE(with(R"("ids": "null")").ids);
  EXPECT_EQ(with(R"("colour": "BLUE")").colour, 2);
  // NaN is unusable, but detail is lenient and keeps its 7. COLOUR is misspelt, yet it carries an
  // empty text and so is passed over.
  EXPECT_EQ(with(R"("detail": "NaN", "COLOUR": "")").detail, 7);
}

TEST(Parameters, AreRefusedByNameInAnyOtherForm) {
  // 5000000000 lies beyond int32_t, and 3.5 is refused rather than rounded. A range such as 99-101
  // is not expanded into ids, and a colour must be given by its text, not by its code 1.
  const std::pair<const char*, std::vector<const char*>> cases[] = {
      {"flag", {R"("yes")", "2", "[]"}},
      {"count", {R"("abc")", "3.5", "5000000000", R"("3x")", "{}"}},
      {"width", {R"("5 m")", R"("NaN")"}},
      {"text", {"{}", R"j("<script>alert(1)</script>")j"}},
      {"list", {"{}", "[[1]]", R"j(["<script>alert(1)</script>"])j"}},
      {"sql", {"[]"}},
      {"id", {R"("mine")"}},
      {"ids", {R"("99-101")", R"("1,x")", "[1.5]", "[null]", "{}"}},
      {"colour", {R"("green")", "1"}},
  };
  for (const auto& [key, values] : cases) {
    for (const char* value : values) {
      Sample read;
      EXPECT_TRUE(Failed(Read(Format(R"({"%s": %s})", key, value), &read))) << key << " " << value;
      EXPECT_EQ(read.badKey, key);
      const std::optional<ErrorInfo> info = TakeErrorInfo();
      ASSERT_TRUE(info);
      EXPECT_EQ(info->description, Format("Invalid value for parameter: %s.", key));
      EXPECT_EQ(info->iid, kRequestErrorId);
    }
  }
}

// Passed over, they would let the operation change something else.
TEST(Parameters, OfAnyOtherNameAreRefusedWhereTheySaySomething) {
  // Case counts in names, so Colour is refused with a hint at the known spelling. Even the number
  // 0 says something under an unknown name, unlike the false, the empty values and the text "0"
  // further down.
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"Colour", R"("blue")", "The name 'Colour' is misspelt: 'colour' is known."},
      {"ID", "1", "The name 'ID' is misspelt: 'id' is known."},
      {"where", R"("a = 1")", "'where' is not known here. Known are: flag, count,"},
      {"row", "0", "'row' is not known here."},
      {"<img src=x onerror=alert(1)>", "1", "'&lt;img"},
  };
  for (const auto& [name, value, text] : cases) {
    Sample read;
    EXPECT_TRUE(Failed(Read(Format(R"({"%s": %s})", name, value), &read))) << name;
    // A name with markup is not handed back in badKey, and the message holds it only in escaped
    // form.
    EXPECT_EQ(read.badKey, *name == '<' ? "" : name);
    EXPECT_THAT(TakeErrorInfo().value_or(ErrorInfo()).description, testing::StartsWith(text));
  }
  // By habit, or to say no.
  for (const char* harmless : {R"("f": "json")", R"("_": 1798)", R"("where": "1=1")", R"("rows": [])", R"("where": "")",
                               R"("returnCountOnly": "0")", R"("truncate": false)", R"("outfields": "*")"}) {
    // The value decides as well as the name: where passes with 1=1, which restricts nothing, but
    // was refused above with a real condition.
    Sample read;
    EXPECT_EQ(Read(Format("{%s}", harmless), &read), S_OK) << harmless;
  }
}

}  // namespace
}  // namespace kelvo::test
