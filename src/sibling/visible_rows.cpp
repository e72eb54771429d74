#include "sibling/visible_rows.h"

#include "base/caller.h"
#include "base/quoting.h"
#include "geometry/projection.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/service_environment.h"
#include "layer/output_encoding.h"
#include "service/graphic_orvane.h"
#include "sibling/rights.h"

namespace orvane {
namespace {

constexpr char kFeatureServiceType[] = "Orvane";

HRESULT MakeHook(const GraphicOrvane* service, const LayerView& view, RowHook* hook) {
  const GraphicFeatureLayer* layer = service ? service->layers.GetLayer(view.layer->Info().id) : nullptr;
  if (!layer) return MakeResultHook(view, std::vector(view.published.begin(), view.published.end()), hook);
  ComPtr<ITimeReference> utc;
  RETURN_IF_FAILED(CreateTimeReference("UTC", utc.Out()));
  return MakeOutputHook(*layer, view.published, utc, hook);
}

HRESULT ChooseTransformation(IMapServer* server, ITable* table, ComPtr<ISpatialReference>* to) {
  ComPtr<IMap> map;
  ComPtr<ISpatialReference> from;
  std::vector<ComPtr<IGeoTransformation>> ofMap;
  RETURN_IF_FAILED(server->GetMap(map.Out()));
  RETURN_IF_FAILED(map->GetTransformations(&ofMap));
  RETURN_IF_FAILED(table->GetSpatialReference(from.Out()));
  return AddTransformation(ofMap, from, nullptr, to);
}

}  // namespace

// It is the feature service that tells the map whose rows may be seen, so one that has not started shows nothing.
HRESULT FindFeatureService(IMapServer* map, IUnknown** service) {
  const ServiceDefinition* definition = RequestScope::Service();
  const ExtensionDefinition* extension = definition ? definition->FindExtension(kFeatureServiceType) : nullptr;
  const auto siblings = query<IServerExtensionLookup>(map);
  *service = nullptr;
  if (!extension || !siblings) return S_OK;
  RETURN_IF_FAILED(siblings->FindExtension(kFeatureServiceType, service));
  if (CurrentCaller().isOwner || (*service && HasCapability(extension->capabilities.value_or(""), "Query")))
    return S_OK;
  return Refuse(E_OPERATION_NOT_ENABLED, "The rows of this service cannot be queried.");
}

HRESULT VisibleRows::Open(IMapServer* map, int32_t layerId, ISpatialReference* outputReference) {
  ComPtr<IUnknown> service;
  RETURN_IF_FAILED(FindFeatureService(map, service.Out()));
  RETURN_IF_FAILED(OpenLayerView(map, layerId, {}, -1, &m_view));
  RETURN_IF_FAILED(MakeHook(dynamic_cast<const GraphicOrvane*>(service.Get()), m_view, &m_hook));
  const TableInfoPtr info = m_view.table->Info();
  if (info->shape < 0) return S_OK;
  m_format.shape.curves = true;
  m_format.shape.z = info->fields[info->shape].hasZ;
  m_format.shape.m = info->fields[info->shape].hasM;
  m_outputReference = outputReference;
  return outputReference ? ChooseTransformation(map, m_view.table, &m_outputReference) : S_OK;
}

QueryFilter VisibleRows::Filter() const {
  std::vector<String> names;
  for (const Field& field : m_view.published) names.push_back(QuoteName(field.name));
  return {.where = m_view.restriction,
          .dates = m_view.dates,
          .subFields = Join(names, ","),
          .outputReference = m_outputReference};
}

QueryFilter VisibleRows::IdFilter() const {
  const TableInfoPtr info = m_view.table->Info();
  return {.where = m_view.restriction, .subFields = QuoteName(info->fields[info->objectId].name)};
}

FeatureJSON VisibleRows::FeatureWriter(JSONWriter& writer) const {
  return {writer, m_view.published, m_format, m_hook};
}

}  // namespace orvane
