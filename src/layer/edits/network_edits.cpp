/*
 * Divides and combines network features, deletes associations, and checks that a user may see the
 * features that a network row mentions. An edit first passes the layer's own edit check, then
 * opens the table in the requested version together with its utility network, then checks access
 * to the named rows, and only then calls the network or deletes rows. A failure is logged and
 * refused with the network's words where it left some in the error info. On success the edit
 * moment is read from the same table.
 */
#include "layer/edits/network_edits.h"

#include <set>

#include "base/caller.h"
#include "base/errors.h"
#include "com/error_info.h"
#include "geodatabase/each_row.h"
#include "geodatabase/feature_mentions.h"
#include "layer/edits/edit_steps.h"
#include "layer/queries.h"
#include "layer/versioned_table.h"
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
  // Has to run before another step takes or replaces the error info. Info under another id is
  // dropped in favour of the text for the code.
  const std::optional<ErrorInfo> reason = TakeErrorInfo();
  return reason && reason->iid == kEditErrorId ? reason->description : String(ErrorText(failure));
}

// Collects those of the named ids that also meet `where`; an empty condition leaves the keys as
// the sole limit. The id column is the one requested, which is why it is read from cell 0. The
// texts are later compared as strings with those of GuidText.
HRESULT FindGlobalIds(ITable* table, const std::vector<String>& named, const String& where, std::set<String>* found) {
  const TableInfoPtr info = table->Info();
  const String& column = info->fields[info->globalId].name;
  ComPtr<ICursor> rows;
  RETURN_IF_FAILED(
      table->Search(MakeFilter({.where = where, .subFields = QuoteName(column), .keyField = column, .keys = named}),
                    true, rows.Out()));
  return ForEachRow(rows, [&](const Cell* row) { found->emplace(row[0].View()); });
}

HRESULT RefuseStranger(const GraphicFeatureLayer& layer, std::string_view method) {
  return LogAndRefuse(E_FAIL, method, "This layer does not belong to a utility network: %s.", layer.name);
}

// A layer whose rows the network divides or combines.
struct Source {
  // Must succeed before the members are used. The edit check comes first, so a layer that takes no
  // updates is refused without opening a version. A source id of 0 or less means that the network
  // does not know the table.
  HRESULT Open(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options) {
    RETURN_IF_FAILED(CheckEditable(layer, EditKind::Update));
    RETURN_IF_FAILED(GetVersionedUtilityNetworkCore(layer, options, &network, &table));
    id = network->SourceIdOf(table->Id());
    return id > 0 ? S_OK : RefuseStranger(layer, method);
  }

  ComPtr<INetwork> network;
  ComPtr<ITable> table;
  int32_t id = 0;
};

// Several published layers may show the same class, and one that takes updates and has the row in
// reach is enough. A class that no published layer shows is therefore refused.
bool MayUpdate(const LayersById& published, const EditOptions& options, int32_t classId, int64_t objectId) {
  for (const auto& [id, layer] : published) {
    if (layer->source.table->Id() != classId || !TakesEdits(*layer, EditKind::Update)) continue;
    IdSet inReach;
    // The answer is a bool with no room for an HRESULT, so a failed lookup leaves as an exception
    // instead of passing for a refusal.
    ThrowIfFailed(FindUpdatableIds(*layer, kDivide, options, {&objectId, 1}, &inReach));
    if (!inReach.IsEmpty()) return true;
  }
  return false;
}

HRESULT DivideOne(const GraphicFeatureLayer& layer, const LayersById& published, const EditOptions& options,
                  const Source& source, DivideEdit& edit) {
  IdSet inReach;
  std::vector<Guid> divided, edges;
  RETURN_IF_FAILED(FindNamedRows(layer, options, Access::Update, source.table, TextsOf({&edit.globalId, 1}), &inReach));
  // Handed to the network because a division can reach features besides the named one, in classes
  // other than this layer's. Their rights are judged through the published layers.
  const auto mayCut = [&](int32_t classId, int64_t objectId) {
    return MayUpdate(published, options, classId, objectId);
  };
  RETURN_IF_FAILED(source.network->Divide(source.id, edit.globalId, edit.numUnits, mayCut, &divided, &edges));
  edit.dividedGlobalIds = TextsOf(divided);
  // Assigned only when there are edges, so a caller can tell that none were reported.
  if (!edges.empty()) edit.connectedEdgeGlobalIds = TextsOf(edges);
  return S_OK;
}

HRESULT CombineOne(const GraphicFeatureLayer& layer, const EditOptions& options, const Source& source,
                   CombineEdit& edit) {
  const std::vector<String> ids = TextsOf(edit.globalIds);
  IdSet inReach;
  // The first id names the feature that remains and needs the update right; the others need the
  // delete right. For {A, B, C}, A is checked for update, B and C for delete, and A becomes the
  // combined id.
  RETURN_IF_FAILED(FindNamedRows(layer, options, Access::Update, source.table, std::span(ids).first(1), &inReach));
  RETURN_IF_FAILED(FindNamedRows(layer, options, Access::Delete, source.table, std::span(ids).subspan(1), &inReach));
  edit.combinedGlobalId = edit.globalIds.front();
  // The emplace creates the list that the network fills with the ids it deleted.
  return source.network->Combine(source.id, edit.globalIds, &edit.deletedGlobalIds.emplace());
}

HRESULT DeleteFoundAssociations(const GraphicFeatureLayer& layer, std::span<const Association> associations,
                                const EditOptions& options, INetwork* network, ITable* table) {
  IdSet found, inReach;
  RETURN_IF_FAILED(network->FindAssociations(associations, &found));
  RETURN_IF_FAILED(FilterAccessibleIds(layer, LayerRequestOf(options), EditByIdRules(Access::Delete), found, &inReach));
  // All or nothing: if rows 4 and 9 are found but only 4 is in reach, neither is deleted and the
  // call fails with E_NO_SUCH_ROW.
  return inReach == found ? table->DeleteRows(MakeFilter({.ids = std::move(found)})) : E_NO_SUCH_ROW;
}

}  // namespace

HRESULT GetVersionedUtilityNetworkCore(const GraphicFeatureLayer& layer, const EditOptions& options,
                                       ComPtr<INetwork>* network, ComPtr<ITable>* table) {
  constexpr std::string_view kMethod = "GraphicFeatureLayer::GetVersionedUtilityNetworkCore";
  const TimedLine timer(kLogEverything, kMethod, LogCode::Trace, "Executed method");
  LogTrace(kMethod, "branchName='%s'", options.gdbVersion);
  const HRESULT opened = GetTableInVersionAndMoment(layer, kMethod, options.gdbVersion, -1, table->Out());
  if (Failed(opened)) return Logged(opened, kMethod, "IVersionedWorkspace::FindVersion(..) failed, hr=%d", opened);
  ComPtr<IControllerDataset> controller;
  RETURN_IF_FAILED(FindController(*table, DatasetType::UtilityNetwork, controller.Out()));
  *network = query<INetwork>(controller);
  // Finding the controller can succeed without yielding a network, and that case is refused here.
  return *network ? S_OK : RefuseStranger(layer, kMethod);
}

// Fails with E_NOT_FOUND at the first feature that exists but belongs to others, and sets `hidden`
// to its index in `features`. On other paths `hidden` keeps the caller's value, so callers set it
// to 0 beforehand.
HRESULT CheckVisible(const GraphicFeatureLayer& layer, ITable* table, std::span<const NamedFeature> features,
                     size_t* hidden) {
  const OwnershipAccess& rule = layer.source.mapLayer->Ownership();
  if (!rule.enabled) return S_OK;
  ComPtr<IWorkspace> workspace;
  RETURN_IF_FAILED(table->GetWorkspace(workspace.Out()));
  for (const int32_t controller : ControllersOf(table)) {
    for (const ControllerClass& source : GetControl(workspace, controller)->classes) {
      std::vector<String> named;
      for (const NamedFeature& feature : features) {
        // Features are gathered by class, so that one search covers all those named from the same
        // source.
        if (source.sourceId > 0 && feature.sourceId == source.sourceId) named.push_back(GuidText(feature.id));
      }
      if (named.empty()) continue;
      ComPtr<ITable> rows;
      std::set<String> present, own;
      RETURN_IF_FAILED(OpenById(workspace, source.classId, rows.Out()));
      const String condition = OwnershipCondition(rule, *rows->Info(), CurrentCaller(), Access::Query);
      // An empty condition means that ownership restricts nothing in this class, so both searches
      // can be saved.
      if (condition.empty()) continue;
      // Two searches tell a withheld feature from an absent one. With A and B present and only A
      // the user's own, B is refused; a C that is in neither set passes, as its absence is not a
      // matter of ownership.
      RETURN_IF_FAILED(FindGlobalIds(rows, named, {}, &present));
      RETURN_IF_FAILED(FindGlobalIds(rows, named, condition, &own));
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
}

// The features that the row mentions are checked before the network sees the row, so its answer
// cannot tell the user about a feature that ownership hides.
HRESULT CheckNetworkRow(const GraphicFeatureLayer& layer, IRow* row) {
  ComPtr<ITable> table;
  ComPtr<IControllerDataset> network;
  RETURN_IF_FAILED(row->GetTable(table.Out()));
  std::vector<NamedFeature> features;
  for (const FeatureMention& mention : kFeatureMentions) {
    // The layer's role selects the pairs of columns that hold a source id and a feature id in this
    // table.
    if (mention.role != layer.membership.role) continue;
    Variant source, id;
    RETURN_IF_FAILED(row->GetValue(row->GetFields().Find(mention.source), &source));
    RETURN_IF_FAILED(row->GetValue(row->GetFields().Find(mention.feature), &id));
    // A mention counts only with both halves filled in. An id that is no GUID becomes the null
    // GUID here and does not end the check.
    if (!source.IsNothing() && !id.IsNothing())
      features.push_back({static_cast<int32_t>(source.Integer()), GuidOf(id.Text()).value_or(kNullGuid)});
  }
  size_t hidden = 0;
  // The index goes unused, since the error info already names the feature.
  RETURN_IF_FAILED(CheckVisible(layer, table, features, &hidden));
  RETURN_IF_FAILED(FindController(table, DatasetType::UtilityNetwork, network.Out()));
  return network ? query<INetwork>(network)->CheckRow(row) : E_FAIL;
}

// Edits run in order and the first failure ends the loop. Nothing here undoes the edits before it,
// and their output ids stay filled in.
HRESULT Divide(const GraphicFeatureLayer& layer, const LayersById& published, std::span<DivideEdit> edits,
               const EditOptions& options, EditOutcome* outcome) {
  *outcome = {};
  if (edits.empty()) return S_OK;
  Source source;
  RETURN_IF_FAILED(source.Open(layer, kDivide, options));
  for (DivideEdit& edit : edits) {
    if (edit.globalId == kNullGuid || edit.numUnits.empty()) {
      return LogAndRefuse(E_POINTER, kDivide,
                          "The Divide Edits with Result array element does not contain a valid IDivideEditImpl at "
                          "pDivideEditsWithResults[%ld].",
                          &edit - edits.data());
    }
    if (const HRESULT divided = DivideOne(layer, published, options, source, edit); Failed(divided)) {
      return LogAndRefuse(divided, kDivide, "The Divide operation failed with globalId [%s] in table [%s]. %s",
                          GuidText(edit.globalId), source.table->Name(), ReasonOf(divided));
    }
  }
  // Read after the last edit, so that the moment is not older than the changes.
  outcome->editMoment = GetEditMoment(source.table);
  return S_OK;
}

HRESULT Combine(const GraphicFeatureLayer& layer, std::span<CombineEdit> edits, const EditOptions& options,
                EditOutcome* outcome) {
  constexpr std::string_view kMethod = "GraphicFeatureLayer::Combine";
  *outcome = {};
  if (edits.empty()) return S_OK;
  Source source;
  RETURN_IF_FAILED(source.Open(layer, kMethod, options));
  for (CombineEdit& edit : edits) {
    // The list must hold at least one id, because CombineOne takes the first as the feature that
    // remains.
    if (edit.globalIds.empty()) {
      return LogAndRefuse(E_POINTER, kMethod,
                          "The Combine Edits with does not contain a valid GlobalIDs at pCombineEditsWithResults[%ld].",
                          &edit - edits.data());
    }
    if (const HRESULT combined = CombineOne(layer, options, source, edit); Failed(combined)) {
      return LogAndRefuse(combined, kMethod, "The Combine operation failed in table [%s]. %s", source.table->Name(),
                          ReasonOf(combined));
    }
  }
  outcome->editMoment = GetEditMoment(source.table);
  return S_OK;
}

HRESULT DeleteAssociations(const GraphicFeatureLayer& layer, std::span<const Association> associations,
                           const EditOptions& options, EditOutcome* outcome) {
  constexpr std::string_view kMethod = "GraphicFeatureLayer::DeleteAssociations";
  *outcome = {};
  if (associations.empty()) return S_OK;
  ComPtr<INetwork> network;
  ComPtr<ITable> table;
  RETURN_IF_FAILED(CheckEditable(layer, EditKind::Delete));
  RETURN_IF_FAILED(GetVersionedUtilityNetworkCore(layer, options, &network, &table));
  // Checked after the network is opened, so a layer outside a network is told that, and not that
  // the operation is unsupported.
  if (layer.membership.role != ClassRole::Associations) return RefuseOperation(layer, "DeleteAssociations");
  if (const HRESULT deleted = DeleteFoundAssociations(layer, associations, options, network, table); Failed(deleted)) {
    return LogAndRefuse(deleted, kMethod, "The Delete Associations operation failed. %s", ReasonOf(deleted));
  }
  outcome->editMoment = GetEditMoment(table);
  return S_OK;
}

}  // namespace orvane
