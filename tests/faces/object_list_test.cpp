/*
 * Checks the list objects that wrap vectors of structs, layers and edit results: adding, reading
 * and removing elements, storing by stream, and the way to and from JSON. Plain structs go through
 * the list by value, while layers keep their identity as objects. The JSON test brings its own
 * element and array types, and registers the element's class before reading, because elements are
 * created by class name.
 */
#include "faces/object_list.h"

#include <gmock/gmock.h>

#include "faces/layer_object.h"
#include "faces/value_faces.h"
#include "support/geodatabase.h"
#include "support/stream_copy.h"

namespace orvane {
namespace {

// An element that has a JSON form, as those of other libraries may.
struct Note : Object<IJSONSerialize> {
  HRESULT WriteJSON(IPropertySet*, IJSONObject* object) noexcept override { return object->Put("text", text), S_OK; }
  // An object without "text" fails, which is what makes the empty element in the JSON test
  // unreadable.
  HRESULT ReadJSON(IPropertySet*, IJSONObject* object) noexcept override {
    return object->Get("text", &text) ? S_OK : E_INVALIDARG;
  }
  String text;
};

constexpr ClassInfo kNoteClass[] = {
    {"6C1F0A52-77D3-4B1E-9A40-2E85C3D9B716"_guid, "Note", nullptr, "Note", true, CreateInstanceOf<Note>}};

struct Notes : Object<IXMLObjectArrayImpl> {
  int32_t Count() noexcept override { return static_cast<int32_t>(notes.size()); }
  HRESULT GetElement(int32_t index, IUnknown** element) noexcept override { return notes[index].CopyTo(element); }
  HRESULT RemoveElement(IUnknown*) noexcept override { return E_NOTIMPL; }
  // Takes null as well, so a test can put an empty entry into the list.
  HRESULT AddElement(IUnknown* object) noexcept override { return notes.emplace_back(object), S_OK; }
  std::vector<ComPtr<IUnknown>> notes;
};

TEST(ObjectList, StructsGoInAndOutAsCopies) {
  const ComPtr<IUnknown> object = ToObject(TableIdentities{{3, "Roads"}});
  const auto list = query<IXMLObjectArrayImpl>(object);
  ASSERT_TRUE(list);
  ASSERT_EQ(list->AddElement(ToObject(TableIdentity{5, "Wells"})), S_OK);
  // A struct of another type is accepted, but arrives as an entry with id -1.
  ASSERT_EQ(list->AddElement(ToObject(EditResult{})), S_OK);

  ComPtr<IUnknown> element;
  // Three elements are in the list now, so 0 to 2 are the valid indexes.
  EXPECT_EQ(list->GetElement(3, element.Out()), E_INVALIDARG);
  EXPECT_EQ(list->GetElement(-1, element.Out()), E_INVALIDARG);
  ASSERT_EQ(list->GetElement(1, element.Out()), S_OK);
  EXPECT_EQ(ValueIn<TableIdentity>(element)->name, "Wells");
  // The element is a copy, so it is found by its value. The second call finds no equal entry left
  // and says S_FALSE.
  EXPECT_EQ(list->RemoveElement(element), S_OK);
  EXPECT_EQ(list->RemoveElement(element), S_FALSE);

  using testing::Field;
  EXPECT_THAT(*ValueIn<TableIdentities>(object),
              testing::ElementsAre(Field(&TableIdentity::id, 3), Field(&TableIdentity::id, -1)));
}

TEST(ObjectList, LayersGoInAndOutAsThemselvesAndAreStoredWithTheList) {
  const auto layer = Make<LayerObject>(), table = Make<LayerObject>(OrvaneLayerType::Table);
  layer->name = "Roads";
  const ComPtr<IUnknown> object = ToObject(GraphicFeatureLayers{});
  const auto list = query<IXMLObjectArrayImpl>(object);
  ASSERT_EQ(list->AddElement(AsUnknown(layer)), S_OK);
  ASSERT_EQ(list->AddElement(AsUnknown(table)), S_OK);
  ComPtr<IUnknown> element, loaded;
  ASSERT_EQ(list->GetElement(0, element.Out()), S_OK);
  EXPECT_TRUE(SameObject(element, AsUnknown(layer)));

  ASSERT_EQ(kelvo::test::CopyByStream(object, loaded.Out()), S_OK);
  const GraphicFeatureLayers& layers = *ValueIn<GraphicFeatureLayers>(loaded);
  ASSERT_EQ(layers.size(), 2u);
  EXPECT_EQ(query<IGraphicFeatureLayer>(layers[0])->Layer().name, "Roads");
  // The table keeps its place in the stored list but comes back as null, so the size is still two.
  EXPECT_FALSE(layers[1]);

  // The loaded layer has the same name but is another object, so it is not found. The original is
  // found even through a different interface.
  EXPECT_EQ(list->RemoveElement(layers[0]), S_FALSE);
  EXPECT_EQ(list->RemoveElement(query<IPersistStream>(layer)), S_OK);
}

TEST(ObjectList, UnreadableJsonElementsFailUnlessTheyMayBeSkipped) {
  AddClasses(kNoteClass);
  const ComPtr<IJSONArray> array = ParseJSON<IJSONArray>(R"([{"text": "a"}, {}, {"text": "b"}])");
  ComPtr<IPropertySet> skipping;
  test::Must(CreatePropertySet(skipping.Out()));
  test::Must(skipping->SetProperty("IgnoreMissingArrayElements", true));
  // The second element has no text, and without the property this one failure ends the whole read.
  EXPECT_EQ(ReadElements(*Make<Notes>(), "Note", nullptr, array), E_FAIL);

  const auto notes = Make<Notes>();
  ASSERT_EQ(ReadElements(*notes, "Note", skipping, array), S_OK);
  test::Must(notes->AddElement(nullptr));
  const auto written = MakeJSONArray();
  ASSERT_EQ(WriteElements(*notes, nullptr, written), S_OK);
  // The null added above leaves no trace in the text.
  EXPECT_EQ(written->ToText(), R"([{"text":"a"},{"text":"b"}])");

  // Starts with two results to show that reading replaces the old content, even when each new
  // element is skipped.
  const ComPtr<IUnknown> results = ToObject(EditResults(2));
  EXPECT_EQ(query<IJSONArraySerialize>(results)->ReadJSON(skipping, array), S_OK);
  EXPECT_THAT(*ValueIn<EditResults>(results), testing::IsEmpty());
}

}  // namespace
}  // namespace orvane
