/*
 * Carries out the operations of INetwork and registers the hooks that react to changed rows of a
 * network's tables. Edits that give a result go through Edit, which reads the control and does the
 * work inside AllOrNothing. ObserveRow and ReceiveRows look up the role of the table concerned and
 * act on it: they delete rows that name a deleted feature, let associations and subnetwork sources
 * follow units to other rows, and mark areas dirty. The hooks get only a workspace and an id, so
 * they build their Tables from the stored control.
 */
#include "networks/network.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "networks/controller_object.h"
#include "networks/findings.h"
#include "networks/network/associations.h"
#include "networks/network/unit_heirs.h"
#include "networks/network/units.h"

namespace kelvo::network {
namespace {

// A null text stays empty and a null terminal becomes -1, the same form that ReadSubnetworkSource
// gives, so one check serves both.
SubnetworkSource SubnetworkSourceIn(IRow* row) {
  SubnetworkSource source{.id = GlobalIdOf(row),
                          .feature = GuidIn(row, kFeatureId),
                          .sourceId = NumberOf(row, kSourceId),
                          .terminalId = NumberOf(row, kTerminalId)};
  for (const auto& [column, member] : kSubnetworkTexts) {
    if (const Variant text = ValueIn(row, column); !text.IsNothing()) source.*member = text.AsText();
  }
  return source;
}

void CheckSubnetworkSource(const Tables& tables, const SubnetworkSource& source, Check check = Check::Thorough) {
  // The subnetworks table is opened first, so a network without one is rejected before the source
  // is looked at.
  const ComPtr<ITable> subnetworks = tables.Open(ClassRole::Subnetworks), features = tables.OpenSource(source.sourceId);
  const String feature = GuidText(source.feature);
  const AssociationEnd end{.id = source.feature, .sourceId = source.sourceId};
  // The feature of a late one may have been divided or combined meanwhile. It passes if there may
  // be heirs, and ReceiveRows can then move it to one of them.
  if (!FindRow(features, source.feature) && !(check == Check::OfLateOne && MayHaveHeirs(tables, end)))
    Reject(E_NOT_FOUND, Format("%s has no feature %s.", features->Name(), feature));
  if (source.source.empty() || source.subnetwork.empty()) {
    Reject(E_INVALIDARG, "A subnetwork source needs a name, and that of its subnetwork.");
  }
  tables.CheckTerminal(source.sourceId, source.terminalId);
  for (const Row& other : RowsNaming(subnetworks, kSourceId, kFeatureId, source.sourceId, source.feature)) {
    // A feature has one source at each terminal, and no terminal (-1) counts as a place of its
    // own. A row that is stored already must not clash with itself, hence the comparison of ids.
    if (NumberOf(other, kTerminalId) != source.terminalId || GlobalIdOf(other) == source.id) continue;
    Reject(E_INVALIDARG, Format("%s is a subnetwork source at that terminal already.", feature));
  }
}

int64_t InsertSubnetworkSource(const Tables& tables, const SubnetworkSource& source) {
  CheckSubnetworkSource(tables, source);
  const Row row = tables.Open(ClassRole::Subnetworks)->CreateRow();
  // An id that the caller gives is kept; without one the column is left alone.
  if (source.id != kNullGuid) PutInto(row, kGlobalIdColumn, GuidText(source.id));
  PutNumber(row, kSourceId, source.sourceId);
  PutInto(row, kFeatureId, GuidText(source.feature));
  PutNumber(row, kTerminalId, source.terminalId);
  for (const auto& [column, member] : kSubnetworkTexts) {
    if (!(source.*member).empty()) PutInto(row, column, source.*member);
  }
  row->Store();
  return row->Id();
}

// Takes the control as it is at this moment, so Edit calls it anew inside AllOrNothing.
Tables TablesOf(INetwork& network) { return {&network.Owner(), network.GetControl()}; }

// Whether each feature that the row names is there. Mentions of other roles pass, and OpenSource
// throws if the source itself is unknown.
bool HasFeatures(const Tables& tables, ClassRole role, IRow* row) {
  return std::ranges::all_of(kFeatureMentions, [&](const FeatureMention& mention) {
    return mention.role != role ||
           FindRow(tables.OpenSource(NumberOf(row, mention.source)), GuidIn(row, mention.feature)) != nullptr;
  });
}

// Gives what `work` makes.
template <class Work>
auto Edit(INetwork& network, const Work& work) {
  // decltype does not run `work`. The result is made empty first and assigned from inside the
  // lambda, so its type needs a default constructor.
  decltype(work(TablesOf(network))) made{};
  AllOrNothing(&network.Owner(), [&] { made = work(TablesOf(network)); });
  return made;
}

Guid GuidAt(const Cell* row, int field) { return GuidOf(row[field].View()).value_or(kNullGuid); }

// Null when it is gone.
Row MentionedFeature(const Tables& tables, const FeatureMention& mention, const Fields& fields, const Cell* row) {
  const auto sourceId = static_cast<int32_t>(row[fields.Find(mention.source)].i);
  // Asked first, because OpenSource would throw for an unknown source and fail the change that is
  // being observed.
  if (!tables.FindSource(sourceId)) return nullptr;
  return FindRow(tables.OpenSource(sourceId), GuidAt(row, fields.Find(mention.feature)));
}

// A feature takes its associations and subnetwork sources along.
void ObserveFeature(const Tables& tables, const RowChange& change) {
  const TableInfoPtr info = change.table->Info();
  if (!change.after) {
    // A deleted row has its ids only in `before`.
    const Guid id = GuidAt(change.before, info->globalId);
    const int32_t sourceId = tables.control->FindClass(change.table->Id())->sourceId;
    for (const FeatureMention& mention : kFeatureMentions) {
      // A trace network has no subnetworks table, and Open would throw for it.
      if (!tables.control->Find(mention.role)) continue;
      for (const Row& row : RowsNaming(tables.Open(mention.role), mention.source, mention.feature, sourceId, id))
        row->Delete();
    }
  }
  if (change.after) KeepUnits(tables, change);
  // Edits of other columns leave the area as it is. The test of info->shape comes first because it
  // is negative for a table without shapes.
  const bool hasMoved = info->shape >= 0 && (IsShownAgain(change) || Changes(change, info->shape));
  if (hasMoved) MarkDirty(tables.workspace, *tables.control, change);
}

void ObserveSubnetworkSource(const Tables& tables, const RowChange& change) {
  // A deleted source still names its feature in `before`. If that feature is gone or has no shape,
  // there is no area to mark.
  const Cell* row = change.after ? change.after : change.before;
  const Row feature = MentionedFeature(tables, kSubnetworkFeature, change.table->Info()->fields, row);
  if (const std::optional<Shape> shape = feature ? feature->GetShape() : std::nullopt)
    MarkDirty(tables.workspace, *tables.control, shape->Bounds());
}

// Chooses the reaction by role; tables of other roles, such as the rules, cause none. FollowUnits
// gets `tables` twice, since here the state now and the known one are the same.
void ObserveRow(IWorkspace* workspace, int32_t id, const RowChange& change) {
  const Tables tables{workspace, GetControl(workspace, id)};
  const ClassRole role = tables.control->FindClass(change.table->Id())->role;
  if (role == ClassRole::PlainMember) ObserveFeature(tables, change);
  if (role == ClassRole::Associations && IsShownAgain(change)) FollowUnits(tables, tables, change.id, true);
  if (role == ClassRole::Subnetworks && !IsShownAgain(change)) ObserveSubnetworkSource(tables, change);
}

// Fits rows that came from another workspace into this one. `before` opens the tables that they
// came from and `tables` those here, both under the same control. Each association or subnetwork
// source first follows its feature to the rows that have the units now. Of the added ones, those
// that still name a missing feature are then deleted, and their global ids are given back. Within
// one workspace, or for other roles, nothing happens.
std::vector<Guid> ReceiveRows(IWorkspace* workspace, int32_t id, ITable* known, const IdSet& rows, const IdSet& added) {
  const Tables tables{workspace, GetControl(workspace, id)}, before{&known->Owner(), tables.control};
  const ClassRole role = tables.control->FindClass(known->Id())->role;
  std::vector<Guid> gone;
  if (before.workspace == workspace || (role != ClassRole::Associations && role != ClassRole::Subnetworks)) return gone;
  for (const int64_t row : rows) {
    const bool isSource = role == ClassRole::Subnetworks;
    for (const Row& followed : isSource ? FollowFeature(tables, before, row) : FollowUnits(tables, before, row, true)) {
      // Tests the id of the row that came, so everything that an added association was shared out
      // to counts as added. The features are looked up only after the following, which may have
      // changed the names.
      if (!added.Contains(row) || HasFeatures(tables, role, followed)) continue;
      // The id has to be read before the row goes.
      gone.push_back(GlobalIdOf(followed));
      followed->Delete();
    }
  }
  return gone;
}

// The three types share these hooks, which tell networks apart by the roles in their control.
constexpr DatasetKind KindOf(DatasetType type) {
  return {.type = type,
          .open = OpenController<INetwork>,
          .observe = ObserveRow,
          .receive = ReceiveRows,
          .copy = CopyController};
}

const KindRegistration kRegistrations[] = {KindRegistration(KindOf(DatasetType::UtilityNetwork)),
                                           KindRegistration(KindOf(DatasetType::TraceNetwork)),
                                           KindRegistration(KindOf(DatasetType::NetworkDataset))};

}  // namespace
}  // namespace kelvo::network

namespace kelvo {

using namespace network;

// Only utility networks have such columns. The subnetworks table and the class of subnetwork lines
// share one pair, and that test goes before the one for kFirstKeptUsage.
std::vector<String> UtcFieldsOf(const Membership& member) {
  if (member.controller != DatasetType::UtilityNetwork) return {};
  if (member.role == ClassRole::Subnetworks || member.usageType == kSubnetworkLinesUsage)
    return {"LASTUPDATESUBNETWORK", "LASTACKEXPORTSUBNETWORK"};
  if (member.usageType == kFirstKeptUsage) return {"LASTVERIFIED", "LASTEXPORTED"};
  return {};
}

int32_t INetwork::SchemaGeneration() noexcept { return GetControl()->generation; }

int32_t INetwork::SourceIdOf(int32_t classId) noexcept {
  // Held in a local because `found` points into it.
  const ControlPtr control = GetControl();
  const ControllerClass* found = control->FindClass(classId);
  return found ? found->sourceId : 0;
}

std::vector<int64_t> INetwork::AddAssociations(std::span<const Association> associations, bool check, size_t* failed) {
  // Lives outside the lambda so that its value is still there after a throw. All associations are
  // checked before the first is inserted.
  size_t current = 0;
  try {
    return Edit(*this, [&](const Tables& tables) {
      CheckAssociations(tables, associations, check ? Check::Thorough : Check::Basic, &current);
      return InsertAssociations(tables, associations, &current);
    });
  } catch (...) {
    // If the failure came after the last one was done, the index may lie past the end, such as 3
    // of 3; 0 is given then. `failed` may be null.
    if (failed) *failed = current < associations.size() ? current : 0;
    throw;
  }
}

void INetwork::UpdateAssociation(const Guid& id, IPropertySet* attributes) {
  // Without `network::` the name would find this method instead of the free function.
  AllOrNothing(&Owner(), [&] { network::UpdateAssociation(TablesOf(*this), id, attributes); });
}

IdSet INetwork::FindAssociations(std::span<const Association> associations) {
  return network::FindAssociations(TablesOf(*this), associations);
}

int64_t INetwork::AddSubnetworkSource(const SubnetworkSource& source) {
  return Edit(*this, [&](const Tables& tables) { return InsertSubnetworkSource(tables, source); });
}

// Changes nothing, and lets rows of other roles pass.
void INetwork::CheckRow(IRow* row) {
  const Tables tables = TablesOf(*this);
  const ComPtr<ITable> table = row->GetTable();
  // A row with a negative object id is checked as a late one, whose features may have passed their
  // units on.
  const Check check = row->Id() < 0 ? Check::OfLateOne : Check::Thorough;
  if (RoleOf(table->Id()) == ClassRole::Subnetworks) {
    CheckSubnetworkSource(tables, SubnetworkSourceIn(row), check);
  } else if (size_t current = 0; RoleOf(table->Id()) == ClassRole::Associations) {
    // The list has one entry, so the index of a failure tells nothing and is dropped.
    CheckAssociations(tables, std::array{AssociationIn(row)}, check, &current);
  }
}

DividedRow INetwork::Divide(int32_t sourceId, const Guid& id, std::span<const int32_t> units,
                            const MayEditRow& mayCut) {
  return Edit(*this, [&](const Tables& tables) {
    DividedRow divided;
    // The edges are filled in by the call whose result becomes the parts, so both come from the
    // same edit.
    divided.parts = network::Divide(tables, sourceId, id, units, mayCut, &divided.connectedEdges);
    return divided;
  });
}

std::vector<Guid> INetwork::Combine(int32_t sourceId, std::span<const Guid> ids) {
  return Edit(*this, [&](const Tables& tables) { return network::Combine(tables, sourceId, ids); });
}

}  // namespace kelvo
