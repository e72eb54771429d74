/*
 * Wraps a domain as a counted object so that it can be saved to and loaded from a stream or an XML
 * parent. The member tables describe its values to the generic value object, and a static
 * registration announces the class. Saving makes a new object from the domain; loading creates an
 * object, asks it for IDomain and takes the value out.
 */
#include "sql/domain_object.h"

#include "com/class_table.h"
#include "xml/members.h"

namespace kelvo {

namespace {

constexpr ValueMember kCodedValueMembers[] = {
    MemberOf<&CodedValue::name>("Name"),
    MemberOf<&CodedValue::code>("Code"),
};

constexpr ValueMember kDomainMembers[] = {
    MemberOf<&Domain::name>("DomainName"),
    MemberOf<&Domain::type>("DomainType"),
    MemberOf<&Domain::fieldType>("FieldType"),
    MemberOf<&Domain::merge>("MergePolicy"),
    MemberOf<&Domain::split>("SplitPolicy"),
    MemberOf<&Domain::description>("Description"),
    MemberOf<&Domain::codes>("CodedValues").Of("CodedValue").UnlessEmpty(),
    MemberOf<&Domain::low>("MinValue"),
    MemberOf<&Domain::high>("MaxValue"),
};

constexpr ClassInfo kClasses[] = {{kDomainClassId, "Domain", nullptr, "Domain", true, CreateValueObject<Domain>}};
const ClassRegistration kRegistration(kClasses);

// No domain gives a null object, which the Save functions pass on; TakeDomain in turn accepts a
// null object as no domain.
ComPtr<IDomain> ObjectOf(const DomainPtr& domain) { return domain ? MakeObject(*domain) : nullptr; }

// A null object is a success that leaves `domain` untouched, so both callers reset it first. The
// value is moved out of the object, which should not be read afterwards.
HRESULT TakeDomain(IUnknown* object, DomainPtr* domain) {
  if (!object) return S_OK;
  const auto holder = query<IDomain>(object);
  if (!holder) return E_NOINTERFACE;
  *domain = std::make_shared<Domain>(std::move(holder->Value()));
  return S_OK;
}

}  // namespace

const ValueType ValueTraits<CodedValue>::kType = {kNullGuid, "CodedValue", kCodedValueMembers};
const ValueType ValueTraits<Domain>::kType = {kDomainClassId, "Domain", kDomainMembers};

HRESULT SaveDomain(IStream* stream, const DomainPtr& domain) { return SaveObject(ObjectOf(domain), stream, false); }

HRESULT LoadDomain(IStream* stream, DomainPtr* domain) {
  if (!domain) return E_POINTER;
  domain->reset();
  ComPtr<IUnknown> object;
  RETURN_IF_FAILED(LoadObject(stream, object.Out()));
  return TakeDomain(object, domain);
}

HRESULT SaveDomain(IXMLSerializeData* parent, std::string_view name, const DomainPtr& domain) {
  return parent ? parent->AddObject(name, ObjectOf(domain)) : E_POINTER;
}

HRESULT LoadDomain(IXMLSerializeData* parent, int32_t index, DomainPtr* domain) {
  if (!parent || !domain) return E_POINTER;
  domain->reset();
  String xmlNamespace;
  ComPtr<IUnknown> object;
  RETURN_IF_FAILED(parent->GetNamespace(&xmlNamespace));
  RETURN_IF_FAILED(parent->GetObject(index, xmlNamespace, "Domain", object.Out()));
  return TakeDomain(object, domain);
}

}  // namespace kelvo
