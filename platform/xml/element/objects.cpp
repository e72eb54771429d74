/*
 * Turns objects into XML data and back. WriteObject lets an object that answers IXMLSerialize
 * write itself and otherwise takes the first row of kBaseTypes whose interface the object answers.
 * ReadObject goes by type name, first through the same table and then through the class table.
 * Each row leads to one Write and one Read overload, which must agree on element names and on what
 * may be absent.
 */
#include "xml/element/objects.h"

#include "base/collections.h"
#include "base/property_set.h"
#include "base/text.h"
#include "base/time.h"
#include "com/class_table.h"
#include "com/error_info.h"

namespace kelvo {

namespace {

HRESULT RefuseMember(std::string_view name) {
  return Refuse(E_INVALIDARG, Format("The element '%s' is missing or not valid.", name));
}

// GetXMLMember reports an absent member as S_FALSE, which RETURN_IF_FAILED would let pass. Here it
// becomes a failure, so a caller gets a text that was really in the document.
HRESULT GetRequired(IXMLSerializeData* data, std::string_view name, String* text) {
  const HRESULT result = GetXMLMember(data, name, text);
  return result == S_FALSE ? RefuseMember(name) : result;
}

// The type of the list's items selects the overload of Add, so one body serves integers and texts.
template <class List>
HRESULT WriteItems(List* list, std::string_view name, IXMLSerializeData* data) {
  for (const auto& item : list->Items()) RETURN_IF_FAILED(data->Add(name, item));
  return S_OK;
}

HRESULT Write(ILongArray* list, IXMLSerializeData* data) { return WriteItems(list, "Int", data); }

HRESULT Write(ILongLongArray* list, IXMLSerializeData* data) { return WriteItems(list, "Long", data); }

HRESULT Write(IStringArray* list, IXMLSerializeData* data) { return WriteItems(list, "String", data); }

// T comes from the list's IList base and selects the overload of Get. Children are taken by
// position, whatever their names.
template <class T>
HRESULT Read(IXMLSerializeData* data, IList<T>* list) {
  for (int32_t i = 0; i < data->Count(); ++i) {
    T item{};
    const HRESULT result = data->Get(i, &item);
    RETURN_IF_FAILED(result);
    // S_FALSE is a success without a value, and such a child is skipped. Three children with the
    // middle one skipped give a list of two, so positions can shift.
    if (result == S_OK) RETURN_IF_FAILED(list->Add(item));
  }
  return S_OK;
}

// As variants, so that a null element keeps its place.
HRESULT Write(IObjectArray* list, IXMLSerializeData* data) {
  for (const ComPtr<IUnknown>& item : list->Items()) {
    RETURN_IF_FAILED(item ? data->Add("Object", item) : data->Add("Object", Variant::Null()));
  }
  return S_OK;
}

// This overload is needed beside the template because objects are read through GetObject. Unlike
// there, a success that yields no object still adds a null item, which keeps the later items at
// their positions.
HRESULT Read(IXMLSerializeData* data, IObjectArray* list) {
  for (int32_t i = 0; i < data->Count(); ++i) {
    ComPtr<IUnknown> item;
    // With both names empty, the caller supplies no default type for the item.
    RETURN_IF_FAILED(data->GetObject(i, {}, {}, item.Out()));
    RETURN_IF_FAILED(list->Add(item));
  }
  return S_OK;
}

// Each property becomes an element of its own with a Key and a Value, so a property name never has
// to be a valid XML name.
HRESULT Write(IPropertySet* properties, IXMLSerializeData* data) {
  for (const NamedValue& property : properties->Items()) {
    ComPtr<IXMLSerializeData> element;
    RETURN_IF_FAILED(data->AddElement("Property", element.Out()));
    RETURN_IF_FAILED(element->Add("Key", property.name));
    RETURN_IF_FAILED(element->Add("Value", property.value));
  }
  return S_OK;
}

HRESULT Read(IXMLSerializeData* data, IPropertySet* properties) {
  for (int32_t i = 0; i < data->Count(); ++i) {
    ComPtr<IXMLSerializeData> element;
    // Declared inside the loop, so a property without a Value cannot inherit that of the property
    // before it.
    NamedValue property;
    RETURN_IF_FAILED(data->GetElement(i, element.Out()));
    RETURN_IF_FAILED(GetRequired(element, "Key", &property.name));
    // Value is optional, unlike Key: when it is absent, the property is still set, with the
    // variant as it was constructed.
    RETURN_IF_FAILED(GetXMLMember(element, "Value", &property.value));
    RETURN_IF_FAILED(properties->SetProperty(property.name, property.value));
  }
  return S_OK;
}

// Pairs an element name with the getter and setter of one flag, so that writing and reading run
// over the same rows and cannot disagree on a name.
struct ZoneFlag {
  const char* name;
  HRESULT (ITimeReference::*get)(bool*) noexcept;
  HRESULT (ITimeReference::*put)(bool) noexcept;
};

constexpr ZoneFlag kZoneFlags[] = {
    {"RespectsDaylightSavingTime", &ITimeReference::GetRespectsDaylightSavingTime,
     &ITimeReference::PutRespectsDaylightSavingTime},
    {"RespectsDynamicAdjustmentRules", &ITimeReference::GetRespectsDynamicAdjustmentRules,
     &ITimeReference::PutRespectsDynamicAdjustmentRules},
};

HRESULT Write(ITimeReference* reference, IXMLSerializeData* data) {
  String zoneName, ianaName;
  RETURN_IF_FAILED(reference->GetZoneName(&zoneName));
  RETURN_IF_FAILED(reference->GetIanaName(&ianaName));
  RETURN_IF_FAILED(data->Add("ZoneName", zoneName));
  RETURN_IF_FAILED(data->Add("IanaName", ianaName));
  for (const ZoneFlag& flag : kZoneFlags) {
    bool isSet = false;
    RETURN_IF_FAILED((reference->*flag.get)(&isSet));
    RETURN_IF_FAILED(data->Add(flag.name, isSet));
  }
  return S_OK;
}

// Many IANA zones share one Windows name, so the IANA name counts.
HRESULT Read(IXMLSerializeData* data, ITimeReference* reference) {
  String zone;
  RETURN_IF_FAILED(GetXMLMember(data, "IanaName", &zone));
  // An absent and an empty IanaName both end up here. Only then is ZoneName required, and when
  // both are present ZoneName is not even read.
  if (zone.empty()) RETURN_IF_FAILED(GetRequired(data, "ZoneName", &zone));
  RETURN_IF_FAILED(reference->PutZone(zone));
  for (const ZoneFlag& flag : kZoneFlags) {
    bool isSet = false;
    // The current flag is fetched first, so an absent element puts back the value that the
    // reference already had. This runs after PutZone, so the value is the one in force for the new
    // zone.
    RETURN_IF_FAILED((reference->*flag.get)(&isSet));
    RETURN_IF_FAILED(GetXMLMember(data, flag.name, &isSet));
    RETURN_IF_FAILED((reference->*flag.put)(isSet));
  }
  return S_OK;
}

HRESULT Write(ITimeValue* time, IXMLSerializeData* data) {
  Date date = 0;
  // Only S_OK means that there is a date to write. Any other result leaves the element out, and
  // ReadEnd takes an absent element for an open end.
  if (time->GetStart(&date) == S_OK) RETURN_IF_FAILED(data->AddPlain("StartTime", Variant::FromDate(date)));
  if (time->GetEnd(&date) == S_OK) RETURN_IF_FAILED(data->AddPlain("EndTime", Variant::FromDate(date)));
  ComPtr<ITimeReference> reference;
  RETURN_IF_FAILED(time->GetTimeReference(reference.Out()));
  return data->Add("TimeReference", reference);
}

// An absent or blank element succeeds and leaves `end` without a value. Text that is present but
// does not parse is refused, so a damaged date is not mistaken for an open end.
HRESULT ReadEnd(IXMLSerializeData* data, std::string_view name, std::optional<Date>* end) {
  String text;
  RETURN_IF_FAILED(GetXMLMember(data, name, &text));
  if (Trim(text).empty()) return S_OK;
  // emplace makes the optional hold a date before parsing fills it, so after a failure `end` has a
  // value that must not be used.
  return ParseIso(Trim(text), IsoParts::dateTime, &end->emplace()) ? S_OK : RefuseMember(name);
}

// All three elements are read into locals before the first Put, so a malformed one ends the read
// with `time` unchanged. Both ends are handed over in a single call.
HRESULT Read(IXMLSerializeData* data, ITimeValue* time) {
  std::optional<Date> start, end;
  ComPtr<IUnknown> reference;
  RETURN_IF_FAILED(ReadEnd(data, "StartTime", &start));
  RETURN_IF_FAILED(ReadEnd(data, "EndTime", &end));
  RETURN_IF_FAILED(GetXMLObject(data, "TimeReference", "TimeReference", reference.Out()));
  RETURN_IF_FAILED(time->PutEnds(start, end));
  return time->PutTimeReference(query<ITimeReference>(reference));
}

HRESULT Write(ITimestampOffset* timestamp, IXMLSerializeData* data) {
  Date local = 0;
  int16_t offset = 0;
  String text;
  RETURN_IF_FAILED(timestamp->GetDate(&local));
  RETURN_IF_FAILED(timestamp->GetOffset(&offset));
  // The local date and its offset travel in one text. A date that AppendIso cannot express is
  // refused under the element's name.
  return AppendIso(&text, local, IsoParts::withOffset, offset) ? data->Add("Time", text) : RefuseMember("Time");
}

HRESULT Read(IXMLSerializeData* data, ITimestampOffset* timestamp) {
  Date local = 0;
  int16_t offset = 0;
  String text;
  RETURN_IF_FAILED(GetRequired(data, "Time", &text));
  // Date and offset are parsed together before either is put, so a bad text changes nothing in the
  // timestamp.
  if (!ParseIso(Trim(text), IsoParts::withOffset, &local, &offset)) return RefuseMember("Time");
  RETURN_IF_FAILED(timestamp->PutDate(local));
  return timestamp->PutOffset(offset);
}

// The functions take IUnknown, so that rows for different interfaces fit in one table.
struct BaseType {
  std::string_view name;
  Guid classId;
  Guid iid;
  HRESULT (*write)(IUnknown* object, IXMLSerializeData* data);
  HRESULT (*read)(IXMLSerializeData* data, IUnknown* object);
};

// The lambdas capture nothing and so convert to plain function pointers, which a constexpr table
// can hold. Interface selects the overloads of Write and Read, so a new row needs both. The
// pointer that query returns lives until the end of the full expression, which covers the call.
template <class Interface>
constexpr BaseType BaseTypeOf(std::string_view name, const Guid& classId) {
  return {name, classId, IidOf<Interface>(),
          [](IUnknown* object, IXMLSerializeData* data) { return Write(query<Interface>(object).Get(), data); },
          [](IXMLSerializeData* data, IUnknown* object) { return Read(data, query<Interface>(object).Get()); }};
}

constexpr BaseType kBaseTypes[] = {
    BaseTypeOf<IPropertySet>("PropertySet", kPropertySetClass),
    BaseTypeOf<ILongArray>("ArrayOfInt", ILongArray::kClass),
    BaseTypeOf<ILongLongArray>("ArrayOfLong", ILongLongArray::kClass),
    BaseTypeOf<IStringArray>("ArrayOfString", IStringArray::kClass),
    BaseTypeOf<IObjectArray>("ArrayOfObject", IObjectArray::kClass),
    BaseTypeOf<ITimeReference>("TimeReference", kTimeReferenceClass),
    BaseTypeOf<ITimeValue>("TimeExtent", kTimeValueClass),
    BaseTypeOf<ITimestampOffset>("TimestampOffset", kTimestampOffsetClass),
};

}  // namespace

HRESULT WriteObject(IUnknown* object, IXMLSerializeData* data) {
  if (const auto serialize = query<IXMLSerialize>(object)) return serialize->Serialize(data);
  for (const BaseType& type : kBaseTypes) {
    // The first match wins, so the order of the rows counts for an object that answers several of
    // these interfaces.
    if (!query<IUnknown>(object, type.iid)) continue;
    RETURN_IF_FAILED(SetXMLType(data, type.name));
    return type.write(object, data);
  }
  return Refuse(E_NOINTERFACE, "The object has no form in XML.");
}

// The object is handed over only after it was read completely. On a failure `made` releases the
// half-read one and `*object` stays untouched.
HRESULT ReadObject(IXMLSerializeData* data, std::string_view typeName, IUnknown** object) {
  ComPtr<IUnknown> made;
  for (const BaseType& type : kBaseTypes) {
    // The names must match exactly. A row here hides a class registered with the same XML type.
    if (type.name != typeName) continue;
    RETURN_IF_FAILED(CreateObject(type.classId, made.Out()));
    RETURN_IF_FAILED(type.read(data, made));
    return made.CopyTo(object);
  }
  const ClassInfo* info = FindClassByXmlType(typeName);
  // A class that is known but not persistable gets the same answer as an unknown one, before
  // anything is created.
  if (!info || !info->persistable) return Refuse(REGDB_E_CLASSNOTREG, Format("The type '%s' is unknown.", typeName));
  RETURN_IF_FAILED(CreateObject(info->id, made.Out()));
  const auto serialize = query<IXMLSerialize>(made);
  if (!serialize) return Refuse(E_NOINTERFACE, Format("The type '%s' has no form in XML.", typeName));
  RETURN_IF_FAILED(serialize->Deserialize(data));
  return made.CopyTo(object);
}

}  // namespace kelvo
