/*
 * Brings a parcel fabric and its classes into the state a FabricDefinition asks for, making what
 * is missing and adding lacking columns to what is there. A table of forms gives each class role
 * its name suffix, shape type and columns. Definer walks it for the classes of the whole fabric
 * first, then for the polygons and lines of each parcel type, and ends with the topology whose
 * rules tie these together. A working copy of the control gathers the results and is stored on the
 * way. CheckClass tests a class against the same table.
 */
#include "networks/parcels/definition.h"

#include <algorithm>

#include "base/text.h"
#include "json/vocabulary.h"
#include "networks/making.h"
#include "networks/parcels.h"
#include "networks/parcels/new_parcels.h"
#include "networks/topology.h"

namespace kelvo::parcels {
namespace {

using namespace parcelColumns;

struct Column {
  std::string_view name;
  FieldType type;
};

constexpr Column kRecordColumns[] = {{kName, FieldType::String}, {kRecordedDate, FieldType::Date}};
constexpr Column kPolygonColumns[] = {
    {kName, FieldType::String},           {kCreatedByRecord, FieldType::GUID}, {kRetiredByRecord, FieldType::GUID},
    {kIsSeed, FieldType::Integer},        {kStatedArea, FieldType::Double},    {kStatedAreaUnit, FieldType::Integer},
    {kCalculatedArea, FieldType::Double}, {kMiscloseRatio, FieldType::Double}, {kMiscloseDistance, FieldType::Double},
    {kFloorOrder, FieldType::Integer}};
constexpr Column kLineColumns[] = {{kCreatedByRecord, FieldType::GUID},   {kRetiredByRecord, FieldType::GUID},
                                   {kDirection, FieldType::Double},       {kDistance, FieldType::Double},
                                   {kRadius, FieldType::Double},          {kFloorOrder, FieldType::Integer},
                                   {kLabelPosition, FieldType::Integer},  {kDirectionAccuracy, FieldType::Double},
                                   {kDistanceAccuracy, FieldType::Double}};
constexpr Column kPointColumns[] = {{kName, FieldType::String},
                                    {kCreatedByRecord, FieldType::GUID},
                                    {kRetiredByRecord, FieldType::GUID},
                                    {kIsFixed, FieldType::Integer},
                                    {kXYAccuracy, FieldType::Double}};
constexpr Column kAdjustedPointColumns[] = {{kPointId, FieldType::GUID}};
constexpr Column kAdjustedLineColumns[] = {{kLineId, FieldType::GUID},
                                           {kDirectionResidual, FieldType::Double},
                                           {kDistanceResidual, FieldType::Double},
                                           {kIsOutlier, FieldType::Integer}};

// The name of a class is that of its parcel type, else of the fabric, with the suffix.
struct ClassForm {
  ClassRole role;
  std::string_view suffix;
  GeometryType shapes;
  std::span<const Column> columns;
};

// No role comes up twice, so a search by role has one answer. The polygons have an empty suffix:
// their class bears the bare name of the parcel type, which FindHeights and EnsureParcelType count
// on when they look a type up by name.
constexpr ClassForm kForms[] = {
    {ClassRole::Records, "_records", GeometryType::Polygon, kRecordColumns},
    {ClassRole::ParcelPoints, "_points", GeometryType::Point, kPointColumns},
    {ClassRole::Connections, "_connections", GeometryType::Polyline, kLineColumns},
    {ClassRole::AdjustmentPoints, "_adjustment_points", GeometryType::Point, kAdjustedPointColumns},
    {ClassRole::AdjustmentLines, "_adjustment_lines", GeometryType::Polyline, kAdjustedLineColumns},
    {ClassRole::AdjustmentVectors, "_adjustment_vectors", GeometryType::Polyline, kAdjustedPointColumns},
    {ClassRole::ParcelPolygons, "", GeometryType::Polygon, kPolygonColumns},
    {ClassRole::ParcelLines, "_lines", GeometryType::Polyline, kLineColumns},
};

constexpr int32_t kNameLength = 255;

bool IsOfParcelType(ClassRole role) { return role == ClassRole::ParcelPolygons || role == ClassRole::ParcelLines; }

// False when it has them all.
bool AddColumns(const ClassForm& form, TableInfo* table) {
  const int before = table->fields.Count();
  for (const Column& column : form.columns) {
    // A column of that name stays as it is, even with another type; CheckClass turns that down
    // later.
    if (table->fields.Find(column.name) >= 0) continue;
    if (column.name == kCreatedByRecord || column.name == kRetiredByRecord) {
      // Count() is the position the field will get, so the index has to be noted before the field
      // is added. In a new polygon class the three fixed fields and the name take 0 to 3, so
      // kCreatedByRecord is indexed as 4.
      table->indexes.push_back({.fields = {table->fields.Count()}});
    }
    table->fields.Add({.name = String(column.name),
                       .type = column.type,
                       .length = column.type == FieldType::String ? kNameLength : 0,
                       .defaultValue = column.name == kIsSeed || column.name == kIsFixed ? Variant(0) : Variant()});
  }
  return table->fields.Count() > before;
}

// One run of DefineFabric.
class Definer {
 public:
  Definer(IWorkspace* workspace, const FabricDefinition& wanted) : m_workspace(workspace), m_wanted(wanted) {}

  // False when nothing had to change.
  bool Run() {
    m_fabric = EnsureController(m_workspace, DatasetType::ParcelFabric, m_wanted.name, m_wanted.featureDataset,
                                m_wanted.reference);
    const ControlPtr before = GetControl(m_workspace, m_fabric->Id());
    m_control = *before;
    FindHeights();
    for (const ClassForm& form : kForms) {
      // Classes of the fabric as a whole carry the parcel type 0, which leaves 1 and up for real
      // types.
      if (!IsOfParcelType(form.role)) EnsureClass(form, m_wanted.name, 0);
    }
    for (const String& type : m_wanted.parcelTypes) EnsureParcelType(type);
    // An empty list of types is fine for a fabric that already has one, as the control is asked
    // and not the list.
    if (!m_control.Find(ClassRole::ParcelPolygons))
      Fail(E_INVALIDARG, Format("The fabric '%s' needs a parcel type.", m_wanted.name));
    // Stored ahead of CompleteParcels, whose ledger is handed the fabric and not m_control. That
    // call also stands left of the ||, so it runs even when m_hasChanged is already true.
    if (m_control != *before) PutControl(m_workspace, m_fabric->Id(), m_control);
    // A new topology marks everything at once, one that is there each new row.
    m_hasChanged = CompleteParcels(Ledger(query<IParcelFabric>(m_fabric))) || m_hasChanged;
    EnsureTopology();
    if (m_control == *before) return m_hasChanged;
    PutControl(m_workspace, m_fabric->Id(), m_control);
    return true;
  }

 private:
  // Null when there is none.
  ComPtr<ITable> Find(std::string_view name) const {
    return m_workspace->FindDataset(name) ? m_workspace->OpenTable(name) : nullptr;
  }

  // A parcel that is built from flat lines would lose its heights.
  void FindHeights() {
    for (const String& type : m_wanted.parcelTypes) {
      const ComPtr<ITable> table = Find(type);
      const TableInfoPtr info = table ? table->Info() : nullptr;
      // One existing class with heights settles it for all types. This has to come before the
      // first EnsureClass, since MakeClass reads the flag. A negative shape position means no
      // shape field and must not be used as an index.
      m_hasHeights = m_hasHeights || (info && info->shape >= 0 && info->fields[info->shape].hasZ);
    }
  }

  void EnsureParcelType(const String& name) {
    // A known type keeps its number and a new one gets the next: with types 1 and 2 in the
    // control, a new name gets 3. The numbers are worked out before EnsureClass passes m_control
    // on to be changed, so that polygons and lines get the same one.
    int32_t highest = 0, number = 0;
    for (const ControllerClass& member : m_control.classes) {
      highest = std::max(highest, member.parcelType);
      if (EqualNoCase(member.name, name)) number = member.parcelType;
    }
    for (const ClassForm& form : kForms) {
      if (IsOfParcelType(form.role)) EnsureClass(form, name, number > 0 ? number : highest + 1);
    }
  }

  void EnsureClass(const ClassForm& form, const String& stem, int32_t parcelType) {
    const String name = stem + String(form.suffix);
    ComPtr<ITable> table = Find(name);
    if (!table) table = MakeClass(form, name);
    TakeInClass(m_fabric, table, {.role = form.role, .parcelType = parcelType}, &m_control);
    if (TableInfo wanted = *table->Info(); AddColumns(form, &wanted)) {
      m_hasChanged = true;
      m_workspace->ChangeClass(table, wanted);
    }
    // Info is asked for again so that the check covers columns just added.
    CheckClass(*table->Info(), form.role);
  }

  ComPtr<ITable> MakeClass(const ClassForm& form, const String& name) const {
    TableInfo wanted{.name = name, .registration = Registration::BranchVersioned};
    // Heights go to the classes with kCreatedByRecord: points, connections, polygons and lines.
    // Records and the adjustment classes are made flat.
    const bool hasZ = m_hasHeights && std::ranges::count(form.columns, kCreatedByRecord, &Column::name) > 0;
    wanted.fields = {{.name = "object_id", .type = FieldType::OID},
                     {.name = "shape", .type = FieldType::Geometry, .geometryType = form.shapes, .hasZ = hasZ},
                     {.name = "global_id", .type = FieldType::GlobalID}};
    AddColumns(form, &wanted);
    return m_workspace->CreateClass(wanted, m_fabric->GetSpatialReference());
  }

  void EnsureTopology() {
    TopologyDefinition wanted{.name = m_wanted.name + "_topology",
                              .featureDataset = m_wanted.featureDataset,
                              .ruleFields = {String(kRetiredByRecord), String(kIsSeed), String(kFloorOrder)},
                              .enabled = m_wanted.enabled};
    // The pointer is used unchecked, so the points have to be in the control before this runs.
    const int32_t points = m_control.Find(ClassRole::ParcelPoints)->classId;
    // Goes over the whole control, not just the wanted types, so that types from earlier runs keep
    // their rules. Polygons are paired with the lines of their own parcel type, and each pair adds
    // three rules: two types give six.
    for (const ControllerClass& polygons : m_control.classes) {
      for (const ControllerClass& lines : m_control.classes) {
        const bool areOneType = polygons.role == ClassRole::ParcelPolygons && lines.role == ClassRole::ParcelLines &&
                                polygons.parcelType == lines.parcelType;
        if (!areOneType) continue;
        wanted.rules.insert(
            wanted.rules.end(),
            {{.kind = TopologyRuleKind::NoOverlap, .classId = polygons.classId},
             {.kind = TopologyRuleKind::BoundaryCoveredBy, .classId = polygons.classId, .otherClassId = lines.classId},
             {.kind = TopologyRuleKind::EndsCoveredBy, .classId = lines.classId, .otherClassId = points}});
      }
    }
    m_hasChanged |= DefineTopology(m_workspace, wanted);
    // Looked up by name only after DefineTopology, as the topology may not have existed before.
    m_control.topology = m_workspace->OpenDataset(DatasetType::Topology, wanted.name)->Id();
  }

  IWorkspace* m_workspace;
  const FabricDefinition& m_wanted;
  ComPtr<IControllerDataset> m_fabric;
  Control m_control;
  bool m_hasHeights = false, m_hasChanged = false;
};

}  // namespace

void CheckClass(const TableInfo& table, ClassRole role) {
  const auto form = std::ranges::find(kForms, role, &ClassForm::role);
  // Roles without a form are let through unchecked.
  if (form == std::end(kForms)) return;
  if (table.shape < 0 || table.fields[table.shape].geometryType != form->shapes || table.globalId < 0) {
    Fail(E_INVALIDARG,
         Format("A fabric needs global ids and shapes of the type %s in '%s'.", TypeText(form->shapes), table.name));
  }
  for (const Column& column : form->columns) {
    const int field = table.fields.Find(column.name);
    if (field < 0) {
      Fail(E_NO_SUCH_FIELD, Format("'%s' lacks the field '%s'.", table.name, column.name));
    }
    if (table.fields[field].type != column.type) {
      Fail(E_INVALIDARG, Format("A fabric needs the type %s for the field '%s' of '%s'.",
                                TextOf(fieldTypes, static_cast<int32_t>(column.type)), column.name, table.name));
    }
  }
}

}  // namespace kelvo::parcels

bool kelvo::DefineFabric(IWorkspace* workspace, const FabricDefinition& wanted) {
  bool hasChanged = false;
  AllOrNothing(workspace, [&] { hasChanged = parcels::Definer(workspace, wanted).Run(); });
  return hasChanged;
}
