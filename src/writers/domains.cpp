#include "writers/domains.h"

#include "geodatabase/json_requests.h"
#include "layer/fields.h"

namespace orvane {

namespace {

HRESULT AppendOnce(const DomainPtr& domain, std::set<String>* written, IJSONArray* domains) {
  if (!domain || !written->insert(domain->name).second) return S_OK;
  const ComPtr<IJSONObject> json = MakeJSONObject();
  RETURN_IF_FAILED(WriteDomain(*domain, json));
  return domains->Add(json);
}

}  // namespace

HRESULT WriteDomains(const GraphicFeatureLayer& layer, std::set<String>* written, IJSONArray* domains) {
  const TableInfoPtr table = layer.source.table->Info();
  for (const Field& field : table->fields) {
    if (FindPropertyInfo(layer, field.name)) RETURN_IF_FAILED(AppendOnce(field.domain, written, domains));
  }
  for (const Subtype& subtype : table->subtypes) {
    for (const auto& [position, domain] : subtype.domains) {
      if (FindPropertyInfo(layer, table->fields[position].name)) RETURN_IF_FAILED(AppendOnce(domain, written, domains));
    }
  }
  return S_OK;
}

}  // namespace orvane
