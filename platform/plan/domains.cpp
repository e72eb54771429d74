/*
 * Reads the plan's domains, merges each with the file's domain of the same name, and hands them to
 * the tables. ReadDomains fills work.domains, which the functions after it only look up, so it has
 * to run before them. A domain that the plan leaves as it is keeps the file's own object and is
 * not noted. Fitted and ReadEnds turn values of the plan into those of a field type.
 */
#include "plan/domains.h"

#include <algorithm>
#include <set>

#include "geodatabase/domains.h"
#include "plan/members.h"
#include "plan/words.h"
#include "sql/conversions.h"

namespace kelvo::plan {
namespace {

constexpr CodeText kSplitPolicies[] = {
    Word(SplitPolicy::DefaultValue, "DefaultValue"),
    Word(SplitPolicy::Duplicate, "Duplicate"),
    Word(SplitPolicy::GeometryRatio, "GeometryRatio"),
};

constexpr CodeText kMergePolicies[] = {
    Word(MergePolicy::DefaultValue, "DefaultValue"),
    Word(MergePolicy::Sum, "Sum"),
    Word(MergePolicy::WeightedMean, "WeightedMean"),
};

// Codes that the file has and the plan does not stay.
void ReadCodes(EntryReader& codes, Domain* domain) {
  // Positions from here on are codes that this plan has added. With codes 1 and 2 in the file,
  // this is 2: the key 1 is found at 0 and only gets its name, while a second key for a new code 3
  // is found at 2 and rejected.
  const auto present = std::ssize(domain->codes);
  for (const String& key : codes.Keys()) {
    const Variant code = Fitted(key, domain->fieldType, codes.PathTo(key));
    auto known = std::ranges::find(domain->codes, code, &CodedValue::code);
    if (known != domain->codes.end() && known - domain->codes.begin() >= present) {
      codes.Reject(key, "is a code that the list has already");
    }
    // Takes the iterator that insert returns, as growing the list can invalidate the old one.
    if (known == domain->codes.end()) known = domain->codes.insert(known, {code, {}});
    known->name = ReadName(codes, key);
  }
}

bool ReadRange(EntryReader& entry, Domain* domain) {
  ComPtr<IJSONArray> ends;
  if (!entry.Read("range", &ends)) return false;
  ReadEnds(ends, entry.PathTo("range"), domain);
  return true;
}

void ReadDomain(EntryReader& entry, const DomainPtr& present, Domain* domain) {
  // The type comes first, since codes and ends are fitted to it. Only a domain of the file can go
  // without, as its copy has one.
  if (!ReadWord(entry, "type", kFieldTypes, &domain->fieldType) && !present) entry.Reject("type", "is needed");
  if (present && domain->fieldType != present->fieldType) entry.Reject("type", "is not that of the file's domain");
  ReadWord(entry, "split", kSplitPolicies, &domain->split);
  ReadWord(entry, "merge", kMergePolicies, &domain->merge);
  const bool hasCodes = entry.ReadObject("codes", [&](EntryReader& codes) { ReadCodes(codes, domain); });
  // Equal means both or neither.
  if (hasCodes == ReadRange(entry, domain)) FailAt(entry.Path(), "A domain has either codes or a range.");
  if (present && hasCodes != (present->type == DomainType::CodedValues)) {
    FailAt(entry.Path(), Format("The file's domain '%s' has %s.", present->name, hasCodes ? "a range" : "codes"));
  }
}

}  // namespace

Variant Fitted(const Variant& value, FieldType type, std::string_view place) {
  if (value.IsNothing()) return {};
  if (std::optional<Variant> fitted = FitValue(value, type)) return *std::move(fitted);
  FailAt(place, Format("'%s' is no value of the type %s.", value.AsText(), WordOf(kFieldTypes, type)));
}

void ReadEnds(IJSONArray* ends, std::string_view place, Domain* range) {
  const auto reject = [&](const char* reason) { Fail(E_INVALIDARG, Format("%s %s.", place, reason)); };
  if (ends->Count() != 2) reject("must be a list of the lowest and the highest value");
  range->low = Fitted(ends->GetVariant(0), range->fieldType, place);
  range->high = Fitted(ends->GetVariant(1), range->fieldType, place);
  range->type = DomainType::Range;
  // A range from 10 to 5 does not allow 10, so ends in the wrong order show here.
  if (!Allows(*range, range->low)) reject("must begin with its lowest value");
}

void ReadDomains(Preparation& work, EntryReader& document) {
  document.ReadEach("domains", [&](EntryReader& entry) {
    const String name = ReadName(entry);
    const DomainPtr present = work.workspace->FindDomain(name);
    // Starts from a copy of the file's domain, so that what the plan leaves out stays.
    Domain domain = present ? *present : Domain{.name = name};
    ReadDomain(entry, present, &domain);
    const bool isKept = present && SameDomain(*present, domain);
    const PlannedDomain planned{isKept ? present : std::make_shared<Domain>(std::move(domain)), entry.Path()};
    if (!work.domains.emplace(name, planned).second) entry.Reject("name", "is that of another domain");
    if (!isKept) work.Note(Format("%s: %s domain", name, present ? "changed" : "new"));
  });
}

DomainPtr DomainNamed(const Preparation& work, std::string_view name, std::string_view place) {
  if (const auto planned = work.domains.find(name); planned != work.domains.end()) return planned->second.domain;
  if (DomainPtr domain = work.workspace->FindDomain(name)) return domain;
  FailAt(place, Format("There is no domain '%s'.", name));
}

void TakePlannedDomains(const Preparation& work, TableInfo* table) {
  const auto take = [&](DomainPtr* domain) {
    // A field without a domain, and one whose domain the plan does not name, stay as they are.
    const auto planned = *domain ? work.domains.find((*domain)->name) : work.domains.end();
    if (planned != work.domains.end()) *domain = planned->second.domain;
  };
  for (Field& field : table->fields) take(&field.domain);
  for (Subtype& subtype : table->subtypes) {
    for (auto& [field, domain] : subtype.domains) take(&domain);
  }
}

void CheckDomainsAreUsed(const Preparation& work) {
  // Has to run once the tables are made, or a domain that a new table uses would count as unused.
  std::set<String, NoCaseLess> used;
  for (const ComPtr<ITable>& table : work.Tables()) {
    for (const DomainPtr& domain : DomainsOf(*table->Info())) used.insert(domain->name);
  }
  for (const auto& [name, planned] : work.domains) {
    if (!used.contains(name)) FailAt(planned.place, Format("No field or subtype uses the domain '%s'.", name));
  }
}

}  // namespace kelvo::plan
