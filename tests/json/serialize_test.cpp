/*
 * Lets registered classes write themselves to JSON and read themselves back, and moves property
 * sets in both directions. AppendJSON adds an element to an array, and ReadElement creates an
 * object by its type name and has it read the element. Label is a minimal class for this, with one
 * text as its state.
 */
#include "json/serialize.h"

#include <gtest/gtest.h>

#include "base/property_set.h"
#include "com/class_table.h"
#include "json/document.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

struct Label : Object<IJSONSerialize> {
  HRESULT WriteJSON(IPropertySet*, IJSONObject* object) noexcept override { return object->Put("text", text), S_OK; }
  HRESULT ReadJSON(IPropertySet*, IJSONObject* object) noexcept override {
    return object->Get("text", &text) ? S_OK : E_INVALIDARG;
  }

  String text;
};

// Both entries create a Label; the flag alone differs, and with false ReadElement reports the
// class as not registered.
constexpr ClassInfo kClasses[] = {
    {"6C0D1A55-20B7-4E0B-9D61-0A6F3B1C7E01"_guid, "Label", nullptr, "Label", true, CreateInstanceOf<Label>},
    {"6C0D1A55-20B7-4E0B-9D61-0A6F3B1C7E02"_guid, "Secret", nullptr, "Secret", false, CreateInstanceOf<Label>},
};
const ClassRegistration kRegistration(kClasses);

TEST(JSONSerialize, ElementsWriteAndReadThemselves) {
  const auto label = Make<Label>();
  label->text = "Main St";
  const auto array = MakeJSONArray();
  AppendJSON(array, nullptr, label);
  // A plain JSON object does not implement IJSONSerialize, so nothing is appended and the count
  // stays at 1. The empty object added below lacks a text, which makes Label refuse it.
  AppendJSON(array, nullptr, MakeJSONObject());
  ASSERT_EQ(array->Count(), 1);
  array->AddObject();

  const auto read = [&](int32_t index, const char* type) { return ReadElement(array, index, type, nullptr); };
  EXPECT_EQ(dynamic_cast<Label*>(read(0, "Label").Get())->text, "Main St");
  EXPECT_EQ(Guarded([&] { read(1, "Label"); }), E_INVALIDARG);
  EXPECT_EQ(Guarded([&] { read(0, "Secret"); }), REGDB_E_CLASSNOTREG);
}

TEST(JSONSerialize, APropertySetIsReplacedMemberByMember) {
  constexpr std::string_view kText = R"({"b":null,"a":[1]})";
  ComPtr<IPropertySet> properties;
  test::Must(CreatePropertySet(properties.Out()));
  // This member must be gone afterwards. The null must survive, and b must stay ahead of a.
  test::Must(properties->SetProperty("old", 1));
  FromJSON(ParseJSON(kText), properties);
  EXPECT_EQ(ToJSON(properties)->ToText(), kText);
}

}  // namespace
}  // namespace kelvo
