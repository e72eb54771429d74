/*
 * Shows a layer's rows to a sibling server under the limits that the feature service sets.
 * FindFeatureService decides whether the caller may see rows at all. VisibleRows then opens the
 * layer's view once and derives from it the filters that choose the rows and the writer that puts
 * them out, so both follow the same restriction and published fields.
 */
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

RowHook MakeHook(const GraphicOrvane* service, const LayerView& view) {
  // Without the feature service, or when it does not know the layer, the hook is built from the
  // view alone.
  const GraphicFeatureLayer* layer = service ? service->layers.GetLayer(view.layer->Info().id) : nullptr;
  if (!layer) return MakeResultHook(view, std::vector(view.published.begin(), view.published.end()));
  return MakeOutputHook(*layer, view.published);
}

// Adds the datum transformation that the map chooses.
void ChooseTransformation(IMapServer* server, ITable* table, ComPtr<ISpatialReference>* to) {
  AddTransformation(server->GetMap()->Transformations(), table->GetSpatialReference(), nullptr, to);
}

}  // namespace

// It is the feature service that tells the map whose rows may be seen, so one that has not started shows nothing.
ComPtr<IUnknown> FindFeatureService(IMapServer* map, bool toQuery) {
  const ServiceDefinition* definition = RequestScope::Service();
  const ExtensionDefinition* extension = definition ? definition->FindExtension(kFeatureServiceType) : nullptr;
  const auto siblings = query<IServerExtensionLookup>(map);
  // Null here means that the service has no such extension or the map cannot look one up, which is
  // no error.
  if (!extension || !siblings) return nullptr;
  ComPtr<IUnknown> service;
  ThrowIfFailed(siblings->FindExtension(kFeatureServiceType, service.Out()));
  const bool isOpen = service && (!toQuery || HasCapability(extension->capabilities.value_or(""), "Query"));
  // The owner passes even when the extension has not started, so the result may still be null.
  // With `toQuery` false, a started extension is enough for anyone.
  if (!isOpen && !CurrentCaller().isOwner) Fail(E_OPERATION_NOT_ENABLED, "The rows of this service cannot be queried.");
  return service;
}

VisibleRows::VisibleRows(IMapServer* map, int32_t layerId, ISpatialReference* outputReference) {
  // Comes before the view is opened, so a refused caller gets no further.
  const ComPtr<IUnknown> service = FindFeatureService(map);
  m_view = OpenLayerView(map, layerId, {}, -1);
  m_hook = MakeHook(dynamic_cast<const GraphicOrvane*>(service.Get()), m_view);
  const TableInfoPtr info = m_view.table->Info();
  // A table without a shape keeps the default format and no output reference, even if one was
  // passed.
  if (info->shape < 0) return;
  m_format.shape.curves = true;
  m_format.shape.z = info->fields[info->shape].hasZ;
  m_format.shape.m = info->fields[info->shape].hasM;
  m_outputReference = outputReference;
  // Works on the member, since the call may replace the reference it is given.
  if (outputReference) ChooseTransformation(map, m_view.table, &m_outputReference);
}

QueryFilter VisibleRows::Filter() const {
  std::vector<String> names;
  // Fields are listed by name, so that hidden ones are not even read.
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
