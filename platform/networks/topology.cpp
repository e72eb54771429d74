/*
 * Turns a wanted set of rules into a stored topology, and marks areas dirty when an edit could
 * change what those rules find. Defining works on a copy of the stored Control, lets the rules and
 * system classes add to it, and writes it back only when it differs. Row changes arrive through
 * the observer registered below, which reads the Control anew each time and weighs the change
 * against the role of its table. Validation itself is handed on, inside AllOrNothing. One small
 * table of sublayers serves both to create the system classes and to translate between roles and
 * type numbers.
 */
#include "networks/topology.h"

#include <algorithm>

#include "base/text.h"
#include "networks/controller_object.h"
#include "networks/findings.h"
#include "networks/validation/rules.h"
#include "networks/validation/validate.h"

namespace kelvo {
namespace {

// The type number is the place in the table below plus one, so moving or inserting an entry there
// would renumber the others.
struct Sublayer {
  ClassRole role;
  const char* name;
};

// In the order of their types, from 1.
constexpr Sublayer kSublayers[] = {{ClassRole::DirtyAreas, "Dirty areas"},
                                   {ClassRole::PolygonErrors, "Polygon errors"},
                                   {ClassRole::LineErrors, "Line errors"},
                                   {ClassRole::PointErrors, "Point errors"}};

// An edit matters when it touches the shape, one of the control's rule fields, or the subtype
// while some rule is limited to a subtype of this class, on either side. With a rule on class 7
// and subtype 2, a new subtype in class 7 counts; if the rules on class 7 take all subtypes, it
// does not.
bool ChangesWhatRulesRead(const Control& control, const RowChange& change) {
  const TableInfoPtr info = change.table->Info();
  const auto readsSubtype = [&](const TopologyRule& rule) {
    return (rule.classId == info->id && rule.subtype != TopologyRule::kAllSubtypes) ||
           (rule.otherClassId == info->id && rule.otherSubtype != TopologyRule::kAllSubtypes);
  };
  const auto changesField = [&](const String& name) { return Changes(change, info->fields.Find(name)); };
  return Changes(change, info->shape) || std::ranges::any_of(control.ruleFields, changesField) ||
         (Changes(change, info->subtypeField) && std::ranges::any_of(control.rules, readsSubtype));
}

// Errors count after a reconcile: two versions may have found the same one.
void ObserveRow(IWorkspace* workspace, int32_t id, const RowChange& change) {
  const ControlPtr control = GetControl(workspace, id);
  const ClassRole role = control->FindClass(change.table->Id())->role;
  // A row that is shown again counts whatever its columns hold, and so do error rows; dirty areas
  // are left out, so that they do not give rise to more of themselves. Any other change counts for
  // plain members only.
  const bool counts = IsShownAgain(change) ? role != ClassRole::DirtyAreas
                                           : role == ClassRole::PlainMember && ChangesWhatRulesRead(*control, change);
  // Edits made while the topology is switched off leave no mark. Define makes up for them by
  // marking everything when it is switched on.
  if (control->enabled && counts) MarkDirty(workspace, *control, change);
}

void CheckSide(IWorkspace* workspace, int32_t classId, int32_t subtype, GeometryType wanted) {
  const auto table = workspace->OpenTable(classId);
  const auto features = query<IFeatureClass>(table);
  if (!features || features->ShapeType() != wanted) {
    const char* shapes = wanted == GeometryType::Point      ? "points"
                         : wanted == GeometryType::Polyline ? "lines"
                                                            : "polygons";
    Fail(E_INVALIDARG, Format("The rule needs %s, which '%s' does not hold.", shapes, table->Name()));
  }
  if (subtype != TopologyRule::kAllSubtypes && !table->Info()->FindSubtype(subtype))
    Fail(E_INVALIDARG, Format("'%s' has no subtype %d.", table->Name(), subtype));
}

// The rule is checked before its classes are taken in. A rule may be present already and still
// pass through TakeInClass, so that call can alter the control even when no rule is added.
void AddRule(IWorkspace* workspace, IControllerDataset* topology, TopologyRule rule, Control* control) {
  CheckTopologyRule(workspace, rule);
  for (const int32_t classId : {rule.classId, rule.otherClassId}) {
    if (classId > 0) TakeInClass(topology, workspace->OpenTable(classId), {}, control);
  }
  // Each round takes over the id of the present rule, so that ids cannot make two equal rules
  // differ. After the loop the id is that of the last rule, and the new one gets the next: after
  // 1, 2 and 5 comes 6, and the first rule of all gets 1. This needs the rules to stay in
  // ascending order of their ids.
  rule.id = 0;
  for (const TopologyRule& present : control->rules) {
    rule.id = present.id;
    if (rule == present) return;
  }
  ++rule.id;
  control->rules.push_back(rule);
}

// False when nothing had to change.
bool Define(IWorkspace* workspace, const TopologyDefinition& wanted) {
  ComPtr<ISpatialReference> reference;
  // The class of the first rule supplies the reference for EnsureController; without rules it
  // stays null.
  if (!wanted.rules.empty())
    reference = OpenById<IDataset>(workspace, wanted.rules.front().classId)->GetSpatialReference();
  const ComPtr<IControllerDataset> topology =
      EnsureController(workspace, DatasetType::Topology, wanted.name, wanted.featureDataset, reference);
  const ControlPtr before = GetControl(workspace, topology->Id());
  Control control = *before;
  control.enabled = wanted.enabled.value_or(control.enabled);
  if (!wanted.ruleFields.empty()) control.ruleFields = wanted.ruleFields;
  for (const TopologyRule& rule : wanted.rules) AddRule(workspace, topology, rule, &control);
  // Rules from earlier calls count too. So a call without rules can switch an existing topology on
  // or off, but cannot make a new one.
  if (control.rules.empty()) Fail(E_INVALIDARG, Format("The topology '%s' needs a rule.", wanted.name));
  for (const Sublayer& sublayer : kSublayers) {
    EnsureSystemClass(topology, FindingsClass(sublayer.role), &control);
  }
  if (control == *before) return false;
  PutControl(workspace, topology->Id(), control);
  // Any difference marks everything, be it a rule, another list of rule fields or the switch,
  // since earlier results may no longer hold.
  if (control.enabled) MarkAllDirty(workspace, control);
  return true;
}

// The constructor of this object does the registering as the program starts, so nothing here has
// to be called for it.
const KindRegistration kRegistration(
    {.type = DatasetType::Topology, .open = OpenController<ITopology>, .observe = ObserveRow, .copy = CopyController});

}  // namespace

// The lambda gives nothing back; the extent leaves it through the captured variable.
Envelope ITopology::Validate(const Shape& area) {
  Envelope validated;
  AllOrNothing(&Owner(), [&] { validated = validation::Validate(this, area); });
  return validated;
}

ComPtr<IFeatureClass> ITopology::GetErrorClass(GeometryType type) {
  const ClassRole role = type == GeometryType::Point      ? ClassRole::PointErrors
                         : type == GeometryType::Polyline ? ClassRole::LineErrors
                         : type == GeometryType::Polygon  ? ClassRole::PolygonErrors
                                                          : ClassRole::None;
  if (role == ClassRole::None) Fail(E_INVALIDARG, "Errors are points, lines or polygons.");
  return query<IFeatureClass>(GetClass(role));
}

// An otherClassId above 0 is what tells that a rule has a second side, and it must agree with the
// table of kinds: NoOverlap with another class fails, and so does CoveredBy without one. Only
// after that are the classes opened and their geometry and subtypes compared.
void CheckTopologyRule(IWorkspace* workspace, const TopologyRule& rule) {
  const auto kinds = validation::RuleKinds();
  const auto sides = std::ranges::find(kinds, rule.kind, &validation::RuleKind::kind);
  if (sides == kinds.end()) Fail(E_INVALIDARG, Format("There is no rule of the kind %d.", rule.kind));
  const bool hasTwoSides = sides->other != GeometryType::None;
  if (hasTwoSides != (rule.otherClassId > 0))
    Fail(E_INVALIDARG, hasTwoSides ? "The rule needs another table." : "The rule is about one table only.");
  CheckSide(workspace, rule.classId, rule.subtype, sides->own);
  if (hasTwoSides) CheckSide(workspace, rule.otherClassId, rule.otherSubtype, sides->other);
}

std::vector<CodeText> TopologyRuleNames() {
  std::vector<CodeText> names;
  for (const validation::RuleKind& rule : validation::RuleKinds())
    names.push_back({static_cast<int32_t>(rule.kind), rule.name});
  return names;
}

bool DefineTopology(IWorkspace* workspace, const TopologyDefinition& wanted) {
  bool hasChanged = false;
  AllOrNothing(workspace, [&] { hasChanged = Define(workspace, wanted); });
  return hasChanged;
}

// LineErrors stands at index 2 and so gives 3. A role outside the table gives 0, for which
// SublayerName in turn gives null.
int32_t SublayerType(ClassRole role) {
  const auto found = std::ranges::find(kSublayers, role, &Sublayer::role);
  return found == std::end(kSublayers) ? 0 : static_cast<int32_t>(found - kSublayers) + 1;
}

const char* SublayerName(int32_t type) {
  return type >= 1 && type <= std::ssize(kSublayers) ? kSublayers[type - 1].name : nullptr;
}

// The topology's own dirty areas and error classes have other roles, so finding the controller is
// not enough.
bool IsInTopology(ITable* table) {
  const ComPtr<IControllerDataset> topology = FindController(table, DatasetType::Topology);
  return topology && topology->RoleOf(table->Id()) == ClassRole::PlainMember;
}

bool IsTopologyErrorClass(ITable* table) {
  return table->Info()->controller == DatasetType::Topology && IsErrorRole(MembershipOf(table).role);
}

}  // namespace kelvo
