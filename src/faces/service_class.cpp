#include "com/error_info.h"
#include "faces/com_edits.h"
#include "faces/com_queries.h"
#include "faces/com_values.h"
#include "faces/interfaces.h"
#include "faces/layer_object.h"
#include "faces/packages/package_changes.h"
#include "faces/packages/replication.h"
#include "faces/packages/replication_interface.h"
#include "faces/service_info.h"
#include "faces/soap.h"
#include "module/log.h"
#include "query/popups.h"
#include "query/service_edits.h"
#include "rest/authorization.h"
#include "rest/layer_resources.h"
#include "routes/routes.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

using Text = std::string_view;

constexpr char kRestMethod[] = "GraphicOrvane::HandleRESTRequest";

void LogRequest(const RestRequest& request) {
  if (!WillLog(kLogSummary)) return;
  LogTrace(kRestMethod, "Starting of the method.");
  if (request.input.size() <= std::string_view("{}").size()) return;
  const String path =
      request.operation.empty() ? String(request.resource) : Format("%s/%s", request.resource, request.operation);
  ComPtr<IJSONObject> input;
  if (Failed(ParseJSON(request.input, input.Out()))) ClearErrorInfo();
  LogDetail(path, "%s ## inputJSON = %s", kRestMethod, input ? RedactedText(input) : "(not JSON)");
  LogDetail(path, "%s ## requestProperties = %s", kRestMethod, RedactedText(request.properties));
}

// What a host creates: the service's state with all its doors. No method here does more than call one function.
class FeatureService final
    : public ComObject<GraphicOrvane, IGraphicOrvane, IGraphicOrvane2, IGraphicOrvane3, IGraphicOrvaneImpl,
                       IGraphicOrvaneReplication, IOrvaneReturnServiceEdits> {
 public:
  FeatureService() : ComObject(Routes(), AuthorizeRoute) {}

  const ClassIdentity& Identity() const noexcept override { return kGraphicOrvaneClass; }
  ComPtr<GraphicFeatureLayer> MakeLayer(OrvaneLayerType type) override { return Make<LayerObject>(type); }

  HRESULT HandleRESTRequest(const RestRequest& request, RestResponse* response) noexcept override {
    return Guarded([&] {
      LogRequest(request);
      return ServerObjectBase::HandleRESTRequest(request, response);
    });
  }
  HRESULT HandleMessage(Text capabilities, const SoapMessage& request, SoapMessage* response) override {
    return response ? Guarded([&] { DispatchMessage(*this, capabilities, request, *response); }) : E_POINTER;
  }

  // IGraphicOrvane.
  HRESULT Add(int32_t layer, IDataObjects* features, IEditResults** results) noexcept override {
    return Add({}, layer, features, false, results);
  }
  HRESULT AddAttachments(int32_t layer, IAttachmentArray* attachments, IEditResults** results) noexcept override {
    return AddAttachments({}, layer, attachments, false, results);
  }
  HRESULT ApplyEdits(ITableEdits* edits, ITableEditResults** results) noexcept override {
    return ApplyEdits({}, edits, false, results);
  }
  HRESULT Delete(int32_t layer, Text where, IQueryFilter* filter) noexcept override {
    return Delete({}, layer, where, false, filter);
  }
  HRESULT DeleteAttachments(int32_t layer, ILongArray* ids, IEditResults** results) noexcept override {
    return DeleteAttachments({}, layer, ids, false, results);
  }
  HRESULT DeleteByID(int32_t layer, ILongArray* ids, IEditResults** results) noexcept override {
    return DeleteByID({}, layer, ids, false, results);
  }
  HRESULT GetCount(int32_t layer, Text where, IQueryFilter* filter, int32_t* count) noexcept override {
    return GetCount({}, layer, where, filter, count);
  }
  HRESULT GetLayers(IGraphicFeatureLayers** result) noexcept override {
    return Produce(result, [&] { return orvane::GetLayers(*this); });
  }
  HRESULT GetServiceObjectCount(IZRNTableDescriptions* tables, IGeometry* geometry, int32_t* count) noexcept override {
    return GetServiceObjectCount({}, tables, geometry, count);
  }
  HRESULT GetTables(bool ignoreLayers, IDataObjectTables** tables) noexcept override {
    return Produce(tables, [&] { return orvane::GetTables(*this, ignoreLayers); });
  }
  HRESULT Query(int32_t layer, Text where, IQueryFilter* filter, IServiceDataOptions* options,
                IServiceData** result) noexcept override {
    return Query({}, layer, where, filter, 0.0, options, result);
  }
  HRESULT QueryAttachmentData(int32_t layer, ILongArray* ids, TransportType transport,
                              IAttachmentArray** result) noexcept override {
    return QueryAttachmentData({}, layer, ids, transport, result);
  }
  HRESULT QueryAttachmentInfos(int32_t layer, ILongArray* ids, IAttachmentArray** result) noexcept override {
    return QueryAttachmentInfos({}, layer, ids, result);
  }
  HRESULT QueryFromService(IZRNTableDescriptions* tables, IGeometry* geometry, ISpatialReference* outSR,
                           ITimeReference* outTR, IServiceDataOptions* options,
                           IServiceData** result) noexcept override {
    return QueryFromService({}, tables, geometry, outSR, outTR, 0.0, options, result);
  }
  HRESULT QueryIDs(int32_t layer, Text where, IQueryFilter* filter, ILongArray** ids) noexcept override {
    return QueryIDs({}, layer, where, filter, ids);
  }
  HRESULT QueryHTMLPopups(int32_t layer, ILongArray* ids, IStringArray** popups) noexcept override {
    return QueryHTMLPopups({}, layer, ids, popups);
  }
  HRESULT QueryRelatedObjects(int32_t layer, ILongArray* ids, int32_t relationship, Text where, Text fields,
                              bool grouped, ISpatialReference* outSR, ITimeReference* outTR,
                              IServiceDataOptions* options, IServiceData** result) noexcept override {
    return QueryRelatedObjects({}, layer, ids, relationship, where, fields, grouped, outSR, outTR, 0.0, options,
                               result);
  }
  HRESULT Update(int32_t layer, IDataObjects* updates, IEditResults** results) noexcept override {
    return Update({}, layer, updates, false, results);
  }
  HRESULT UpdateAttachments(int32_t layer, IAttachmentArray* attachments, IEditResults** results) noexcept override {
    return UpdateAttachments({}, layer, attachments, false, results);
  }

  // IGraphicOrvane2.
  HRESULT Add(Text version, int32_t layer, IDataObjects* features, bool rollback,
              IEditResults** results) noexcept override {
    return Produce(results, [&](auto* out) {
      return orvane::Add(*this, {version, rollback}, layer, ValueOf(features), out);
    });
  }
  HRESULT AddAttachments(Text version, int32_t layer, IAttachmentArray* attachments, bool rollback,
                         IEditResults** results) noexcept override {
    return Produce(results, [&](auto* out) {
      return orvane::AddAttachments(*this, {version, rollback}, layer, AttachmentsOf(attachments), out);
    });
  }
  HRESULT ApplyEdits(Text version, ITableEdits* edits, bool rollback, ITableEditResults** results) noexcept override {
    return Produce(results, [&](auto* out) {
      return orvane::ApplyEdits(*this, {version, rollback}, std::nullopt, ValueOf(edits), out);
    });
  }
  HRESULT Delete(Text version, int32_t layer, Text where, bool rollback, IQueryFilter* filter) noexcept override {
    return Guarded([&] { return orvane::Delete(*this, {version, rollback}, layer, where, filter); });
  }
  HRESULT DeleteAttachments(Text version, int32_t layer, ILongArray* ids, bool rollback,
                            IEditResults** results) noexcept override {
    return Produce(results, [&](auto* out) {
      return orvane::DeleteAttachments(*this, {version, rollback}, layer, IdsOf(ids), out);
    });
  }
  HRESULT DeleteByID(Text version, int32_t layer, ILongArray* ids, bool rollback,
                     IEditResults** results) noexcept override {
    return Produce(results, [&](auto* out) {
      return orvane::DeleteByID(*this, {version, rollback}, layer, IdsOf(ids), out);
    });
  }
  HRESULT GetCount(Text version, int32_t layer, Text where, IQueryFilter* filter, int32_t* count) noexcept override {
    int64_t wide = 0;
    RETURN_IF_FAILED(GetCount(version, layer, where, filter, &wide));
    return Narrow(wide, count);
  }
  HRESULT GetServerInfo(IOrvaneInfo** result) noexcept override {
    return GuardedOut(result, [&] { return orvane::GetServerInfo(*this); });
  }
  HRESULT GetServiceObjectCount(Text version, IZRNTableDescriptions* tables, IGeometry* geometry,
                                int32_t* count) noexcept override {
    int64_t wide = 0;
    RETURN_IF_FAILED(GetServiceObjectCount(version, tables, geometry, &wide));
    return Narrow(wide, count);
  }
  HRESULT Query(Text version, int32_t layer, Text where, IQueryFilter* filter, double offset,
                IServiceDataOptions* options, IServiceData** result) noexcept override {
    bool exceeded = false;
    return Query(version, layer, where, filter, {.maxAllowableOffset = offset}, options, &exceeded, result);
  }
  HRESULT QueryAttachmentData(Text version, int32_t layer, ILongArray* ids, TransportType transport,
                              IAttachmentArray** result) noexcept override {
    return GuardedOut(result,
                      [&] { return orvane::QueryAttachmentData(*this, version, layer, IdsOf(ids), transport); });
  }
  HRESULT QueryAttachmentInfos(Text version, int32_t layer, ILongArray* ids,
                               IAttachmentArray** result) noexcept override {
    return GuardedOut(result, [&] { return orvane::QueryAttachmentInfos(*this, version, layer, IdsOf(ids)); });
  }
  HRESULT QueryFromService(Text version, IZRNTableDescriptions* tables, IGeometry* geometry, ISpatialReference* outSR,
                           ITimeReference*, double offset, IServiceDataOptions* options,
                           IServiceData** result) noexcept override {
    return Produce(result, [&] {
      return orvane::QueryFromService(*this, version, ValueOf(tables), geometry, outSR, offset, ValueOf(options));
    });
  }
  HRESULT QueryIDs(Text version, int32_t layer, Text where, IQueryFilter* filter, ILongArray** ids) noexcept override {
    return ListIds({version, layer, where, filter}, ids);
  }
  HRESULT QueryHTMLPopups(Text version, int32_t layer, ILongArray* ids, IStringArray** popups) noexcept override {
    return GuardedOut(popups, [&] { return orvane::QueryHTMLPopups(*this, version, layer, &Required(ids)); });
  }
  HRESULT QueryRelatedObjects(Text version, int32_t layer, ILongArray* ids, int32_t relationship, Text where,
                              Text fields, bool grouped, ISpatialReference* outSR, ITimeReference* outTR, double offset,
                              IServiceDataOptions* options, IServiceData** result) noexcept override {
    return Produce(result, [&] {
      return orvane::QueryRelatedObjects(
          *this, {version, layer, IdsOf(ids), relationship, where, fields, grouped, outSR, outTR, offset},
          ValueOf(options));
    });
  }
  HRESULT Update(Text version, int32_t layer, IDataObjects* updates, bool rollback,
                 IEditResults** results) noexcept override {
    return Produce(results, [&](auto* out) {
      return orvane::Update(*this, {version, rollback}, layer, ValueOf(updates), out);
    });
  }
  HRESULT UpdateAttachments(Text version, int32_t layer, IAttachmentArray* attachments, bool rollback,
                            IEditResults** results) noexcept override {
    return Produce(results, [&](auto* out) {
      return orvane::UpdateAttachments(*this, {version, rollback}, layer, AttachmentsOf(attachments), out);
    });
  }

  // IGraphicOrvane3.
  HRESULT DeleteAttachments(Text version, int32_t layer, ILongLongArray* ids, bool rollback,
                            IEditResults** results) noexcept override {
    return Produce(results, [&](auto* out) {
      return orvane::DeleteAttachments(*this, {version, rollback}, layer, IdsOf(ids), out);
    });
  }
  HRESULT DeleteByID(Text version, int32_t layer, ILongLongArray* ids, bool rollback,
                     IEditResults** results) noexcept override {
    return Produce(results, [&](auto* out) {
      return orvane::DeleteByID(*this, {version, rollback}, layer, IdsOf(ids), out);
    });
  }
  HRESULT QueryAttachmentData(Text version, int32_t layer, ILongLongArray* ids, TransportType transport,
                              IAttachmentArray** result) noexcept override {
    return GuardedOut(result,
                      [&] { return orvane::QueryAttachmentData(*this, version, layer, IdsOf(ids), transport); });
  }
  HRESULT QueryAttachmentInfos(Text version, int32_t layer, ILongLongArray* ids,
                               IAttachmentArray** result) noexcept override {
    return GuardedOut(result, [&] { return orvane::QueryAttachmentInfos(*this, version, layer, IdsOf(ids)); });
  }
  HRESULT QueryIDs(Text version, int32_t layer, Text where, IQueryFilter* filter,
                   ILongLongArray** ids) noexcept override {
    return ListIds({version, layer, where, filter}, ids);
  }
  HRESULT QueryHTMLPopups(Text version, int32_t layer, ILongLongArray* ids, IStringArray** popups) noexcept override {
    ComPtr<ILongArray> narrow;
    RETURN_IF_FAILED(Guarded([&] { return MakeIdList(IdsOf(ids), narrow.Out()); }));
    return QueryHTMLPopups(version, layer, narrow.Get(), popups);
  }
  HRESULT QueryRelatedObjects(Text version, int32_t layer, ILongLongArray* ids, int32_t relationship, Text where,
                              Text fields, bool grouped, ISpatialReference* outSR, ITimeReference* outTR, double offset,
                              IServiceDataOptions* options, IServiceData** result) noexcept override {
    return Produce(result, [&] {
      return orvane::QueryRelatedObjects(
          *this, {version, layer, IdsOf(ids), relationship, where, fields, grouped, outSR, outTR, offset},
          ValueOf(options));
    });
  }
  HRESULT GetCount(Text version, int32_t layer, Text where, IQueryFilter* filter, int64_t* count) noexcept override {
    return GuardedOut(count, [&] { return orvane::GetCount(*this, {version, layer, where, filter}); });
  }
  HRESULT GetServiceObjectCount(Text version, IZRNTableDescriptions* tables, IGeometry* geometry,
                                int64_t* count) noexcept override {
    return GuardedOut(count, [&] { return orvane::GetServiceObjectCount(*this, version, ValueOf(tables), geometry); });
  }

  // IGraphicOrvaneImpl.
  HRESULT QueryResourceJSON(Text name, Text capabilities, String* json) noexcept override {
    return QueryResourceJSON2(name, false, capabilities, json);
  }
  HRESULT QueryResourceJSON2(Text name, bool summary, Text capabilities, String* json) noexcept override {
    if (!json) return E_POINTER;
    if (name.empty()) return S_FALSE;
    return Guarded([&] {
      if (auto found = orvane::QueryResourceJSON(*this, name, summary, capabilities)) *json = std::move(*found);
    });
  }
  HRESULT Query(Text version, int32_t layer, Text where, IQueryFilter* filter, const ComShapeOptions& shapes,
                IServiceDataOptions* options, bool* exceeded, IServiceData** result) noexcept override {
    if (!exceeded) return E_POINTER;
    return Produce(result, [&] {
      return orvane::Query(*this, {version, layer, where, filter}, shapes, ValueOf(options), exceeded);
    });
  }
  HRESULT get_ExifInfoEnabled(bool* enabled) noexcept override {
    if (!enabled) return E_POINTER;
    *enabled = settings.exifInfoEnabled;
    return S_OK;
  }

  // IGraphicOrvaneReplication.
  HRESULT CreateReplica(Text name, IZRNReplicaDescription* description, IValueObject<ReplicaOptions>* options,
                        IValueObject<ExportOptions>* form, GeoDataTransport transport,
                        IValueObject<GeoData>** package) noexcept override {
    return Produce(package, [&](auto* out) {
      *out = orvane::CreateReplica(*this, {name, ValueOf(description), ValueOf(options), ValueOf(form), transport});
      return S_OK;
    });
  }
  HRESULT get_Replicas(IValueObject<std::vector<Replica>>** replicas) noexcept override {
    return Produce(replicas, [&](auto* out) {
      *out = GetReplicas(*this);
      return S_OK;
    });
  }
  HRESULT UnregisterReplica(Text name) noexcept override {
    return Guarded([&] { return orvane::UnregisterReplica(*this, name); });
  }
  HRESULT ExportReplicaDataChanges(Text name, IValueObject<ExportOptions>* form, GeoDataTransport transport,
                                   IValueObject<GeoData>** changes) noexcept override {
    return Produce(changes, [&](auto* out) {
      *out = orvane::ExportReplicaDataChanges(*this, std::nullopt, name, ValueOf(form), transport, kZippedDataVersion);
      return S_OK;
    });
  }
  HRESULT ImportReplicaDataChanges(ReplicaImportSource source, ReconcilePolicy policy, IValueObject<GeoData>* changes,
                                   bool* hasConflicts) noexcept override {
    if (hasConflicts && source != ReplicaImportSource::DeltaFileGdb) return E_INVALIDARG;
    return GuardedOut(hasConflicts,
                      [&] { return orvane::ImportReplicaDataChanges(*this, std::nullopt, policy, ValueOf(changes)); });
  }
  HRESULT AlterReplica(IValueObject<Replica>* altered) noexcept override {
    return altered ? Guarded([&] { return orvane::AlterReplica(*this, altered->Value()); }) : E_POINTER;
  }

  // IOrvaneReturnServiceEdits.
  HRESULT GetMaxRecordCount(int32_t* count) noexcept override {
    return GuardedOut(count, [&] { return orvane::GetMaxRecordCount(*this); });
  }
  HRESULT FilterEditedDatasets(std::span<const ComPtr<IDataset>> edited,
                               std::vector<ComPtr<IDataset>>* published) noexcept override {
    if (!published) return E_POINTER;
    published->clear();
    return Guarded([&] {
      auto found = orvane::FilterEditedDatasets(*this, edited);
      if (found) *published = std::move(*found);
      return found ? S_OK : S_FALSE;
    });
  }
  HRESULT GetLayerIdOfDataset(IDataset* dataset, int32_t* id) noexcept override {
    if (!dataset || !id) return E_POINTER;
    *id = orvane::GetLayerIdOfDataset(*this, dataset);
    return *id < 0 ? S_FALSE : S_OK;
  }
  HRESULT GetEditedFeatures(IDataset* dataset, ISpatialReference* reference, int32_t* budget, bool* exceeded,
                            IJSONObject** features) noexcept override {
    return GetEditedFeatures2(dataset, reference, budget, exceeded, 0, features);
  }
  HRESULT GetEditedFeatures2(IDataset* dataset, ISpatialReference* reference, int32_t* budget, bool* exceeded,
                             int32_t multipatchOption, IJSONObject** features) noexcept override {
    if (!dataset || !budget || !exceeded || !features) return E_POINTER;
    return GuardedOut(features, [&] {
      return orvane::GetEditedFeatures(*this, dataset, reference, *budget, *exceeded, multipatchOption);
    });
  }

 private:
  template <class List>
  HRESULT ListIds(const ComQuery& query, List** list) noexcept {
    if (!list) return E_POINTER;
    *list = nullptr;
    return Guarded([&] { return MakeIdList(orvane::QueryIDs(*this, query), list); });
  }
};

constexpr ObjectMapEntry kClasses[] = {EntryOf<FeatureService>(kGraphicOrvaneClass)};
const ObjectMapRegistration kRegistration(kClasses);

}  // namespace
}  // namespace orvane
