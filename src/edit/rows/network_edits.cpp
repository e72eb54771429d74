/*
 * Divides and combines features of a utility network, deletes associations, and checks rows that
 * refer to network features. The edits open the layer's table in the requested version and reach
 * the network through it. They confirm with FindNamedRows or FilterAccessibleIds that the user may
 * touch the rows before the network or the table changes them. The helpers throw, and the public
 * edits catch that with Guarded, log it and refuse the request with the words of ReasonOf. The
 * edit moment is set last, so only when the whole call has succeeded.
 */
#include "edit/rows/network_edits.h"

#include <set>

#include "base/caller.h"
#include "base/errors.h"
#include "com/error_info.h"
#include "edit/rows/edit_steps.h"
#include "geodatabase/each_row.h"
#include "geodatabase/feature_mentions.h"
#include "layer/queries.h"
#include "map/row_access.h"

namespace orvane {
namespace {

constexpr std::string_view kDivide = "GraphicFeatureLayer::Divide";

std::vector<String> TextsOf(std::span<const Guid> ids) {
  std::vector<String> texts;
  for (const Guid& id : ids) texts.push_back(GuidText(id));
  return texts;
}

// The network's own words, else those of the code.
String ReasonOf(HRESULT failure) {
  const std::optional<ErrorInfo> reason = TakeErrorInfo();
  // Only a description set under kEditErrorId, as FindNamedRows and CheckVisible do, reaches the
  // client; any other gives way to the text of the code.
  return reason && reason->iid == kEditErrorId ? reason->description : String(ErrorText(failure));
}

// Returns those of `named` that are in the table and meet `where`, as the table writes them.
// CheckVisible compares them as text with GuidText, so both must be written alike. The table must
// have a global id field, since its position picks the column.
std::set<String> FindGlobalIds(ITable* table, const std::vector<String>& named, const String& where) {
  const TableInfoPtr info = table->Info();
  const String& column = info->fields[info->globalId].name;
  std::set<String> found;
  ForEachRow(*table->Search({.where = where, .subFields = QuoteName(column), .keyField = column, .keys = named}),
             [&](const Cell* row) { found.emplace(row[0].View()); });
  return found;
}

[[noreturn]] void FailAsStranger(const GraphicFeatureLayer& layer, std::string_view method) {
  Fail(LogAndRefuse(E_FAIL, method, "This layer does not belong to a utility network: %s.", layer.name));
}

// A layer whose rows the network divides or combines.
struct Source : VersionedNetwork {
  // Above 0 once OpenSource has returned.
  int32_t id = 0;
};

Source OpenSource(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options) {
  CheckEditable(layer, EditKind::Update);
  Source source{GetVersionedUtilityNetworkCore(layer, options)};
  source.id = source.network->SourceIdOf(source.table->Id());
  if (source.id <= 0) FailAsStranger(layer, method);
  return source;
}

// Several published layers may show the same class, so one that refuses does not settle it: the
// first that lets the user update the row is enough. A class that none of them shows gives false.
bool MayUpdate(const LayersById& published, const EditOptions& options, int32_t classId, int64_t objectId) {
  for (const auto& [id, layer] : published) {
    if (layer->source.table->Id() != classId || !TakesEdits(*layer, EditKind::Update)) continue;
    if (!FindUpdatableIds(*layer, kDivide, options, {&objectId, 1}).IsEmpty()) return true;
  }
  return false;
}

void DivideOne(const GraphicFeatureLayer& layer, const LayersById& published, const EditOptions& options,
               const Source& source, DivideEdit& edit) {
  // Called only for its failure when the row is missing or out of reach; the ids it returns are
  // not needed.
  FindNamedRows(layer, options, Access::Update, source.table, TextsOf({&edit.globalId, 1}));
  const auto mayCut = [&](int32_t classId, int64_t objectId) {
    return MayUpdate(published, options, classId, objectId);
  };
  const DividedRow divided = source.network->Divide(source.id, edit.globalId, edit.numUnits, mayCut);
  edit.dividedGlobalIds = TextsOf(divided.parts);
  // The field stays as it was when the network names no connected edges.
  if (!divided.connectedEdges.empty()) edit.connectedEdgeGlobalIds = TextsOf(divided.connectedEdges);
}

void CombineOne(const GraphicFeatureLayer& layer, const EditOptions& options, const Source& source, CombineEdit& edit) {
  const std::vector<String> ids = TextsOf(edit.globalIds);
  // The first row remains and needs the right to update, the others go and need the right to
  // delete: of A, B, C, A is checked for Update, B and C for Delete. `first(1)` needs at least one
  // id, which Combine checks beforehand.
  FindNamedRows(layer, options, Access::Update, source.table, std::span(ids).first(1));
  FindNamedRows(layer, options, Access::Delete, source.table, std::span(ids).subspan(1));
  edit.combinedGlobalId = edit.globalIds.front();
  edit.deletedGlobalIds = source.network->Combine(source.id, edit.globalIds);
}

void DeleteFoundAssociations(const GraphicFeatureLayer& layer, std::span<const Association> associations,
                             const EditOptions& options, const VersionedNetwork& in) {
  IdSet found = in.network->FindAssociations(associations);
  // All or nothing: of rows 3, 4, 5 with 4 out of reach the sets differ, and the request fails
  // before any of them is deleted.
  if (FilterAccessibleIds(layer, LayerRequestOf(options), EditByIdRules(Access::Delete), found) != found) {
    Fail(E_NO_SUCH_ROW);
  }
  in.table->DeleteRows({.ids = std::move(found)});
}

}  // namespace

VersionedNetwork GetVersionedUtilityNetworkCore(const GraphicFeatureLayer& layer, const EditOptions& options) {
  constexpr std::string_view kGetVersionedUtilityNetworkCore = "GraphicFeatureLayer::GetVersionedUtilityNetworkCore";
  const TimedLine timer(kLogEverything, kGetVersionedUtilityNetworkCore, LogCode::Trace, "Executed method");
  LogTrace(kGetVersionedUtilityNetworkCore, "branchName='%s'", options.gdbVersion);
  VersionedNetwork found;
  const HRESULT opened =
      GuardedOut(&found.table, [&] { return OpenTable(layer, kGetVersionedUtilityNetworkCore, options); });
  if (Failed(opened))
    Fail(Logged(opened, kGetVersionedUtilityNetworkCore, "IVersionedWorkspace::FindVersion(..) failed, hr=%d", opened));
  // Looked up from the table just opened, so that the network is that of the version being edited.
  const ComPtr<IControllerDataset> controller = FindController(found.table, DatasetType::UtilityNetwork);
  found.network = query<INetwork>(controller);
  if (!found.network) FailAsStranger(layer, kGetVersionedUtilityNetworkCore);
  return found;
}

// Goes class by class, so that each table is searched once for all features named in it. `hidden`
// is written only together with E_NOT_FOUND. It need not be the lowest hidden position, since the
// order of the classes comes first: with features 0 and 1 both hidden, 1 is reported if its class
// is listed earlier.
HRESULT CheckVisible(const GraphicFeatureLayer& layer, ITable* table, std::span<const NamedFeature> features,
                     size_t* hidden) {
  const OwnershipAccess& rule = layer.source.mapLayer->Ownership();
  if (!rule.enabled) return S_OK;
  return Guarded([&] {
    const ComPtr<IWorkspace> workspace = table->GetWorkspace();
    for (const int32_t controller : ControllersOf(table)) {
      for (const ControllerClass& source : GetControl(workspace, controller)->classes) {
        std::vector<String> named;
        for (const NamedFeature& feature : features) {
          if (source.sourceId > 0 && feature.sourceId == source.sourceId) named.push_back(GuidText(feature.id));
        }
        if (named.empty()) continue;
        const auto rows = workspace->OpenTable(source.classId);
        const String condition = OwnershipCondition(rule, *rows->Info(), CurrentCaller(), Access::Query);
        // Without a condition ownership hides nothing in this class, and both searches are spared.
        if (condition.empty()) continue;
        // Two searches tell hidden from missing: with A and B in the table and only A meeting the
        // condition, B is refused, while a C that is not there at all passes.
        const std::set<String> present = FindGlobalIds(rows, named, {}), own = FindGlobalIds(rows, named, condition);
        for (const NamedFeature& feature : features) {
          const String id = GuidText(feature.id);
          if (feature.sourceId != source.sourceId || !present.contains(id) || own.contains(id)) continue;
          *hidden = &feature - features.data();
          SetErrorInfo({.description = Format("%s has no feature %s.", rows->Name(), id), .iid = kEditErrorId});
          return E_NOT_FOUND;
        }
      }
    }
    return S_OK;
  });
}

HRESULT CheckNetworkRow(const GraphicFeatureLayer& layer, IRow* row) {
  return Guarded([&] {
    std::vector<NamedFeature> features;
    for (const FeatureMention& mention : kFeatureMentions) {
      if (mention.role != layer.membership.role) continue;
      const Variant source = row->GetValue(row->GetFields().Find(mention.source));
      const Variant id = row->GetValue(row->GetFields().Find(mention.feature));
      // A reference with either half empty is left out. An id that is no GUID becomes kNullGuid
      // and goes through the same check.
      if (!source.IsNothing() && !id.IsNothing())
        features.push_back({static_cast<int32_t>(source.Integer()), GuidOf(id.Text()).value_or(kNullGuid)});
    }
    const ComPtr<ITable> table = row->GetTable();
    size_t hidden = 0;
    // Comes before CheckRow, so that the network's answer cannot tell the caller about a feature
    // that ownership hides from him.
    RETURN_IF_FAILED(CheckVisible(layer, table, features, &hidden));
    const ComPtr<IControllerDataset> network = FindController(table, DatasetType::UtilityNetwork);
    if (!network) return E_FAIL;
    query<INetwork>(network)->CheckRow(row);
    return S_OK;
  });
}

void Divide(const GraphicFeatureLayer& layer, const LayersById& published, std::span<DivideEdit> edits,
            const EditOptions& options, EditOutcome& outcome) {
  if (edits.empty()) return;
  const Source source = OpenSource(layer, kDivide, options);
  for (DivideEdit& edit : edits) {
    // Edits are checked in turn, so those before an incomplete one have already been divided when
    // the call fails.
    if (edit.globalId == kNullGuid || edit.numUnits.empty()) {
      Fail(LogAndRefuse(E_POINTER, kDivide,
                        "The Divide Edits with Result array element does not contain a valid IDivideEditImpl at "
                        "pDivideEditsWithResults[%ld].",
                        &edit - edits.data()));
    }
    const HRESULT divided = Guarded([&] { DivideOne(layer, published, options, source, edit); });
    if (Failed(divided)) {
      Fail(LogAndRefuse(divided, kDivide, "The Divide operation failed with globalId [%s] in table [%s]. %s",
                        GuidText(edit.globalId), source.table->Name(), ReasonOf(divided)));
    }
  }
  outcome.editMoment = GetEditMoment(source.table);
}

void Combine(const GraphicFeatureLayer& layer, std::span<CombineEdit> edits, const EditOptions& options,
             EditOutcome& outcome) {
  constexpr std::string_view kCombine = "GraphicFeatureLayer::Combine";
  if (edits.empty()) return;
  const Source source = OpenSource(layer, kCombine, options);
  // Each edit meets what the earlier ones left: once {A, B} has been combined and B deleted, a
  // later {B, C} fails in FindNamedRows, as B is no longer there.
  for (CombineEdit& edit : edits) {
    if (edit.globalIds.empty()) {
      Fail(LogAndRefuse(E_POINTER, kCombine,
                        "The Combine Edits with does not contain a valid GlobalIDs at pCombineEditsWithResults[%ld].",
                        &edit - edits.data()));
    }
    const HRESULT combined = Guarded([&] { CombineOne(layer, options, source, edit); });
    if (Failed(combined)) {
      Fail(LogAndRefuse(combined, kCombine, "The Combine operation failed in table [%s]. %s", source.table->Name(),
                        ReasonOf(combined)));
    }
  }
  outcome.editMoment = GetEditMoment(source.table);
}

void DeleteAssociations(const GraphicFeatureLayer& layer, std::span<const Association> associations,
                        const EditOptions& options, EditOutcome& outcome) {
  constexpr std::string_view kDeleteAssociations = "GraphicFeatureLayer::DeleteAssociations";
  if (associations.empty()) return;
  CheckEditable(layer, EditKind::Delete);
  const VersionedNetwork in = GetVersionedUtilityNetworkCore(layer, options);
  // Asked after the network has been found, so a layer outside any utility network fails with
  // E_FAIL and not as unsupported.
  if (layer.membership.role != ClassRole::Associations) FailUnsupported(layer, "DeleteAssociations");
  const HRESULT deleted = Guarded([&] { DeleteFoundAssociations(layer, associations, options, in); });
  if (Failed(deleted)) {
    Fail(LogAndRefuse(deleted, kDeleteAssociations, "The Delete Associations operation failed. %s", ReasonOf(deleted)));
  }
  outcome.editMoment = GetEditMoment(in.table);
}

}  // namespace orvane
