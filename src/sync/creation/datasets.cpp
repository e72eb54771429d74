/*
 * Turns the layers that a request lists into the datasets that the platform copies, with their
 * rows and fields narrowed to what the caller could query. GenerateDatasetsForReplication widens
 * the list by the layers it depends on, settles the attachment options, and then adds controllers
 * and layers one by one. Each layer's query becomes a DatasetChoice, which RestrictToLayer joins
 * with the layer's own limits. The datasets gather in one ReplicaDescription that the helpers
 * share and append to. Relationship classes come last, because a link is taken only when both of
 * its ends are in the list.
 */
#include "sync/creation/datasets.h"

#include <algorithm>

#include "base/caller.h"
#include "base/quoting.h"
#include "geodatabase/following.h"
#include "layer/query_preparation.h"
#include "module/log.h"
#include "service/graphic_orvane.h"
#include "sql/expression.h"
#include "sync/creation/controllers.h"
#include "sync/creation/layer_checks.h"
#include "sync/creation/rule_layers.h"
#include "sync/keys.h"
#include "sync/replica_layers.h"

namespace orvane {
namespace {

constexpr char kGenerateDatasetsForReplication[] = "GraphicOrvane::GenerateDatasetsForReplication";

// Rows of it are taken only where they belong to rows that are.
ReplicaDataset DependentDataset(IDataset* dataset, int32_t layerId, bool includeRelated) {
  return {.layerId = layerId,
          .datasetId = dataset->Id(),
          .datasetType = dataset->Type(),
          .datasetName = dataset->Name(),
          .rows = RowChoice::None,
          .useGeometry = false,
          .includeRelated = includeRelated};
}

// The condition and the fields that the caller would get by querying the layer with `where`.
void RestrictToLayer(const GraphicFeatureLayer& layer, std::string_view where, ReplicaDataset& dataset) {
  // Runs the client's condition through the same preparation as a query of the layer, under the
  // caller's name, and copies the outcome into the dataset. A condition that the preparation
  // refuses ends the request.
  LayerQuery query;
  query.userName = CurrentCaller().user;
  query.filter.where = where;
  PreparedQuery prepared;
  const HRESULT checked =
      GuardedOut(&prepared, [&] { return PrepareQuery(layer, query, {.needsCriteria = false, .isLasting = true}); });
  if (Failed(checked)) Fail(LogFailure(checked, kGenerateDatasetsForReplication));
  // Takes the prepared condition and not the client's text, so that whatever the preparation adds
  // or changes is kept in the copy.
  dataset.where = prepared.filter->Value().where.Text();
  dataset.shown = ShownRows(layer.source.mapLayer, CurrentCaller());
  // A controller needs the shapes of its classes, wherever the map shows them.
  const bool hidesShape = layer.IsTable() && layer.membership.controller == DatasetType::AnyDataset;
  dataset.geometryType = hidesShape ? GeometryType::None : prepared.filter->Value().geometryType;
  dataset.dates = layer.time.dates;
  // Only published fields are listed. What the layer hides cannot reach the copy by way of this
  // list.
  for (const Field& field : layer.fields.published) dataset.fields.push_back(field.name);
}

bool IsObjectId(ITable* table, std::string_view field) {
  // `objectId` is a position in `fields`, and a negative one means that the table has none. The
  // test must stay in front of the lookup.
  const TableInfoPtr info = table->Info();
  return info->objectId >= 0 && EqualNoCase(info->fields[info->objectId].name, field);
}

void RefuseObjectIdLink(IRelationshipClass* link) {
  const ComPtr<ITable> origin = link->GetOriginClass(), destination = link->GetDestinationClass();
  const RelationshipInfo& keys = link->Relationship();
  // One end is enough for a refusal: a link with a lasting key on one side still breaks if the
  // other side is matched by object id.
  if (IsObjectId(origin, keys.originKey) || IsObjectId(destination, keys.destinationKey)) {
    Fail(LogAndRefuse(E_INVALID_SQL, kGenerateDatasetsForReplication,
                      "ObjectId-based relationships are not supported."));
  }
}

// Without a query a layer gives what lies in the area, and a table what is related to rows that are taken. The records
// of a fabric have no place of their own, and the rules of a network hold everywhere.
DatasetChoice ParseQueryOption(IJSONObject* query, const GraphicFeatureLayer& layer) {
  // A flag that the query does not name counts as true.
  const auto flag = [&](std::string_view key) {
    bool value = true;
    if (query) Take(query, key, &value);
    return value;
  };
  const String option = Member<String>(query, "queryOption").value_or("");
  const String where = Member<String>(query, "where").value_or("");
  // Tables and fabric records are never cut by the area, whatever "useGeometry" says.
  const bool hasPlace = !layer.IsTable() && layer.membership.role != ClassRole::Records;
  const bool useGeometry = hasPlace && flag("useGeometry");
  if (!query && layer.membership.role == ClassRole::Rules) return {.rows = RowChoice::All, .useGeometry = false};
  if (option.empty()) {
    // With nothing to narrow the rows, a missing option gives None and not everything. A table
    // without a condition has no rows of its own and gets those related to others; with "STATUS =
    // 1" it is Filtered. A layer with a place is Filtered by the area, unless "useGeometry" is
    // false and there is no condition.
    return {where.empty() && !useGeometry ? RowChoice::None : RowChoice::Filtered, useGeometry, flag("includeRelated"),
            where};
  }
  if (EqualNoCase(option, "none")) {
    return {.rows = RowChoice::None, .includeRelated = flag("includeRelated")};
  }
  // Keeps the default, Filtered, even with neither condition nor area, where a missing option
  // would have given None.
  if (EqualNoCase(option, "useFilter")) return {.useGeometry = useGeometry, .where = where};
  // Any other option takes all rows, and the client's condition is dropped. The limits of the
  // layer itself still apply, through RestrictToLayer.
  return {.rows = RowChoice::All, .useGeometry = false};
}

// Unlike a synchronisation, a new replica has no attachments unless they are asked for.
void ChooseAttachments(const ZRNSyncRESTParameters& parameters, ReplicaOptions& options) {
  using enum AttachmentsSyncDirection;
  // The value alone does not tell whether the client asked, so the raw input is searched for the
  // key as well.
  options.returnAttachments =
      parameters.returnAttachments && IsGiven(parameters.input, replica_keys::kReturnAttachments);
  options.attachments = options.returnAttachments ? Bidirectional : None;
  if (!IsGiven(parameters.input, replica_keys::kAttachmentsSyncDirection)) return;
  options.attachments = parameters.attachmentsSyncDirection;
  // The two parameters must not contradict each other. With attachments returned, None is refused;
  // without them, Bidirectional is refused. Other directions pass in both cases.
  if (options.attachments == (options.returnAttachments ? None : Bidirectional)) {
    Fail(LogAndRefuse(E_FAIL, kGenerateDatasetsForReplication,
                      "Incompatible values for returnAttachment and attachmentsSyncDirection"));
  }
}

// The requested layers, and those that they cannot do without.
std::vector<int32_t> ListLayers(const GraphicOrvane& service, const ZRNSyncRESTParameters& parameters,
                                SyncDataOptions data) {
  if (!parameters.layers) Fail(LogAndRefuse(E_FAIL, kGenerateDatasetsForReplication, "Missing layers."));
  if (parameters.layers->empty()) Fail(LogAndRefuse(E_FAIL, kGenerateDatasetsForReplication, "Layer list is empty."));
  // A copy, since the layers that controllers and attribute rules need are added to it and the
  // parameters stay as the client sent them.
  std::vector<int32_t> ids = *parameters.layers;
  AddLayersOfControllers(service, data, ids);
  AddLayersOfAttributeRules(service, data, ids);
  return ids;
}

void AddLayer(const GraphicOrvane& service, const ZRNSyncRESTParameters& parameters, SyncDataOptions data, int32_t id,
              ReplicaDatasets& datasets) {
  // An unknown id is passed over, but only after CheckAllIsWhole has had its say.
  const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
  // A replica without it would look whole.
  if (!layer) CheckAllIsWhole(service.data.workspace);
  if (!layer || !CheckSystemTableSyncOption(service, *layer, data)) return;
  // An excluded annotation or dimension layer is logged and skipped; the request goes on without
  // it.
  if (const FeatureType type = layer->geometry.featureType; !data.Allows(type)) {
    const Msg reason = type == FeatureType::Annotation ? Msg::AnnotationLayerExcluded : Msg::DimensionLayerExcluded;
    LogMessage(kLogStep, kGenerateDatasetsForReplication, LogCode::LayerExcludedFromReplica, reason, layer->name, id);
    return;
  }
  // Queries are kept under the id as text: layer 3 is looked up as "3".
  const auto query = parameters.layerQueries.find(std::to_string(id));
  const bool hasQuery = query != parameters.layerQueries.end();
  datasets.AddReplicaDataset(*layer, ParseQueryOption(hasQuery ? query->second.Get() : nullptr, *layer));
}

void TraceDatasets(std::span<const ReplicaDataset> datasets) {
  // Tested first, to spare the work of building the texts when nobody will see them.
  if (!WillLog(kLogEverything)) return;
  std::vector<String> texts;
  for (const ReplicaDataset& dataset : datasets) {
    texts.push_back(Format("%s (layer %d, rows: %s)", dataset.datasetName, dataset.layerId,
                           TextOf(queryOptions, static_cast<int32_t>(dataset.rows))));
  }
  LogTrace(kGenerateDatasetsForReplication, "ReplicaDatasets: %s", Join(texts, ", "));
}

}  // namespace

void ReplicaDatasets::AddReplicaDataset(const GraphicFeatureLayer& layer, const DatasetChoice& choice) {
  ITable* const table = layer.source.table;
  ReplicaDataset dataset{.layerId = layer.id,
                         .datasetId = table->Id(),
                         .datasetType = table->Type(),
                         .layerName = layer.name,
                         .datasetName = table->Name(),
                         .rows = choice.rows,
                         .useGeometry = choice.useGeometry,
                         .includeRelated = choice.includeRelated,
                         .hasAttachments = layer.attachments.hasAttachments && m_options.returnAttachments};
  // Comes before the dataset joins the list, so a refused condition leaves no half-filled entry
  // behind.
  RestrictToLayer(layer, choice.where, dataset);
  m_description.datasets.push_back(std::move(dataset));
  AddAttachments(layer);
}

void ReplicaDatasets::AddAttachments(const GraphicFeatureLayer& layer) {
  // A direction alone can call for the tables. With `returnAttachments` false and a one-way
  // direction they are added, while the `hasAttachments` of the layer's dataset stays false.
  const bool isWanted = m_options.returnAttachments || m_options.attachments != AttachmentsSyncDirection::None;
  if (!layer.attachments.hasAttachments || !isWanted) return;
  if (!layer.attachments.relatedByGlobalId && !allowObjectIdLinks) {
    Fail(LogAndRefuse(E_FAIL, kGenerateDatasetsForReplication, "ObjectID-based attachments are not supported."));
  }
  const ComPtr<ITable> files = layer.attachments.manager->GetTable();
  const ComPtr<IRelationshipClass> link = layer.attachments.manager->GetRelationship();
  // Two layers may show the same table. If layers 2 and 5 do, layer 2 brings the files and the
  // link, and layer 5 stops here.
  if (Has(link->Id())) return;

  m_description.datasets.push_back(DependentDataset(files, layer.id, false));
  m_description.datasets.back().isAttachmentTable = true;
  LogTrace(kGenerateDatasetsForReplication, "Added attachment table: %s for layerId: %d to replica datasets.",
           files->Name(), layer.id);
  m_description.datasets.push_back(DependentDataset(link, layer.id, true));
  LogTrace(kGenerateDatasetsForReplication, "Added attachment relationship: %s datasets.", link->Name());
}

// Goes once through the datasets present at the start. The links that it appends lie beyond
// `count` and are not searched for relations of their own.
void ReplicaDatasets::AddRelationships() {
  // By position, since the list grows.
  for (size_t i = 0, count = m_description.datasets.size(); i < count; ++i) {
    const GraphicFeatureLayer* layer = LayerShowing(m_service, m_description.datasets[i]);
    // Datasets that no layer shows, such as those that only come along, have no relations to
    // follow.
    if (!layer) continue;
    for (const RelateInfo& relation : layer->relations) {
      // The flag is handed over by value. A reference into the list would dangle once
      // AddRelationship appends to it.
      AddRelationship(*layer, relation, m_description.datasets[i].includeRelated);
    }
  }
}

void ReplicaDatasets::AddRelationship(const GraphicFeatureLayer& layer, const RelateInfo& relation,
                                      bool includeRelated) {
  const ComPtr<IRelationshipClass> link = layer.source.workspace->OpenRelationshipClass(relation.className);
  // Comes before the test of both ends, so a link by object id is refused even if its origin is
  // not taken.
  if (!allowObjectIdLinks) RefuseObjectIdLink(link);
  // Followed from the destination only, so that a link between two taken tables is not added from
  // both sides. The destination is the layer at hand, which leaves the origin to look up. The last
  // test catches a link that is already there, for instance through a second layer of the same
  // table.
  if (relation.role != Role::Destination || !Has(link->Relationship().origin) || Has(link->Id())) return;

  // The id stays -1 when `relation.tableId` names no published layer. Otherwise the link takes
  // that layer's id, fields and limits, with no condition from the client.
  ReplicaDataset dataset = DependentDataset(link, -1, includeRelated);
  dataset.layerName = relation.name;
  if (const GraphicFeatureLayer* published = m_service.layers.GetLayer(relation.tableId)) {
    dataset.layerId = published->id;
    RestrictToLayer(*published, {}, dataset);
  }
  LogTrace(kGenerateDatasetsForReplication, "Added relationship: %s with layerId: %d to datasets.", link->Name(),
           dataset.layerId);
  m_description.datasets.push_back(std::move(dataset));
}

bool ReplicaDatasets::Has(int32_t datasetId) const {
  // Compares ids of datasets, not of layers: several layers can stand for one dataset.
  return std::ranges::count(m_description.datasets, datasetId, &ReplicaDataset::datasetId) > 0;
}

std::vector<int32_t> ReplicaDatasets::LayerIds() const {
  std::vector<int32_t> ids;
  for (const ReplicaDataset& dataset : m_description.datasets) {
    if (LayerShowing(m_service, dataset)) ids.push_back(dataset.layerId);
  }
  return ids;
}

std::vector<int32_t> GenerateDatasetsForReplication(const GraphicOrvane& service,
                                                    const ZRNSyncRESTParameters& parameters,
                                                    ReplicaDescription& description, ReplicaOptions& options) {
  const std::vector<int32_t> wanted = ListLayers(service, parameters, description.data);
  // Must run before the layers are added. ReplicaDatasets holds the options by reference and reads
  // them for each layer.
  ChooseAttachments(parameters, options);

  ReplicaDatasets datasets(service, options, description);
  // Set before the first layer, because AddAttachments already reads it.
  datasets.allowObjectIdLinks = !IsGeodatabase(parameters.dataFormat) && !IsJSON(parameters.dataFormat);
  for (const int32_t id : wanted) {
    if (const OrvaneControllerLayer* controller = service.layers.GetControllerLayer(id)) {
      AddControllerReplicaDataset(*controller, parameters.dataFormat, description);
    } else {
      AddLayer(service, parameters, description.data, id, datasets);
    }
  }
  AddUtilityNetworkDatasets(service, datasets, description);
  if (parameters.syncModel != SyncModel::None) {
    // An extract is not synchronised and needs no registration. The ids are gathered here before
    // the relationship classes join the datasets.
    description.registration = FindSharedRegistration(service, datasets.LayerIds());
  }
  datasets.AddRelationships();
  TraceDatasets(description.datasets);
  return datasets.LayerIds();
}

std::vector<String> ChooseFields(const ZRNSyncRESTParameters& parameters, const GraphicFeatureLayer& layer) {
  const auto named = parameters.layerQueryFields.find(std::to_string(layer.id));
  std::vector<String> names;
  for (const Field& field : layer.fields.published) {
    // Ids and shape are kept even if the client did not name them, as rows could not be told apart
    // or placed without them.
    const bool isKey =
        field.type == FieldType::OID || field.type == FieldType::Geometry || field.type == FieldType::GlobalID;
    // Published OBJECTID, NAME, CITY and SHAPE with only NAME asked for give OBJECTID, NAME and
    // SHAPE. The order is that of the layer, and a name that it does not publish has no effect.
    if (isKey || named == parameters.layerQueryFields.end() || named->second.contains(field.name)) {
      names.push_back(field.name);
    }
  }
  return names;
}

String GetFieldsToInclude(const ZRNSyncRESTParameters& parameters, const GraphicFeatureLayer& layer) {
  std::vector<String> names = ChooseFields(parameters, layer);
  // Quoted one by one before joining, so that a comma or blank within a name is not read as a
  // separator.
  for (String& name : names) name = QuoteName(name);
  return Join(names, ",");
}

}  // namespace orvane
