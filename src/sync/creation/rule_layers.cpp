#include "sync/creation/rule_layers.h"

#include <algorithm>
#include <set>

#include "geodatabase/rule_expressions.h"
#include "module/logged_step.h"
#include "service/graphic_orvane.h"
#include "sync/replica_layers.h"

namespace orvane {
namespace {

constexpr char kGetLayersReferencedInAttributeRules[] =
    "AttributeRulesExpansionHelper::GetLayersReferencedInAttributeRules";

void AddLayersOfRule(const GraphicOrvane& service, int32_t layerId, const Fields& fields, const AttributeRule& rule,
                     std::set<int32_t>& read) {
  LogTrace(kGetLayersReferencedInAttributeRules, "Expand layers by parsing expression for attribute rule: '%s'.",
           rule.name);
  const ExpressionPtr expression =
      Logged([&] { return ParseRule(rule, fields); }, kGetLayersReferencedInAttributeRules,
             "For layerId: '%d' and attribute rule: '%s', failed to parse expression.", layerId, rule.name);
  if (!expression) return;
  for (const String& table : expression->UsedClasses()) {
    const GraphicFeatureLayer* other = FindLayerOfTable(service, table);
    if (!other) {
      LogError(kGetLayersReferencedInAttributeRules,
               "Attribute rule expansion failed. Attribute rule: '%s' in layerID: '%d' references feature class "
               "outside the scope of the service.",
               rule.name, layerId);
      Fail(E_FAIL, MessageFormat(Msg::RuleLayersMissing));
    }
    read.insert(other->id);
  }
}

std::set<int32_t> GetLayersReferencedInAttributeRules(const GraphicOrvane& service, int32_t id, SyncDataOptions data) {
  std::set<int32_t> read;
  if (service.layers.GetControllerLayer(id)) {
    LogTrace(kGetLayersReferencedInAttributeRules,
             "Controller layer detected. Skip attribute rule expansion for layer Id: '%d'.", id);
    return read;
  }
  const GraphicFeatureLayer* layer = service.layers.GetLayer(id);
  if (!layer) {
    Fail(LogAndRefuse(E_INVALIDARG, kGetLayersReferencedInAttributeRules,
                      "Failed to process attribute rules expansion for layerId: '%d'", id));
  }
  LogTrace(kGetLayersReferencedInAttributeRules, "Check layer '%d' for attribute rules expansion.", id);
  const TableInfoPtr info = layer->source.table->Info();
  for (const AttributeRule& rule : info->rules) {
    if (TravelsWith(rule, data)) {
      AddLayersOfRule(service, id, info->fields, rule, read);
    } else {
      LogTrace(kGetLayersReferencedInAttributeRules,
               "Skip attribute rule: '%s', as it is one of the unsupported types.", rule.name);
    }
  }
  if (read.empty()) return read;
  std::vector<String> texts;
  for (const int32_t other : read) texts.push_back(std::to_string(other));
  LogTrace(kGetLayersReferencedInAttributeRules, "Result of layer Id: '%d' expansion. Layers referenced: '%s'", id,
           Join(texts, ", "));
  return read;
}

// A second layer on the same table would have the replica refused.
bool ListsTableOf(const GraphicOrvane& service, std::span<const int32_t> ids, int32_t id) {
  return std::ranges::any_of(ids, [&](int32_t listed) {
    const GraphicFeatureLayer* layer = service.layers.GetLayer(listed);
    return layer && layer->source.table->IsSame(service.layers.GetLayer(id)->source.table);
  });
}

}  // namespace

void AddLayersOfAttributeRules(const GraphicOrvane& service, SyncDataOptions data, std::vector<int32_t>& layerIds) {
  if (!data.Has(SyncDataOptions::AttributeRules)) return;
  std::vector<int32_t> ids = layerIds;
  for (size_t next = 0; next < ids.size(); ++next) {
    for (const int32_t id : GetLayersReferencedInAttributeRules(service, ids[next], data)) {
      if (!ListsTableOf(service, ids, id)) ids.push_back(id);
    }
  }
  layerIds = std::move(ids);
}

}  // namespace orvane
