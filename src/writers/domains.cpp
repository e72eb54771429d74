/*
 * Lists the domains that a layer's published fields and subtypes use, through a set of names that
 * callers pass on from one layer to the next.
 */
#include "writers/domains.h"

#include "geodatabase/dates.h"
#include "geodatabase/json_requests.h"
#include "layer/fields.h"

namespace orvane {

namespace {

void AppendOnce(const DomainPtr& domain, std::set<String>& written, IJSONArray* domains) {
  // The insert both tests and records the name, so a second domain of the same name is dropped
  // even if its content differs.
  if (domain && written.insert(domain->name).second) WriteDomain(*domain, domains->AddObject());
}

}  // namespace

void WriteDomains(const GraphicFeatureLayer& layer, std::set<String>& written, IJSONArray* domains) {
  const TableInfoPtr table = InUtc(layer.source.table->Info(), layer.time.dates);
  for (const Field& field : table->fields) {
    if (FindPropertyInfo(layer, field.name)) AppendOnce(field.domain, written, domains);
  }
  for (const Subtype& subtype : table->subtypes) {
    for (const auto& [position, domain] : subtype.domains) {
      if (FindPropertyInfo(layer, table->fields[position].name)) AppendOnce(domain, written, domains);
    }
  }
}

}  // namespace orvane
