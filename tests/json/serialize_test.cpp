#include "json/serialize.h"

#include <gtest/gtest.h>

#include "base/property_set.h"
#include "com/class_table.h"
#include "json/document.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

struct Label : Object<IJSONSerialize> {
  HRESULT WriteJSON(IPropertySet*, IJSONObject* object) noexcept override { return object->Add("text", text); }
  HRESULT ReadJSON(IPropertySet*, IJSONObject* object) noexcept override {
    return object->Get("text", &text) == S_OK ? S_OK : E_INVALIDARG;
  }

  String text;
};

constexpr ClassInfo kClasses[] = {
    {"6C0D1A55-20B7-4E0B-9D61-0A6F3B1C7E01"_guid, "Label", nullptr, "Label", true, CreateInstanceOf<Label>},
    {"6C0D1A55-20B7-4E0B-9D61-0A6F3B1C7E02"_guid, "Secret", nullptr, "Secret", false, CreateInstanceOf<Label>},
};
const ClassRegistration kRegistration(kClasses);

TEST(JSONSerialize, ElementsWriteAndReadThemselves) {
  const auto label = Make<Label>();
  label->text = "Main St";
  const auto array = MakeJSONArray();
  EXPECT_EQ(AppendJSON(array, nullptr, label), S_OK);
  EXPECT_EQ(AppendJSON(array, nullptr, MakeJSONObject()), S_FALSE);
  test::Must(array->AddObject());

  ComPtr<IUnknown> read;
  ASSERT_EQ(ReadElement(array, 0, "Label", nullptr, read.Out()), S_OK);
  EXPECT_EQ(dynamic_cast<Label*>(read.Get())->text, "Main St");
  EXPECT_EQ(ReadElement(array, 1, "Label", nullptr, read.Out()), E_INVALIDARG);
  EXPECT_FALSE(read);
  EXPECT_EQ(ReadElement(array, 0, "Secret", nullptr, read.Out()), REGDB_E_CLASSNOTREG);
}

TEST(JSONSerialize, APropertySetIsReplacedMemberByMember) {
  constexpr std::string_view kText = R"({"b":null,"a":[1]})";
  ComPtr<IJSONObject> source;
  ComPtr<IPropertySet> properties;
  test::Must(ParseJSON(kText, source.Out()));
  test::Must(CreatePropertySet(properties.Out()));
  test::Must(properties->SetProperty("old", 1));
  ASSERT_EQ(FromJSON(source, nullptr, properties), S_OK);

  const auto target = MakeJSONObject();
  String text;
  ASSERT_EQ(ToJSON(properties, nullptr, target), S_OK);
  test::Must(target->ToText(&text));
  EXPECT_EQ(text, kText);
}

}  // namespace
}  // namespace kelvo
