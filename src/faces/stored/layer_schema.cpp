// Fields, types and templates in streams and XML.

#include "faces/value_faces.h"
#include "json/vocabulary.h"

namespace orvane {

namespace {

// Domains never change, so copies share them.
class DomainCodec final : public Codec {
 public:
  HRESULT Save(const void* value, IStream* stream, bool) const override { return SaveDomain(stream, DomainAt(value)); }
  HRESULT Load(void* value, IStream* stream) const override {
    return LoadDomain(stream, static_cast<DomainPtr*>(value));
  }
  HRESULT Write(const void* value, const ValueMember& member, IXMLSerializeData* owner) const override {
    return SaveDomain(owner, member.name, DomainAt(value));
  }
  HRESULT Read(void* value, const ValueMember&, IXMLSerializeData* owner, int32_t index) const override {
    return LoadDomain(owner, index, static_cast<DomainPtr*>(value));
  }
  HRESULT Unshare(void*) const override { return S_OK; }
  // The same pointer, or null on both sides, is equal at once. Otherwise both domains are saved to
  // memory and compared byte by byte, so two separately loaded domains with the same contents are
  // equal. If either cannot be saved, they count as different.
  bool Equal(const void* a, const void* b) const override {
    if (DomainAt(a) == DomainAt(b)) return true;
    const ComPtr<IMemoryStream> first = Saved(DomainAt(a)), second = Saved(DomainAt(b));
    return first && second && first->Bytes() == second->Bytes();
  }

 private:
  static const DomainPtr& DomainAt(const void* value) { return *static_cast<const DomainPtr*>(value); }
  // Null stands for a failed save, which keeps Equal from comparing half-written bytes.
  static ComPtr<IMemoryStream> Saved(const DomainPtr& domain) {
    const ComPtr<IMemoryStream> stream = CreateMemoryStream();
    return Succeeded(SaveDomain(stream, domain)) ? stream : nullptr;
  }
};
constexpr DomainCodec kDomainCodec;

// Also of a member that the owner has from its base.
template <class Owner, auto member>
void* AddressOf(void* owner) {
  // The void pointer must first become the Owner it was made from. A pointer to an inherited
  // member names the base as its class, and casting straight to that base would skip the
  // adjustment to where the base lies within the owner.
  return &(static_cast<Owner*>(owner)->*member);
}

template <class Owner>
constexpr ValueMember DomainMember() {
  // One codec fills both places, as it has methods for the stream and for XML.
  return {"Domain", AddressOf<Owner, &Owner::domain>, &kDomainCodec, &kDomainCodec};
}

template <auto member, class XmlForm = AsIs>
constexpr ValueMember FieldMember(const char* xmlName) {
  // From &Field::alias alone MemberOf would take Field as the owner, so the address function is
  // replaced by one that starts from PropertyInfo.
  return MemberOf<member, AsIs, XmlForm>(xmlName).With(&ValueMember::address, &AddressOf<PropertyInfo, member>);
}

// Only writing differs from the base: reading still looks the text up in drawingTools and fails
// with E_FAIL. The template's row uses this form for XML and keeps the tool as it is in the
// stream.
struct AsToolName : AsCodeText<drawingTools, E_FAIL> {
  static HRESULT Pack(DrawingTool tool, String* text) {
    *text = DrawingToolToString(tool);
    return S_OK;
  }
};

// Each field's name with the object round its DomainInfo.
struct AsDomainSet {
  using Stored = ComPtr<IPropertySet>;
  static HRESULT Pack(const std::vector<FieldDomain>& domains, Stored* set) {
    // No domains means no set at all, and Unpack turns a null set back into an empty list.
    if (domains.empty()) return S_OK;
    RETURN_IF_FAILED(CreatePropertySet(set->Out()));
    for (const auto& [field, info] : domains) RETURN_IF_FAILED((*set)->SetProperty(field, ToObject(info)));
    return S_OK;
  }
  static HRESULT Unpack(const Stored& set, std::vector<FieldDomain>* domains) {
    domains->clear();
    if (!set) return S_OK;
    for (const auto& [field, value] : set->Items()) {
      // A property may hold any kind of value, so each must prove to be a DomainInfo. One that is
      // not ends the reading with E_NOINTERFACE, and the domains read before it remain in the
      // list.
      const DomainInfo* info = ValueIn<DomainInfo>(value.Object());
      if (!info) return Refuse(E_NOINTERFACE, Format("The domain of the field '%s' is not valid.", field));
      domains->push_back({field, *info});
    }
    return S_OK;
  }
};

constexpr ValueMember kPropertyInfoMembers[] = {
    FieldMember<&Field::alias>("AliasName"),
    DomainMember<PropertyInfo>(),
    FieldMember<&Field::editable>("Editable"),
    FieldMember<&Field::nullable>("IsNullable"),
    FieldMember<&Field::length>("Length"),
    FieldMember<&Field::name>("Name"),
    FieldMember<&Field::type, AsCodeText<fieldTypes, E_PARAMETER_VALUE>>("Type"),
    FieldMember<&Field::modelName>("ModelName").Since(2, 10),
};
// The index is the document version and the entry the version of the field's format. At index 10
// stands 2, so ModelName, marked Since(2, 10), is included; at index 9 stands 1 and it is left
// out. A further row needs both places changed together.
constexpr int16_t kPropertyInfoVersions[] = {-1, -1, 1, 1, 1, 1, 1, 1, 1, 1, 2};

constexpr ValueMember kTemplateInfoMembers[] = {
    MemberOf<&TemplateInfo::defaultTool, AsIs, AsToolName>("DefaultTool"),
    MemberOf<&TemplateInfo::description>("Description"),
    MemberOf<&TemplateInfo::name>("Name"),
    ObjectMember<&TemplateInfo::prototype>("Prototype").Of("DataObject"),
    UnclonedMember<&TemplateInfo::thumbnail>(),
};

constexpr ValueMember kDomainInfoMembers[] = {
    DomainMember<DomainInfo>(),
    MemberOf<&DomainInfo::inherited>("Inherited"),
};

// Both media use AsDomainSet for PropDomains, so a wrong object in the set makes the whole type
// unreadable in either.
constexpr ValueMember kDataObjectTypeMembers[] = {
    MemberOf<&DataObjectType::name>("Name"),
    MemberOf<&DataObjectType::domains, AsDomainSet>("PropDomains").Of("PropertySet"),
    ObjectMember<&DataObjectType::templates>("Templates"),
    MemberOf<&DataObjectType::typeId>("TypeID"),
};

}  // namespace

}  // namespace orvane

using namespace orvane;

// Of the four types here, only PropertyInfo passes save versions, because only its table has a row
// with Since.
constinit const ValueType ValueTraits<PropertyInfo>::kType =
    ValueTypeOf<PropertyInfo>(kPropertyInfoMembers, kPropertyInfoVersions);
constinit const ValueType ValueTraits<TemplateInfo>::kType = ValueTypeOf<TemplateInfo>(kTemplateInfoMembers);
constinit const ValueType ValueTraits<DomainInfo>::kType = ValueTypeOf<DomainInfo>(kDomainInfoMembers);
constinit const ValueType ValueTraits<DataObjectType>::kType = ValueTypeOf<DataObjectType>(kDataObjectTypeMembers);
