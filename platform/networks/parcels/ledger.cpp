/*
 * Gives parcel operations one view of the classes of a fabric and of the features in them. The
 * constructor opens and checks the classes; lookups by role, name or table then return pointers or
 * references into the ledger, and features carry such pointers, so the ledger must outlive them.
 * The finders end in Search, which reads rows into features. Draft makes a new feature from a
 * source without storing it, Override puts the caller's values on top, and Retire ends a feature's
 * life by a mark or by deletion.
 */
#include "networks/parcels/ledger.h"

#include <algorithm>
#include <cmath>
#include <set>

#include "base/property_set.h"
#include "geodatabase/row_mapper.h"
#include "geometry/measure.h"
#include "networks/parcels/definition.h"

namespace kelvo::parcels {
namespace {

// Lines end within the tolerance of a boundary, and points lie within the tolerance of those ends.
constexpr double kTolerancesAround = 3;

// These tell of one feature's own records, seed state and measures, so a feature made from it must
// not take them over.
constexpr std::string_view kNotInherited[] = {kCreatedByRecord, kRetiredByRecord, kIsSeed,        kStatedArea,
                                              kStatedAreaUnit,  kCalculatedArea,  kMiscloseRatio, kMiscloseDistance};

// A result of -1 tells Draft to set no subtype. A subtype that is asked for goes before that of
// the source, and a negative one is a request for none: -1 wins even where the source has 3.
int32_t ChooseSubtype(const TableInfo& info, const Heritage& heritage) {
  // There 0 stands for none.
  if (info.subtypes.empty() && heritage.subtype.value_or(0) <= 0) return -1;
  if (heritage.subtype) {
    if (*heritage.subtype < 0 || info.FindSubtype(*heritage.subtype)) return *heritage.subtype;
    FailRequest(E_INVALIDARG, "'%s' has no subtype %d.", info.name, *heritage.subtype);
  }
  // Only a table with subtypes gets here, since without them the tests above have returned or
  // failed.
  const String& column = info.fields[info.subtypeField].name;
  if (!heritage.source || heritage.source->row->GetFields().Find(column) < 0) return -1;
  const Variant code = (*heritage.source)[column];
  return code.IsInteger() && info.FindSubtype(static_cast<int32_t>(code.Integer()))
             ? static_cast<int32_t>(code.Integer())
             : -1;
}

// Columns are matched by name, not by position, so the source may belong to another class.
void Inherit(const Feature& source, const TableInfo& info, IRow* row) {
  for (int field = 0; field < info.fields.Count(); ++field) {
    const String& name = info.fields[field].name;
    const auto isThis = [&](std::string_view column) { return EqualNoCase(column, name); };
    const bool isOwn =
        field == info.objectId || field == info.globalId || field == info.shape || field == info.subtypeField;
    // The subtype is left out because Draft has already settled it through ChooseSubtype.
    if (isOwn || std::ranges::any_of(kNotInherited, isThis) || source.row->GetFields().Find(name) < 0) continue;
    // What only the store fills, it fills anew.
    if (!info.fields[field].editable) continue;
    const Variant value = source[name];
    // A null is passed on only where the column takes one; otherwise the new row keeps what it
    // has.
    if (!value.IsNothing() || info.fields[field].nullable) row->PutValue(field, value);
  }
}

// In a table of its own. Elsewhere a column of the destination tells them.
bool HasPairs(const RelationshipInfo& kind) { return !kind.destinationForeignKey.empty(); }

}  // namespace

std::optional<double> Feature::Number(std::string_view column) const {
  const Variant value = (*this)[column];
  return value.IsNothing() ? std::nullopt : std::optional(value.Number());
}

// Text that is no valid id reads as the null id, so callers need only one test.
Guid Feature::GuidIn(std::string_view column) const { return GuidOf((*this)[column].Text()).value_or(kNullGuid); }

Guid Feature::GlobalId() const {
  const Fields& fields = row->GetFields();
  return GuidIn(fields[fields.FindType(FieldType::GlobalID)].name);
}

String Feature::Name() const { return Format("%s of '%s'", GlobalId(), of->table->Name()); }

// The null id is written as a null, not as its text, because IsCurrent takes any text in the
// retiring column for a retirement.
void Feature::PutGuid(std::string_view column, const Guid& id) const {
  Put(column, id == kNullGuid ? Variant::Null() : Variant(GuidText(id)));
}

// Changes the row and the copy beside it together, so that later geometry work sees what the row
// holds. Nothing is stored yet.
void Feature::Reshape(Shape changed) {
  row->PutShape(changed);
  shape = std::move(changed);
}

bool IsAny(const Feature&) { return true; }
bool IsCurrent(const Feature& feature) { return feature[kRetiredByRecord].Text().empty(); }
bool IsRetired(const Feature& feature) { return !IsCurrent(feature); }
// Reads the seed column, so it is meant for polygons; lines and points are tested with IsCurrent.
bool IsParcel(const Feature& polygon) { return IsCurrent(polygon) && !polygon.IsSet(kIsSeed); }
int64_t FloorOf(const Feature& feature) { return feature[kFloorOrder].Integer(); }

Boxes BoxesOf(const Features& features) {
  Boxes boxes;
  for (const Feature& feature : features) boxes.push_back(feature.shape.Bounds());
  return boxes;
}

// The boxes have no extent; Around widens them before it searches.
Boxes BoxesOf(std::span<const Vertex> places) {
  Boxes boxes;
  for (const Vertex& place : places) boxes.push_back({place.x, place.y, place.x, place.y});
  return boxes;
}

// The pointers lead into the given features and hold only while that list is neither changed nor
// destroyed.
std::vector<const Shape*> ShapesOf(const Features& features) {
  std::vector<const Shape*> shapes;
  for (const Feature& feature : features) shapes.push_back(&feature.shape);
  return shapes;
}

std::map<const FabricClass*, Features> ByClass(const Features& features) {
  std::map<const FabricClass*, Features> groups;
  for (const Feature& feature : features) groups[feature.of].push_back(feature);
  return groups;
}

void Append(Features more, Features* features) { std::ranges::move(more, std::back_inserter(*features)); }

// Heights that the shape already has are kept. A vertex without one takes the height of the model
// at the place along it that Locate finds.
Shape WithHeights(Shape shape, const Shape& model) {
  if (!model.hasZ) return shape;
  shape.SetDimensions(true, shape.hasM, kNoOrdinate);
  for (size_t i = 0; i < shape.VertexCount(); ++i) {
    Vertex vertex = shape.VertexAt(i);
    if (!std::isnan(vertex.z)) continue;
    vertex.z = PointAlong(model, Locate(model, vertex).along, false).z;
    shape.PutVertex(i, vertex);
  }
  return shape;
}

Ledger::Ledger(IParcelFabric* fabric) : m_fabric(fabric) {
  m_workspace = fabric->GetWorkspace();
  const std::vector<ControllerClass> members = fabric->GetClasses();
  for (const ControllerClass& member : members) {
    FabricClass& of = m_classes.emplace_back(FabricClass{.role = member.role, .parcelType = member.parcelType});
    of.table = m_workspace->OpenTable(member.classId);
    CheckClass(*of.table->Info(), of.role);
  }
  // Records and points are required here; parcel types may be absent, and callers must allow for
  // that.
  if (Classes({ClassRole::Records}).empty() || Classes({ClassRole::ParcelPoints}).empty())
    Fail(E_FAIL, Format("The fabric '%s' lacks its records or its points.", fabric->Name()));
  m_reference = Class(ClassRole::ParcelPoints).table->GetSpatialReference();
  if (!m_reference) m_reference = UnknownReference();
}

std::vector<const FabricClass*> Ledger::Classes(std::initializer_list<ClassRole> roles) const {
  std::vector<const FabricClass*> found;
  for (const ClassRole role : roles) {
    for (const FabricClass& member : m_classes) {
      if (member.role == role) found.push_back(&member);
    }
  }
  return found;
}

// Returns the first class of the role. Where several may share it, as parcel polygons do, Classes
// gives them all.
const FabricClass& Ledger::Class(ClassRole role) const {
  const auto found = std::ranges::find(m_classes, role, &FabricClass::role);
  if (found == m_classes.end())
    FailRequest(E_FAIL, "The fabric '%s' lacks a class of the role %d.", m_fabric->Name(), role);
  return *found;
}

const FabricClass& Ledger::Named(std::string_view name) const {
  const ComPtr<ITable> table = query<ITable>(m_workspace->FindDataset(name));
  const FabricClass* found = table ? ClassOf(table) : nullptr;
  if (found) return *found;
  FailRequest(E_NOT_FOUND, "The fabric '%s' has no class '%s'.", m_fabric->Name(), name);
}

// Compares with IsSame, as the same table may be reached through another object.
const FabricClass* Ledger::ClassOf(ITable* table) const {
  const auto found = std::ranges::find_if(m_classes, [&](const FabricClass& of) { return of.table->IsSame(table); });
  return found == m_classes.end() ? nullptr : &*found;
}

const FabricClass& Ledger::ParcelsNamed(std::string_view name) const {
  const FabricClass& named = Named(name);
  const FabricClass* polygons = named.role == ClassRole::ParcelPolygons ? &named : Partner(named);
  if (!polygons) FailRequest(E_INVALIDARG, "'%s' is no parcel type.", name);
  return *polygons;
}

// The polygons and lines of a parcel type share its number. Classes with the number 0 belong to no
// type and have no partner.
const FabricClass* Ledger::Partner(const FabricClass& one) const {
  for (const FabricClass& member : m_classes) {
    if (one.parcelType > 0 && member.parcelType == one.parcelType && member.role != one.role) return &member;
  }
  return nullptr;
}

// The null id passes where no record is needed; any other id must exist even then.
void Ledger::CheckRecord(const Guid& record, bool isNeeded) const {
  if (!isNeeded && record == kNullGuid) return;
  if (record == kNullGuid) Fail(E_INVALIDARG, "A record is needed.");
  if (FindPresent(Class(ClassRole::Records), {&record, 1}).empty())
    Fail(E_NOT_FOUND, Format("There is no record %s.", record));
}

// Ids without a row are left out in silence. Find is the one that insists on each.
Features Ledger::FindPresent(const FabricClass& in, std::span<const Guid> ids) const {
  const TableInfoPtr info = in.table->Info();
  QueryFilter filter{.keyField = info->fields[info->globalId].name};
  for (const Guid& id : ids) filter.keys.push_back(GuidText(id));
  return Search(in, std::move(filter));
}

// Returns the features in the order of the ids, each once: A, B, A gives A, B. An unknown or null
// id fails the whole request.
Features Ledger::Find(const FabricClass& in, std::span<const Guid> ids) const {
  const String name(in.table->Name());
  if (std::ranges::count(ids, kNullGuid) > 0)
    FailRequest(E_INVALIDARG, "A feature of '%s' is named without a valid id.", name);
  std::map<Guid, Feature> present;
  for (Feature& feature : FindPresent(in, ids)) present[feature.GlobalId()] = feature;
  Features found;
  for (std::set<Guid> seen; const Guid& id : ids) {
    if (!present.contains(id)) FailRequest(E_NOT_FOUND, "'%s' has no feature %s.", name, id);
    // A repeated id must not be taken twice, since its feature has been moved out by then.
    if (seen.insert(id).second) found.push_back(std::move(present[id]));
  }
  return found;
}

Features Ledger::Find(const Parcels& named, std::initializer_list<ClassRole> roles) const {
  if (named.empty()) FailRequest(E_INVALIDARG, "No feature is named.");
  std::map<const FabricClass*, std::vector<Guid>> ids;
  std::map<std::pair<const FabricClass*, Guid>, size_t> order;
  for (const ParcelReference& one : named) {
    const FabricClass& in = Named(one.layer);
    if (std::ranges::count(roles, in.role) == 0)
      FailRequest(E_INVALIDARG, "The operation takes no features of '%s'.", one.layer);
    ids[&in].push_back(one.id);
    // A repeated reference is not inserted and uses up no number. For P:a, L:b, P:a, P:c the
    // places are 0, 1 and 2, so the result has three features in the order first named, although
    // they are read class by class.
    order.emplace(std::pair(&in, one.id), order.size());
  }
  Features found(order.size());
  for (const auto& [in, own] : ids) {
    for (Feature& feature : Find(*in, own)) found[order.at({in, feature.GlobalId()})] = feature;
  }
  return found;
}

Features Ledger::FindParcels(const Parcels& named) const {
  Features parcels = Find(named, {ClassRole::ParcelPolygons});
  for (const Feature& parcel : parcels) {
    if (!IsParcel(parcel))
      FailRequest(E_INVALIDARG, "%s is %s.", parcel.Name(), IsCurrent(parcel) ? "a seed" : "retired");
    if (parcel.shape.IsEmpty()) FailRequest(E_INVALIDARG, "%s has no shape.", parcel.Name());
  }
  return parcels;
}

// The choice is made before the shape is read, which spares reading the shapes of rejected rows. A
// Choice must therefore look at columns only, as the shape is still unset.
Features Ledger::Search(const FabricClass& in, QueryFilter filter, Choice choice) const {
  Features found;
  ForEachRow(in.table, std::move(filter), [&](IRow* row) {
    if (Feature feature{&in, row}; choice(feature)) {
      feature.shape = ShapeIn(row);
      found.push_back(std::move(feature));
    }
  });
  return found;
}

// A null class gives no features, so the answer of Partner can be passed straight in. The result
// is in the order of object ids.
Features Ledger::Around(const FabricClass* in, const Boxes& boxes, Choice choice) const {
  Features found;
  if (!in) return found;
  for (const Window& window : GroupIntoWindows(boxes)) {
    Append(Search(*in, InBox(window.bounds.Widened(kTolerancesAround * Tolerance())), choice), &found);
  }
  const auto idOf = [](const Feature& feature) { return feature.row->Id(); };
  std::ranges::sort(found, {}, idOf);
  // A feature may meet several windows and would be found once for each. Sorting has put such
  // repeats side by side.
  found.erase(std::ranges::unique(found, {}, idOf).begin(), found.end());
  return found;
}

// The caller has to store the draft. Inherited values come after the subtype and before the new
// shape, record and seed mark, so that the later ones prevail.
Feature Draft(const FabricClass& of, Shape shape, const Guid& record, const Heritage& heritage) {
  const TableInfoPtr info = of.table->Info();
  Feature draft{&of};
  draft.row = of.table->CreateRow();
  if (const int32_t subtype = ChooseSubtype(*info, heritage); subtype >= 0) draft.row->Reset(subtype);
  if (heritage.source) Inherit(*heritage.source, *info, draft.row);
  draft.Reshape(std::move(shape));
  if (record != kNullGuid) draft.PutGuid(kCreatedByRecord, record);
  if (of.role == ClassRole::ParcelPolygons) draft.Put(kIsSeed, 0);
  return draft;
}

void CopyColumns(const Feature& from, const Feature& to, std::span<const std::string_view> columns) {
  for (const std::string_view column : columns) to.Put(column, from[column]);
}

// Refuses shape and global id and has the mapper check the whole set before the first value is
// put, so a bad set leaves the feature as it was.
void Override(const Feature& feature, IPropertySet* overrides) {
  if (!overrides || overrides->Count() == 0) return;
  const TableInfoPtr info = feature.of->table->Info();
  for (const NamedValue& item : overrides->Items()) {
    const int field = info->fields.Find(item.name);
    if (field == info->shape || field == info->globalId)
      FailRequest(E_INVALIDARG, "The field '%s' cannot be set.", item.name);
  }
  RowMapper mapper;
  ThrowIfFailed(mapper.Init(feature.of->table, {}));
  ThrowIfFailed(mapper.Check(overrides, nullptr, feature.row, nullptr));
  for (const NamedValue& item : overrides->Items()) feature.Put(item.name, item.value);
  // Its land would have no parcel any more.
  if (IsRetired(feature)) FailRequest(E_INVALIDARG, "What is made here cannot be retired at once.");
}

// A feature counts as an origin if any row refers to it. As a destination it counts only where the
// pairs have a table of their own; a key in its own column is part of the row.
std::vector<ComPtr<IRelationshipClass>> RelationshipsOf(const Ledger& ledger, const Feature& feature) {
  const TableInfoPtr info = feature.of->table->Info();
  std::vector<ComPtr<IRelationshipClass>> found;
  for (const int32_t id : info->relationships) {
    const auto relationship = OpenById<IRelationshipClass>(ledger.Workspace(), id);
    const RelationshipInfo& kind = relationship->Relationship();
    const auto links = [&](Role role) { return !relationship->Pairs({feature.row->Id()}, role).empty(); };
    if ((kind.origin == info->id && links(Role::Origin)) ||
        (kind.destination == info->id && HasPairs(kind) && links(Role::Destination)))
      found.push_back(relationship);
  }
  return found;
}

void RefuseDependents(const Ledger& ledger, const Feature& feature) {
  for (const ComPtr<IRelationshipClass>& relationship : RelationshipsOf(ledger, feature)) {
    const RelationshipInfo& kind = relationship->Relationship();
    // A simple relationship by a foreign key is let through; composite ones, attachments and pairs
    // in a table of their own are not.
    if (kind.composite || kind.attachment || HasPairs(kind))
      FailRequest(E_FAIL, "%s would lose its rows of '%s'.", feature.Name(), relationship->Name());
  }
}

// Without a record there is nothing to name as the cause, so the row is deleted; with one it
// stays, marked as retired.
void Retire(const Feature& feature, const Guid& record) {
  if (record == kNullGuid) return feature.row->Delete();
  feature.PutGuid(kRetiredByRecord, record);
  feature.Store();
}

}  // namespace kelvo::parcels
