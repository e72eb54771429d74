/*
 * Connects templates, which are stored by dataset, with a service, which shows layers. The
 * constructor goes through the layers once and fills maps in both directions, and the lookups and
 * the checks of fields read them. The contexts for definitions carry callbacks into this object
 * and into the service's relationships, so a context must not outlive the manager. The functions
 * at the end decide from the current caller who may see or change a stored template.
 */
#include "templates/template_manager.h"

#include "base/caller.h"
#include "base/markup.h"
#include "geodatabase/tracking.h"
#include "layer/query_preparation.h"
#include "service/graphic_orvane.h"

namespace orvane {

SharedTemplateManager::SharedTemplateManager(GraphicOrvane& service) : service(service) {
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    const Guid& dataset = layer->source.table->CatalogId();
    // Keeps the null GUID out of both maps. LayersOf relies on it: a template without a dataset is
    // looked up as the null GUID and must find nothing.
    if (dataset == kNullGuid) continue;
    layerDatasets[id] = dataset;
    // Several layers can show one dataset. A set is created together with its first id, so none is
    // ever empty, and WithTransformation can take the first element.
    m_datasetLayers[dataset].insert(id);
  }
}

const std::set<int32_t>* SharedTemplateManager::LayersOf(const std::optional<Guid>& dataset) const {
  const auto found = m_datasetLayers.find(dataset.value_or(kNullGuid));
  return found == m_datasetLayers.end() ? nullptr : &found->second;
}

Guid SharedTemplateManager::DatasetOf(int32_t layerId) const {
  const auto found = layerDatasets.find(layerId);
  return found == layerDatasets.end() ? kNullGuid : found->second;
}

bool SharedTemplateManager::ScreenInput(String* text) const {
  // Text that is safe or not screened stays as it is. Unsafe text is either refused or encoded in
  // place with success, so a caller must go on with the text it gets back.
  if (!service.settings.xssPreventionEnabled || IsSafeText(*text)) return true;
  if (service.settings.xssRejectInvalidInput) return false;
  *text = EncodeMarkup(*text);
  return true;
}

String SharedTemplateManager::ScreenedOutput(const std::optional<String>& text) const {
  const bool screens = service.settings.xssPreventionEnabled && !service.settings.xssValidateInputOnly;
  return screens ? EncodeMarkup(text.value_or("")) : text.value_or("");
}

bool SharedTemplateManager::IsTrusted(const Guid& dataset, std::string_view field) const {
  const std::set<int32_t>* ids = LayersOf(dataset);
  // A field is trusted only if all layers of the dataset trust it, since its value can be reached
  // through each of them; IsPublished is content with one layer. For an unknown dataset both say
  // no.
  return ids && std::ranges::all_of(*ids, [&](int32_t id) {
           const LayerProtection& protection = service.layers.GetLayer(id)->protection;
           return protection.allFieldsTrusted || protection.trustedFields.contains(ToUpper(field));
         });
}

bool SharedTemplateManager::IsPublished(const Guid& dataset, std::string_view field) const {
  const std::set<int32_t>* ids = LayersOf(dataset);
  const auto isNamed = [&](const Field& published) { return EqualNoCase(published.name, field); };
  return ids && std::ranges::any_of(*ids, [&](int32_t id) {
           return std::ranges::any_of(service.layers.GetLayer(id)->fields.published, isNamed);
         });
}

DefinitionContext SharedTemplateManager::Context(ISpatialReference* reference, TextScreen screen) const {
  // The lambdas capture this reference, which stands for the service's registry and not for a
  // local object, so they stay valid after the return.
  const RelationshipRegistry& relationships = service.relationships;
  return {.workspace = service.data.workspace,
          .reference = reference,
          .screen = std::move(screen),
          .isPublished = std::bind_front(&SharedTemplateManager::IsPublished, this),
          .relationshipClassOf =
              [&relationships](int32_t id) {
                const RelationshipEntry* entry = relationships.Find(id);
                return entry ? entry->relationship->CatalogId() : kNullGuid;
              },
          .relationshipIdOf = [&relationships](const Guid& guid) { return relationships.FindByCatalogId(guid); }};
}

DefinitionContext SharedTemplateManager::ForInput() const {
  return Context(service.info.spatialReference, [this](const Guid& dataset, std::string_view field, String* text) {
    return IsTrusted(dataset, field) || ScreenInput(text);
  });
}

DefinitionContext SharedTemplateManager::ForOutput(ISpatialReference* reference) const {
  return Context(reference, [this](const Guid& dataset, std::string_view field, String* text) {
    // Unlike input, output is never refused; at worst it is encoded.
    if (!IsTrusted(dataset, field)) *text = ScreenedOutput(*text);
    return true;
  });
}

ComPtr<ISpatialReference> SharedTemplateManager::WithTransformation(ComPtr<ISpatialReference> client,
                                                                    const SharedTemplate& of) const {
  // The dataset must be one that the service shows, because the result of LayersOf is
  // dereferenced. The layer with the lowest id stands for it.
  SetupGeoTransformation(*service.layers.GetLayer(*LayersOf(of.dataset)->begin()), nullptr, client);
  return client;
}

bool MayChange(const SharedTemplate& stored) {
  const Caller& caller = CurrentCaller();
  return caller.isOwner || IsAnonymous(stored.user.value_or("")) || EqualNoCase(*stored.user, caller.user);
}

bool MaySee(const SharedTemplate& stored) {
  // A template without a status counts as protected.
  return stored.status.value_or(TemplateStatus::Protected) == TemplateStatus::Protected || MayChange(stored);
}

String GuidSetToText(std::span<const Guid> guids) {
  constexpr size_t kMostShown = 10;
  std::vector<String> texts;
  // Taking more elements than the span has is undefined, so the count is capped. With eleven ids,
  // ten are written and "..." follows.
  for (const Guid& guid : guids.first(std::min(guids.size(), kMostShown))) texts.push_back(GuidText(guid));
  return Join(texts, ",") + (guids.size() > kMostShown ? "..." : "");
}

}  // namespace orvane
