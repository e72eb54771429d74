/*
 * Tests how SaveObject writes objects to a stream and LoadObject builds them again, including
 * property sets, lists and nested values. The tests cover equality after a round trip, the exact
 * bytes, damaged or hostile counts and depths, sets that hold themselves, and substitutes for
 * older document versions. Most of them work on the byte string that Saved returns and look only
 * at the result code of Load.
 */
#include "com/persist.h"

#include <gtest/gtest.h>

#include "base/collections.h"
#include "base/property_set.h"
#include "base/time.h"
#include "support/geodatabase.h"
#include "support/stream_copy.h"

namespace kelvo {
namespace {

String Saved(IUnknown* object) {
  const auto stream = CreateMemoryStream();
  EXPECT_EQ(SaveObject(object, stream, false), S_OK);
  return String(stream->Bytes());
}

// The loaded object goes to a temporary pointer and is released when the statement ends, so
// callers learn only whether loading worked.
HRESULT Load(String bytes) { return LoadObject(CreateMemoryStream(std::move(bytes)), ComPtr<IUnknown>().Out()); }

// Builds a set with one property for each kind of value, nested objects included. Each list gets
// its first entry at position 1, so position 0 is left without a value of its own and must survive
// the round trip too.
ComPtr<IPropertySet> OneOfEachKind() {
  ComPtr<ITimeReference> zone;
  ComPtr<ITimeValue> span;
  ComPtr<ITimestampOffset> stamp;
  ComPtr<IStringArray> texts;
  ComPtr<IObjectArray> objects;
  test::Must(CreateTimeReference("Europe/Vienna", zone.Out()));
  test::Must(zone->PutRespectsDaylightSavingTime(false));
  test::Must(CreateTimeValue(std::nullopt, 40000.5, span.Out()));
  test::Must(span->PutTimeReference(zone));
  test::Must(CreateTimestampOffset(40000.25, -330, stamp.Out()));
  test::Must(CreateList(texts.Out()));
  test::Must(texts->Put(1, "b"));
  test::Must(CreateList(objects.Out()));
  test::Must(objects->Put(1, texts));
  SafeArray mixed(VT_VARIANT);
  test::Must(mixed.Add(CreateMemoryStream("blob")));
  // An array of variants may hold an object beside a null, so both are stored.
  test::Must(mixed.Add(nullptr));

  ComPtr<IPropertySet> set;
  test::Must(CreatePropertySet(set.Out()));
  // The bytes value is given with its length because it starts with a zero byte, at which a plain
  // C string would end.
  const Variant values[] = {{},
                            nullptr,
                            true,
                            uint8_t{200},
                            int16_t{-2},
                            -3,
                            INT64_MIN,
                            0.1f,
                            0.1,
                            "zwölf",
                            Variant::FromDate(-1.25),
                            Variant::FromBytes({"\0\1", 2}),
                            mixed,
                            span,
                            stamp,
                            objects};
  // The count before each insertion serves as the name, so the sixteen values are called "0" to
  // "15".
  for (const Variant& value : values) test::Must(set->SetProperty(std::to_string(set->Count()), value));
  return set;
}

TEST(Persist, EveryKindOfValueComesBackEqual) {
  const auto set = OneOfEachKind();
  ComPtr<IPropertySet> loaded;
  ASSERT_EQ(LoadObject(CreateMemoryStream(Saved(set)), loaded.Out()), S_OK);
  for (const NamedValue& item : set->Items())
    EXPECT_TRUE(Property<Variant>(loaded, item.name) == item.value) << item.name;

  ComPtr<IUnknown> copy;
  ASSERT_EQ(test::CopyByStream(set, copy.Out()), S_OK);
  // Equal content in a different object shows that the copy was really built anew and not just
  // shared.
  EXPECT_TRUE(EqualObjects(copy, set));
  EXPECT_FALSE(SameObject(copy, set));
}

TEST(Persist, ARecordHasAFixedLayout) {
  ComPtr<IStringArray> texts;
  test::Must(CreateList(texts.Out()));
  test::Must(texts->Add("hi"));
  // The 30 bytes are 16 of class id, a four-byte zero, the count 1, the text length 2 and the two
  // letters, with the numbers in little-endian order. A null object takes 20 zero bytes and has no
  // count.
  EXPECT_EQ(Saved(texts), String("\x65\x20\xF9\xA7\xCE\x36\xB6\x47\xA4\x63\x47\x63\xDA\x94\x7C\xC2"
                                 "\0\0\0\0\1\0\0\0\2\0\0\0hi",
                                 30));
  EXPECT_EQ(Saved(nullptr), String(20, '\0'));
}

TEST(Persist, ACutStreamIsAFailureAndADamagedOneDoesNoHarm) {
  const String whole = Saved(OneOfEachKind());
  for (size_t place = 0; place < whole.size(); ++place) {
    EXPECT_TRUE(Failed(Load(whole.substr(0, place)))) << place;
    // A changed byte can still leave a readable record, for instance inside a number or a text, so
    // the result is ignored. The loop asks only that each load returns.
    for (const char byte : {'\x00', '\x20', '\x7F', '\xFF'}) Ignore(Load(String(whole).replace(place, 1, 1, byte)));
  }
}

TEST(Persist, RefusesFalseCountsForeignClassesAndEndlessNesting) {
  // Writes just the head of a list record: class id, a zero and the count. No elements follow, so
  // a count above zero is false unless the caller appends them.
  const auto record = [](const Guid& classId, int32_t count) {
    const auto stream = CreateMemoryStream();
    test::Must(WriteValue(stream, classId));
    test::Must(WriteValue(stream, 0));
    test::Must(WriteValue(stream, count));
    return String(stream->Bytes());
  };
  EXPECT_EQ(Load(record(ILongArray::kClass, INT32_MAX)), E_FAIL);
  EXPECT_EQ(Load(record(ILongArray::kClass, -1)), E_FAIL);
  // A class that loading does not accept gets the same answer as an id that nobody knows.
  EXPECT_EQ(Load(record(IGuidSet::kClass, 0)), REGDB_E_CLASSNOTREG);
  EXPECT_EQ(Load(record(NewGuid(), 0)), REGDB_E_CLASSNOTREG);

  String nested = record(IObjectArray::kClass, 0);
  // The innermost list is empty and the loop wraps it 63 times, which makes 64 levels, the deepest
  // nesting that loads. One more wrapper makes 65 and is refused.
  for (int depth = 1; depth < 64; ++depth) nested.insert(0, record(IObjectArray::kClass, 1));
  EXPECT_EQ(Load(record(IObjectArray::kClass, 1) + nested), E_FAIL);
  EXPECT_EQ(Load(nested), S_OK);
}

TEST(Persist, WhatHoldsItselfIsNeitherCopiedNorComparedForever) {
  ComPtr<IPropertySet> sets[2];
  // Each set stores a reference to itself, so a copy or comparison that followed references
  // without limit would never end. Cloning fails and the comparison answers false.
  for (ComPtr<IPropertySet>& set : sets) {
    test::Must(CreatePropertySet(set.Out()));
    test::Must(set->SetProperty("self", set));
  }
  EXPECT_EQ(CloneOrShare(sets[0], ComPtr<IUnknown>().Out()), E_FAIL);
  EXPECT_FALSE(EqualObjects(sets[0], sets[1]));
  // Overwriting the property breaks the reference cycle, which would otherwise keep both sets
  // alive.
  for (const ComPtr<IPropertySet>& set : sets) test::Must(set->SetProperty("self", 0));
}

// Needs version 6; version 5 takes a blob in its place.
class Newcomer : public Object<IDocumentVersionSupport> {
 public:
  HRESULT SupportsVersion(int32_t version, bool* supported) noexcept override {
    *supported = version > 5;
    return S_OK;
  }
  HRESULT ConvertForVersion(int32_t version, IUnknown** substitute) noexcept override {
    // Only version 5 has a substitute. For others the result is null, which is then saved as a
    // null object.
    return (version == 5 ? CreateMemoryStream("old") : nullptr).CopyTo(substitute);
  }
  HRESULT GetMinimumNamespace(String*) noexcept override { return E_NOTIMPL; }
};

TEST(Persist, AnOlderDocumentGetsTheSubstitute) {
  const auto object = Make<Newcomer>();
  // With the version left at its default no substitute is used, and Newcomer implements no
  // interface through which it could save itself.
  EXPECT_EQ(SaveObject(object, CreateMemoryStream(), false), E_NOINTERFACE);
  // Version 5 must give the same bytes as saving the blob directly, and version 4 those of a null
  // object.
  for (const auto& [version, expected] : {std::pair{5, Saved(CreateMemoryStream("old"))}, {4, Saved(nullptr)}}) {
    const auto stream = CreateMemoryStream();
    test::Must(stream->PutDocumentVersion(version));
    EXPECT_EQ(SaveObject(object, stream, false), S_OK);
    EXPECT_EQ(stream->Bytes(), expected);
  }
  constexpr int16_t kVersions[] = {-1, 1, 2};
  EXPECT_EQ(SaveVersion(0, kVersions), -1);
  EXPECT_EQ(SaveVersion(370, kVersions), 2);
}

}  // namespace
}  // namespace kelvo
