/*
 * Creates a network, or extends one that exists, to match a wanted definition: its sources,
 * terminals, unit columns, system classes, service territory and rules. Definer works on a copy of
 * the stored control and writes it back only if it differs; the rules come after that, because
 * they need the stored one. Terminals, unit columns and rules that are there already are skipped,
 * so the same definition can be given again.
 */
#include <algorithm>

#include "base/text.h"
#include "networks/findings.h"
#include "networks/network/tables.h"

namespace kelvo {
namespace {

using namespace network;

constexpr int32_t kTextLength = 2000;

// Only text gets a length; the other types pass 0.
Field ColumnOf(Column name, FieldType type = FieldType::Integer) {
  return {.name = String(name), .type = type, .length = type == FieldType::String ? kTextLength : 0};
}

Fields AssociationFields() {
  Fields fields = {ColumnOf(kType)};
  for (const EndColumns& end : kEnds) {
    fields.Add(ColumnOf(end.source));
    fields.Add(ColumnOf(end.feature, FieldType::GUID));
    for (const Column name : {end.terminal, end.firstUnit, end.lastUnit}) fields.Add(ColumnOf(name));
  }
  fields.Add(ColumnOf(kContentVisible));
  fields.Add(ColumnOf(kPercentAlong, FieldType::Double));
  return fields;
}

// The two columns by which a row names a feature. The subnetworks, diagram and dirty object tables
// all start with them.
Fields FeatureFields() { return {ColumnOf(kSourceId), ColumnOf(kFeatureId, FieldType::GUID)}; }

Fields SubnetworkFields() {
  Fields fields = FeatureFields();
  fields.Add(ColumnOf(kTerminalId));
  for (const auto& [name, member] : kSubnetworkTexts) fields.Add(ColumnOf(name, FieldType::String));
  return fields;
}

Fields DiagramFields() {
  Fields fields = FeatureFields();
  fields.Add(ColumnOf("DIAGRAMNAME", FieldType::String));
  return fields;
}

// The kinds of network that have a class.
enum : unsigned { kUtility = 1, kOldUtility = 2, kTrace = 4, kDataset = 8 };
// One bit for each kind, so that a class can be marked for several: kWithAssociations is 1 | 2 | 4
// = 7.
constexpr unsigned kAnyUtility = kUtility | kOldUtility, kWithAssociations = kAnyUtility | kTrace;

// Each class comes with the mask of the kinds that have it. A trace network (4) gets the
// associations, as 7 & 4 is not 0, but no rules, as 3 & 4 is 0. A network dataset (8) gets only
// the dirty areas and the system junctions.
std::vector<std::pair<unsigned, SystemClass>> SystemClasses() {
  using enum ClassRole;
  constexpr GeometryType kNoShapes = GeometryType::None, kPoints = GeometryType::Point;
  constexpr GeometryType kLines = GeometryType::Polyline, kPolygons = GeometryType::Polygon;
  return {
      {kWithAssociations | kDataset, FindingsClass(DirtyAreas)},
      {kOldUtility | kTrace, FindingsClass(PointErrors)},
      {kOldUtility | kTrace, FindingsClass(LineErrors)},
      {kOldUtility, FindingsClass(PolygonErrors)},
      {kWithAssociations | kDataset, {SystemJunctions, "_system_junctions", kPoints}},
      {kWithAssociations,
       {Associations, "_associations", kNoShapes, AssociationFields(), {kFrom.feature, kTo.feature}}},
      {kAnyUtility, {Subnetworks, "_subnetworks", kNoShapes, SubnetworkFields(), {kFeatureId}}},
      {kAnyUtility, {Rules, "_rules", kNoShapes, {ColumnOf(kType), ColumnOf(kFrom.source), ColumnOf(kTo.source)}}},
      {kAnyUtility, {DirtyObjects, "_dirty_objects", kNoShapes, FeatureFields()}},
      {kWithAssociations, {DiagramEdges, "_diagram_edges", kLines, DiagramFields()}},
      {kWithAssociations, {DiagramJunctions, "_diagram_junctions", kPoints, DiagramFields()}},
      {kWithAssociations, {DiagramContainers, "_diagram_containers", kPolygons, DiagramFields()}},
      {kWithAssociations, {TemporaryDiagramEdges, "_temporary_diagram_edges", kLines, DiagramFields()}},
      {kWithAssociations, {TemporaryDiagramJunctions, "_temporary_diagram_junctions", kPoints, DiagramFields()}},
      {kWithAssociations, {TemporaryDiagramContainers, "_temporary_diagram_containers", kPolygons, DiagramFields()}},
  };
}

// Gives a single bit. A type that is neither utility nor trace network counts as kDataset, and a
// utility network is old below kSyncGeneration.
unsigned KindOf(const NetworkDefinition& network) {
  if (network.type != DatasetType::UtilityNetwork) return network.type == DatasetType::TraceNetwork ? kTrace : kDataset;
  return network.generation < kSyncGeneration ? kOldUtility : kUtility;
}

class Definer {
 public:
  Definer(IWorkspace* workspace, const NetworkDefinition& wanted) : m_workspace(workspace), m_wanted(wanted) {}

  // False when nothing had to change.
  bool Run() {
    m_network =
        EnsureController(m_workspace, m_wanted.type, m_wanted.name, m_wanted.featureDataset, m_wanted.reference);
    // Stays as it was read, so that the end of the run can tell whether the working copy m_control
    // has changed.
    const ControlPtr before = GetControl(m_workspace, m_network->Id());
    m_control = *before;
    // 0 means that no generation is set yet, so the wanted one is taken. From then on it is fixed,
    // since the set of system classes depends on it.
    if (m_control.generation == 0) m_control.generation = m_wanted.generation;
    if (m_control.generation != m_wanted.generation) Fail(E_INVALIDARG, "The generation cannot be changed.");
    for (const NetworkDefinition::Source& source : m_wanted.sources) AddSource(source);
    AddOtherClasses();
    if (m_control != *before) {
      m_hasChanged = true;
      PutControl(m_workspace, m_network->Id(), m_control);
    }
    // Compares the number of classes, so a new terminal alone marks nothing.
    if (m_control.classes.size() > before->classes.size()) MarkAllDirty(m_workspace, m_control);
    // Must follow PutControl, because AddRule opens the rules table through the control that is
    // stored.
    for (const NetworkDefinition::Rule& rule : m_wanted.rules) AddRule(rule);
    return m_hasChanged;
  }

 private:
  // 0 for a table that is not in the network, or is in it without being a source.
  int32_t SourceIdOf(int32_t classId) const {
    const ControllerClass* known = m_control.FindClass(classId);
    return known ? known->sourceId : 0;
  }

  void AddSource(const NetworkDefinition::Source& source) {
    int32_t id = SourceIdOf(source.table->Id());
    // A known source keeps its id, which associations and rules refer to. A new one gets the
    // highest id plus one: after 1, 2 and 4 comes 5, and the gap stays.
    if (id == 0) {
      for (const ControllerClass& member : m_control.classes) id = std::max(id, member.sourceId);
      ++id;
    }
    const ControllerClass member{.sourceId = id, .usageType = source.usageType, .sourceType = source.sourceType};
    TakeInClass(m_network, source.table, member, &m_control);
    for (const String& name : source.terminals) AddTerminal(id, name);
    if (source.hasUnits) AddUnitColumns(source.table);
  }

  // Ids count from 1 within each source: its first name gets 1, the second 2. The last id met is
  // the highest, because new terminals go to the end of the list. A name that the source has
  // already keeps its id.
  void AddTerminal(int32_t sourceId, const String& name) {
    int32_t last = 0;
    for (const NetworkTerminal& terminal : m_control.terminals) {
      if (terminal.sourceId == sourceId && terminal.name == name) return;
      if (terminal.sourceId == sourceId) last = terminal.id;
    }
    m_control.terminals.push_back({sourceId, last + 1, name});
  }

  // Adds whichever of the two columns is missing, and fails if one is there with another kind of
  // value.
  void AddUnitColumns(ITable* table) {
    TableInfo wanted = *table->Info();
    for (const Column name : {kFirstUnit, kLastUnit}) {
      const int field = wanted.fields.Find(name);
      if (field < 0) wanted.fields.Add(ColumnOf(name));
      // `field` stays negative for a column that was just added, so the test ends before using it
      // as an index.
      if (field < 0 || CellKindOf(wanted.fields[field].type) == Cell::Int) continue;
      Fail(E_INVALIDARG, Format("%s of '%s' holds no whole numbers.", name, table->Name()));
    }
    // `wanted` only gains columns, so equal counts mean that the table has both. A change must be
    // noted by hand here, as m_control says nothing of columns.
    if (wanted.fields.Count() == table->Info()->fields.Count()) return;
    m_hasChanged = true;
    m_workspace->ChangeClass(table, wanted);
  }

  void AddOtherClasses() {
    for (const auto& [kinds, wanted] : SystemClasses()) {
      if (kinds & KindOf(m_wanted)) EnsureSystemClass(m_network, wanted, &m_control);
    }
    ITable* territory = m_wanted.serviceTerritory;
    // A definition without a territory leaves the present one alone.
    if (!territory) return;
    const auto features = query<IFeatureClass>(territory);
    const ControllerClass* present = m_control.Find(ClassRole::ServiceTerritory);
    // `features` is null for a table that is no feature class, so it is tested before its shape
    // type is asked. Giving the present territory again passes.
    if (!features || features->ShapeType() != GeometryType::Polygon ||
        (present && present->classId != territory->Id())) {
      Fail(E_INVALIDARG, "The service territory is one table of polygons, and cannot be changed.");
    }
    TakeInClass(m_network, territory, {.role = ClassRole::ServiceTerritory}, &m_control);
  }

  void AddRule(const NetworkDefinition::Rule& rule) {
    const int32_t from = SourceIdOf(rule.from), to = SourceIdOf(rule.to);
    if (!m_control.Find(ClassRole::Rules)) Fail(E_INVALIDARG, "Only a utility network has rules.");
    if (from == 0 || to == 0) Fail(E_INVALIDARG, "A rule names a table that is no source of the network.");
    const ComPtr<ITable> rules = Tables{m_workspace, GetControl(m_workspace, m_network->Id())}.Open(ClassRole::Rules);
    const String same = Format("%s = %d AND %s = %d AND %s = %d", kType, rule.type, kFrom.source, from, kTo.source, to);
    // The same type between the same two sources is stored once; with from and to exchanged it is
    // another rule.
    if (rules->Count({.where = same}) > 0) return;
    m_hasChanged = true;
    const Row row = rules->CreateRow();
    PutNumber(row, kType, static_cast<int32_t>(rule.type));
    PutNumber(row, kFrom.source, from);
    PutNumber(row, kTo.source, to);
    row->Store();
  }

  IWorkspace* const m_workspace;
  // Only a reference, so the definition must outlive the Definer.
  const NetworkDefinition& m_wanted;
  ComPtr<IControllerDataset> m_network;
  Control m_control;
  bool m_hasChanged = false;
};

}  // namespace

bool DefineNetwork(IWorkspace* workspace, const NetworkDefinition& wanted) {
  bool hasChanged = false;
  // A rule can still be rejected after classes and control have been written, so the whole run is
  // one edit.
  AllOrNothing(workspace, [&] { hasChanged = Definer(workspace, wanted).Run(); });
  return hasChanged;
}

}  // namespace kelvo
