/*
 * Turns the JSON definition of an editing template from the form that clients send into the form
 * that the table holds, and back. Both ways run through Transcoder, which builds a new object
 * member by member and throws a Refusal at the first member that it does not accept. Towards the
 * table it checks values against the fields, subtypes and domains of the dataset, projects shapes,
 * and then carries over stored attributes that clients do not see. Towards the client it leaves
 * those out and adds relationship ids. ReadReferences stands apart: it collects the GUIDs that a
 * definition names and refuses nothing.
 */
#include <algorithm>
#include <set>

#include "base/hash.h"
#include "base/text.h"
#include "geodatabase/templates.h"
#include "geodatabase/workspace.h"
#include "geometry/encoding.h"
#include "geometry/parameters.h"
#include "geometry/projection.h"
#include "json/vocabulary.h"
#include "sql/conversions.h"

namespace kelvo {
namespace {

constexpr char kAttributes[] = "attributes", kRelationships[] = "relationships", kBasePart[] = "basePart";
constexpr char kParts[] = "parts", kTemplate[] = "template", kDataset[] = "dataset";
constexpr char kRelationshipClass[] = "relationshipClass", kRelationshipId[] = "relationshipId";

using JsonPtr = ComPtr<IJSONObject>;

std::optional<Guid> GuidMember(IJSONObject* object, std::string_view key) {
  return GuidOf(Member<String>(object, key).value_or(""));
}

// An element that is no object comes as null.
std::vector<JsonPtr> ElementsOf(IJSONObject* object, std::string_view key) {
  const auto array = ArrayIn(object, key);
  std::vector<JsonPtr> elements(array ? array->Count() : 0);
  for (int32_t i = 0; i < std::ssize(elements); ++i) array->Get(i, &elements[i]);
  return elements;
}

// The GUID wins where a relationship has both members. Without either, the id is looked up as -1,
// which gives the null GUID.
Guid RelationshipClassOf(const DefinitionContext& context, IJSONObject* relationship) {
  if (const auto named = GuidMember(relationship, kRelationshipClass)) return *named;
  return context.relationshipClassOf(Member<int32_t>(relationship, kRelationshipId).value_or(-1));
}

// The first of each, in their order.
void DropRepeats(std::vector<Guid>* list) {
  std::set<Guid> seen;
  // The predicate keeps its memory in `seen`, captured by reference, since the algorithm may copy
  // the predicate. A, B, A becomes A, B.
  std::erase_if(*list, [&](const Guid& guid) { return !seen.insert(guid).second; });
}

// Writes a definition anew, member by member, for the table or for a client.
class Transcoder {
 public:
  // Table validates and refuses what does not fit the dataset. Client does not look at the
  // dataset, so values that no longer fit its fields still go out.
  enum class Target { Table, Client };

  // Its text is the name of the member that is refused.
  struct Refusal : HResultError {
    using HResultError::HResultError;
  };

  // Keeps a reference to the context, which must outlive this object, but copies what it needs of
  // the template. EncodeDefinition can therefore overwrite `of` later. Without a type the template
  // is treated as a feature template.
  Transcoder(const DefinitionContext& context, const SharedTemplate& of, Target target)
      : m_context(context),
        m_dataset(of.dataset.value_or(kNullGuid)),
        m_type(of.type),
        m_subtype(of.subtype),
        m_target(target) {}

  JsonPtr Definition(IJSONObject* given) const {
    if (m_type.value_or(TemplateType::Feature) == TemplateType::Feature) {
      return Members(given, {kAttributes, kRelationships}, m_dataset);
    }
    return Members(given, {kBasePart, kParts}, m_dataset);
  }

  // A client that sends back what it was shown does not mean to delete the rest.
  void KeepHiddenAttributes(IJSONObject* stored, IJSONObject* written) const {
    // Parts have no id, so a stored part and a written one are the same when template and dataset
    // agree. The dataset is compared as resolved by DatasetOf: a part that leaves it out still
    // matches one that names the dataset of its template.
    if (m_type.value_or(TemplateType::Feature) == TemplateType::Feature) return KeepHidden(stored, written, m_dataset);
    std::vector<JsonPtr> parts = ElementsOf(written, kParts);
    for (const JsonPtr& old : ElementsOf(stored, kParts)) {
      const auto same = std::ranges::find_if(parts, [&](const JsonPtr& part) {
        return GuidMember(part, kTemplate) == GuidMember(old, kTemplate) && DatasetOf(part) == DatasetOf(old);
      });
      if (same == parts.end()) continue;
      KeepHidden(old, *same, DatasetOf(old));
      // A written part takes the hidden attributes of one stored part at most. Of two equal stored
      // parts the first goes to the first written one and the second to the next, if there is one.
      // The list holds pointers, so the written definition itself loses nothing here.
      parts.erase(same);
    }
  }

 private:
  void KeepHidden(IJSONObject* stored, IJSONObject* written, const Guid& dataset) const {
    const JsonPtr old = Member<JsonPtr>(stored, kAttributes).value_or(nullptr);
    JsonPtr attributes = Member<JsonPtr>(written, kAttributes).value_or(nullptr);
    if (!old) return;
    // Attributes refuses unpublished fields on the way in, so these names cannot overwrite
    // anything that the client has sent. The stored values are taken over without being checked
    // again.
    for (auto& [field, node] : old->Members()) {
      if (m_context.isPublished(dataset, field)) continue;
      // The client may have sent no attributes at all, perhaps because all of them were hidden
      // from it. The object is made only when there is something to keep.
      if (!attributes) attributes = written->AddObject(kAttributes);
      attributes->Put(field, node.Value());
    }
  }

  [[noreturn]] static void Reject(std::string_view member, HRESULT code = E_INVALIDARG) {
    throw Refusal(code, String(member));
  }

  // `dataset` is the one whose fields the attributes name.
  JsonPtr Members(IJSONObject* given, std::initializer_list<std::string_view> known, const Guid& dataset) const {
    const JsonPtr written = MakeJSONObject();
    for (auto& [key, node] : given->Members()) {
      // An unknown key is refused in both directions. A stored definition with a key outside
      // `known` thus makes DecodeDefinition fail.
      if (std::ranges::find(known, key) == known.end()) Reject(key);
      // A null member counts as absent and is not written. The relationship id is skipped because
      // Relationship derives it from the class, and only for clients; the table keeps the GUID.
      if (node.Kind() != JSONKind::null && key != kRelationshipId) written->Put(key, Value(given, key, dataset));
    }
    return written;
  }

  Variant Value(IJSONObject* given, std::string_view key, const Guid& dataset) const {
    if (key == kParts || key == kRelationships) return List(given, key);
    if (key == kAttributes || key == c_geometry) {
      const JsonPtr object = Member<JsonPtr>(given, key).value_or(nullptr);
      if (!object) Reject(key);
      // `given` goes along as the owner of the attributes: SubtypeOf needs it to find the template
      // that a part uses.
      return key == c_geometry ? Geometry(object) : Attributes(object, dataset, given);
    }
    const std::optional<Guid> guid = GuidMember(given, key);
    // What remains are the GUID members. A dataset must exist when it is stored, but on the way
    // out it may be gone, or one deleted dataset would make the definition unreadable for clients.
    if (!guid || (key == kDataset && m_target == Target::Table && !TableOf(*guid))) Reject(key);
    // Written anew from the parsed GUID, so that the stored text has one form whatever form the
    // client used.
    return GuidText(*guid);
  }

  ComPtr<IJSONArray> List(IJSONObject* given, std::string_view key) const {
    if (given->Kind(key) != JSONKind::array) Reject(key);
    const auto written = MakeJSONArray();
    for (const JsonPtr& element : ElementsOf(given, key)) {
      if (!element) Reject(key);
      // The attributes of a part are judged by the part's own dataset, which may differ from that
      // of the template around it.
      written->Put(key == kParts ? Members(element, {kTemplate, kDataset, c_geometry, kAttributes}, DatasetOf(element))
                                 : Relationship(element));
    }
    return written;
  }

  JsonPtr Relationship(IJSONObject* given) const {
    const JsonPtr written = Members(given, {kRelationshipClass, kRelationshipId, kTemplate}, m_dataset);
    // Members accepts a relationship without a template, since it checks just the members that are
    // there. The required one is asked for here.
    if (!GuidMember(given, kTemplate)) Reject(kTemplate);
    const Guid relationshipClass = RelationshipClassOf(m_context, given);
    written->Put(kRelationshipClass, GuidText(relationshipClass));
    if (m_target == Target::Client) written->Put(kRelationshipId, m_context.relationshipIdOf(relationshipClass));
    return written;
  }

  // Nothing but an empty one where the part names none.
  SharedTemplate UsedTemplate(IJSONObject* part) const {
    const auto used = GuidMember(part, kTemplate);
    if (!used) return {};
    // Each call opens the tables and runs a search, so a part that names no dataset costs at least
    // one query. The definition is read too, because SubtypeOf looks into its attributes.
    TemplateStore store;
    store.Open(m_context.workspace);
    std::vector<SharedTemplate> found = store.Find({&*used, 1}, TemplateStore::Definitions::Read);
    return found.empty() ? SharedTemplate() : std::move(found.front());
  }

  // A part is of the dataset that it names, else of its template's, else of this template's.
  Guid DatasetOf(IJSONObject* part) const {
    if (const auto named = GuidMember(part, kDataset)) return *named;
    return UsedTemplate(part).dataset.value_or(m_dataset);
  }

  ComPtr<ITable> TableOf(const Guid& dataset) const { return query<ITable>(m_context.workspace->FindDataset(dataset)); }

  // Needs a table with a subtype field, which SubtypeOf has checked. A value that is no integer is
  // passed over as if it were not there.
  static std::optional<int32_t> SubtypeIn(IJSONObject* attributes, const TableInfo& info) {
    for (auto& [field, node] : attributes->Members()) {
      if (!EqualNoCase(field, info.fields[info.subtypeField].name)) continue;
      if (const auto code = node.Value().AsInteger()) return static_cast<int32_t>(*code);
    }
    return std::nullopt;
  }

  // Of the row that `owner`, a definition or a part of one, makes with these attributes: a part begins with the values
  // of the template that it uses.
  int32_t SubtypeOf(IJSONObject* owner, IJSONObject* attributes, const TableInfo& info) const {
    if (info.subtypeField < 0) return info.defaultSubtype;
    // The nearest source wins. If a part has no subtype among its attributes and uses a template
    // with subtype 3 whose own attributes say 5, the result is 5; without those attributes it is
    // 3, and without either the default of the table.
    if (const auto named = SubtypeIn(attributes, info)) return *named;
    if (m_type.value_or(TemplateType::Feature) == TemplateType::Feature) return m_subtype.value_or(info.defaultSubtype);
    const SharedTemplate used = UsedTemplate(owner);
    const JsonPtr definition = used.definition ? TryParseJSON(*used.definition) : nullptr;
    const JsonPtr values = definition ? Member<JsonPtr>(definition, kAttributes).value_or(nullptr) : nullptr;
    const std::optional<int32_t> inherited = values ? SubtypeIn(values, info) : std::nullopt;
    return inherited.value_or(used.subtype.value_or(info.defaultSubtype));
  }

  // Whoever uses the template would be refused for the value.
  static bool Fits(const Variant& value, const TableInfo& info, int position, int32_t subtype) {
    const Field& field = info.fields[position];
    if (value.IsNothing()) return true;
    const std::optional<Variant> fitted = FitValue(value, field.type);
    if (!fitted) return false;
    // The length is compared in characters, not in bytes, and a length of 0 sets no limit.
    if (field.type == FieldType::String && field.length > 0 &&
        std::cmp_greater(CountChars(fitted->Text()), field.length))
      return false;
    if (position == info.subtypeField && !info.subtypes.empty() && !info.FindSubtype(subtype)) return false;
    const DomainPtr domain = info.DomainOf(position, subtype);
    return !domain || Allows(*domain, *fitted);
  }

  JsonPtr Attributes(IJSONObject* given, const Guid& dataset, IJSONObject* owner) const {
    const ComPtr<ITable> table = m_target == Target::Table ? TableOf(dataset) : nullptr;
    const TableInfoPtr info = table ? table->Info() : nullptr;
    const int32_t subtype = info ? SubtypeOf(owner, given, *info) : 0;
    const JsonPtr written = MakeJSONObject();
    for (auto& [name, node] : given->Members()) {
      const String& field = name;
      const Variant value = node.Value();
      // The whole name, since Find would also take any text before a dot.
      const auto isNamed = [&](const Field& known) { return EqualNoCase(known.name, field); };
      const bool isPublished = m_context.isPublished(dataset, field);
      // The order of these tests matters: without a table `info` is null, and Fits needs the
      // position of a field that is known to exist. An empty set of attributes passes even where
      // the dataset has no table.
      if (m_target == Target::Table &&
          (!table || !isPublished || value.Object() || std::ranges::none_of(info->fields, isNamed) ||
           !Fits(value, *info, info->fields.Find(field), subtype))) {
        Reject(field);
      }
      if (!isPublished) continue;
      String text(value.Text());
      // Numbers and other values that are no text do not go through the screen. It gets a copy, so
      // what it changes ends up in the new definition and the given one stays as it was.
      if (!value.IsText() || m_context.screen(dataset, field, &text)) {
        written->Put(field, value.IsText() ? Variant(text) : value);
      } else if (m_target == Target::Table) {
        Reject(field, E_FIELD_VALUE);
      }
    }
    return written;
  }

  // A shape names its reference. A template of a plain table has no other, and one that a client has read in another
  // reference may come back as it is.
  JsonPtr Geometry(IJSONObject* given) const {
    Shape shape;
    // An exception from the reader is turned into a code here. Otherwise it would reach
    // EncodeDefinition as a failure that names no member.
    if (Failed(GuardedOut(&shape, [&] { return ReadShape(given, GeometryType::Any); }))) Reject(c_geometry);
    shape.reference = IsUsable(shape.reference) ? WithTransformationsOf(m_context.reference, shape.reference)
                                                : ComPtr<ISpatialReference>(m_context.reference);
    ComPtr<ISpatialReference> to = m_context.reference;
    if (const ComPtr<ITable> table = m_target == Target::Table ? TableOf(m_dataset) : nullptr) {
      to = table->GetSpatialReference();
    }
    // One without a place in the client's reference goes out empty, as in a query; it must not fail the whole listing.
    // Nor may it come back so.
    const HRESULT projected = Guarded([&] { return !to || Project(&shape, to) ? S_OK : S_FALSE; });
    const bool isLost = projected != S_OK || shape.IsEmpty();
    if (m_target == Target::Table ? isLost : Failed(projected)) Reject(c_geometry);
    // The shape passes through text because AppendShape writes text, while the caller puts an
    // object into the definition.
    String text;
    AppendShape(shape, true, &text);
    return ParseJSON(text);
  }

  const DefinitionContext& m_context;
  const Guid m_dataset;
  const std::optional<TemplateType> m_type;
  const std::optional<int32_t> m_subtype;
  const Target m_target;
};

constexpr ParameterName kRelationshipNames[] = {{kRelationshipClass}, {kRelationshipId}, {kTemplate}, {kAnyName}};
constexpr ParameterName kPartNames[] = {{kTemplate}, {kDataset}, {c_geometry, kShapeNames}, {kAttributes}, {kAnyName}};

}  // namespace

// The header declares this array with its length, so another entry needs a change there too.
constinit const ParameterName kTemplateDefinitionNames[] = {
    {kAttributes}, {kRelationships, kRelationshipNames}, {kBasePart}, {kParts, kPartNames}, {kAnyName}};

TemplateReferences ReadReferences(const DefinitionContext& context, TemplateType type, IJSONObject* definition) {
  TemplateReferences named;
  if (type == TemplateType::Feature) {
    for (const JsonPtr& relationship : ElementsOf(definition, kRelationships)) {
      const std::optional<Guid> used = GuidMember(relationship, kTemplate);
      if (!used) continue;
      named.templates.push_back(*used);
      // Repeats stay in `related`, as one template can be related through several classes, while
      // `templates` names it once.
      named.related.push_back({RelationshipClassOf(context, relationship), *used});
    }
  } else {
    named.basePart = GuidMember(definition, kBasePart);
    if (named.basePart) named.templates.push_back(*named.basePart);
    for (const JsonPtr& part : ElementsOf(definition, kParts)) {
      if (const auto used = GuidMember(part, kTemplate)) named.templates.push_back(*used);
      if (const auto dataset = GuidMember(part, kDataset)) named.datasets.push_back(*dataset);
    }
  }
  DropRepeats(&named.templates);
  DropRepeats(&named.datasets);
  return named;
}

HRESULT EncodeDefinition(const DefinitionContext& context, IJSONObject* definition, SharedTemplate* of,
                         String* refused) {
  // Refusal must be caught before HResultError, its base, or the name of the member would be lost.
  // The template gets its new definition only after every step has succeeded; after a failure it
  // is unchanged.
  try {
    const Transcoder transcoder(context, *of, Transcoder::Target::Table);
    const JsonPtr written = transcoder.Definition(definition);
    // A stored text that cannot be read is replaced.
    if (const JsonPtr stored = of->definition ? TryParseJSON(*of->definition) : nullptr)
      transcoder.KeepHiddenAttributes(stored, written);
    of->definition = written->ToText();
  } catch (const Transcoder::Refusal& refusal) {
    *refused = refusal.text;
    return refusal.code;
  } catch (const HResultError&) {
    // A failure of the store names no member.
    return ResultOfException();
  }
  // Taken after the hidden attributes have been merged, so the hash covers the text exactly as it
  // is stored.
  of->hash = Sha256Hex(*of->definition);
  return S_OK;
}

String DecodeDefinition(const DefinitionContext& context, const SharedTemplate& of) {
  // Outside the try block, so a stored text that is no JSON fails with its own error and not as a
  // member that cannot be written.
  const JsonPtr stored = ParseJSON(of.definition.value_or(""));
  try {
    return Transcoder(context, of, Transcoder::Target::Client).Definition(stored)->ToText();
  } catch (const HResultError& error) {
    Fail(E_FAIL, Format("The member '%s' of template %d cannot be written.", error.text, of.id));
  }
}

}  // namespace kelvo
