/*
 * Answers a query for shared templates in two stages, a search and a narrowing down. The search
 * collects candidates by dataset or id and drops those that the caller may not see or did not ask
 * for. The steps after it record what each candidate refers to, in which dataset a referred
 * template lies, and which datasets are allowed. The last stage reads these records to keep or
 * drop each candidate, so the order in Run is fixed: the second record is built from the first,
 * and the verdict needs all three. The object serves one call and keeps references to the manager
 * and the parameters, which must outlive it.
 */
#include "templates/template_filter.h"

#include "base/deadline.h"

namespace orvane {
namespace {

constexpr char kSearch[] = "TemplateFilter::GetTemplatesIdsSatisfyingLayerRestrictionAndQueryCriteria";
constexpr char kAllowed[] = "TemplateFilter::GetAllowedTemplates";
constexpr char kDestination[] = "TemplateFilter::IsDestinationValid";

// The list is only built when the line is written.
void TraceList(std::string_view method, const char* format, const auto& items, const auto& textOf) {
  if (!WillLog(kLogEverything)) return;
  std::vector<String> texts;
  for (const auto& item : items) texts.push_back(textOf(item));
  LogTrace(method, format, Join(texts, ", "));
}

// One hit is enough, and it is a search for a part of the text without regard to case: a template
// tagged "Roads,Water" is found by "water" and also by "oad".
bool HasAnyTag(const SharedTemplate& candidate, std::span<const String> tags) {
  const String own = ToUpper(candidate.tags.value_or(""));
  return tags.empty() || std::ranges::any_of(tags, [&](auto& tag) { return own.find(ToUpper(tag)) != String::npos; });
}

class TemplateFilter {
 public:
  TemplateFilter(const SharedTemplateManager& manager, const ShareTemplatesRestParameters& parameters)
      : m_manager(manager), m_parameters(parameters) {}

  std::vector<SharedTemplate> Run() {
    std::vector<SharedTemplate> found = FindCandidates();
    GetDestinationsGuids(found);
    AugmentTemplateToDatasetsMap();
    GetDatasetGuidsForLayers();
    std::erase_if(found, [&](const SharedTemplate& candidate) { return !IsAllowed(candidate); });
    return found;
  }

 private:
  std::vector<SharedTemplate> FindCandidates() const;
  void GetDestinationsGuids(std::span<const SharedTemplate> candidates);
  void AugmentTemplateToDatasetsMap();
  void GetDatasetGuidsForLayers();
  bool IsAllowed(const SharedTemplate& candidate) const;
  bool IsDestinationValid(const SharedTemplate& of, const Guid& destination) const;

  const SharedTemplateManager& m_manager;
  const ShareTemplatesRestParameters& m_parameters;
  // By the global id of the candidate. The ids listed can be those of templates or of datasets,
  // and a candidate that refers to neither has no entry.
  std::map<Guid, std::vector<Guid>> m_destinations;
  // Of the templates that candidates refer to.
  std::map<Guid, Guid> m_datasetOfTemplate;
  std::set<Guid> m_validDatasets;
};

std::vector<SharedTemplate> TemplateFilter::FindCandidates() const {
  std::vector<Guid> datasets;
  for (const int64_t id : m_parameters.layers) {
    // Ids are 64 bits wide in the request. One that does not fit is treated as an unknown layer,
    // since a plain cast would turn 4294967297 into layer 1.
    const Guid dataset = std::in_range<int32_t>(id) ? m_manager.DatasetOf(static_cast<int32_t>(id)) : kNullGuid;
    if (dataset == kNullGuid) LogTrace(kSearch, "Skipping invalid layer Id: %d from the input list.", id);
    if (dataset != kNullGuid) datasets.push_back(dataset);
  }
  IdSet ids;
  ids.AddAll(m_parameters.templateIds);
  // Unknown layers are gone by now, so a request that names nothing but such layers is refused
  // here too, and the search never runs without a criterion.
  if (ids.IsEmpty() && datasets.empty()) {
    constexpr char kText[] = "Invalid request. 'Query' requires either 'templateIds' or 'layers' list.";
    LogTrace(kSearch, kText);
    Fail(E_INVALIDARG, kText);
  }
  std::vector<SharedTemplate> candidates = m_manager.store.Search(datasets, ids, TemplateStore::Definitions::Left);
  std::erase_if(candidates, [&](const SharedTemplate& found) {
    // A client can send millions of tags.
    return IsPastDeadline() || !MaySee(found) || !HasAnyTag(found, m_parameters.tags) ||
           (m_parameters.returnVisibleTemplatesOnly && found.visible != true);
  });
  // After the deadline the predicate above drops all the remaining candidates without comparing
  // tags. The list may then be too short, so this check has to stand between the filter and its
  // first use.
  CheckDeadline();
  TraceList(
      "TemplateFilter::PopulateTemplateGlobalIdsToDataseGuidMap",
      "Templates under consideration <templateId, templateGlobalId, datasetGuid>: [%s].", candidates,
      [](auto& found) { return Format("<%d, %s, %s>", found.id, found.globalId, found.dataset.value_or(kNullGuid)); });
  return candidates;
}

void TemplateFilter::GetDestinationsGuids(std::span<const SharedTemplate> candidates) {
  std::vector<Guid> origins;
  for (const SharedTemplate& candidate : candidates) origins.push_back(candidate.globalId);
  const std::vector<TemplateReference> references =
      m_manager.store.FindReferences(TemplateStore::Side::Origin, origins);
  for (const auto& [kind, origin, destination] : references) {
    // The id of a relationship class would fail IsDestinationValid unless it were an allowed
    // dataset as well, and would take its template with it.
    if (kind != TemplateReference::Kind::RelationshipClass) m_destinations[origin].push_back(destination);
  }
  TraceList("TemplateFilter::GetDestinationsGuids", "Origin and destinations: [%s].", m_destinations,
            [](auto& entry) { return Format("<%s: [%s]>", entry.first, GuidSetToText(entry.second)); });
}

void TemplateFilter::AugmentTemplateToDatasetsMap() {
  std::vector<Guid> named;
  for (const auto& [origin, destinations] : m_destinations) {
    named.insert(named.end(), destinations.begin(), destinations.end());
  }
  // All destinations are looked up together, whatever their kind. The id of a dataset finds no
  // template and gets no entry, while a template stored without a dataset gets one with the null
  // GUID; IsDestinationValid tells the cases apart by that.
  const std::vector<SharedTemplate> found = m_manager.store.Find(named);
  for (const SharedTemplate& used : found) m_datasetOfTemplate[used.globalId] = used.dataset.value_or(kNullGuid);
  TraceList("TemplateFilter::AugmentTemplateToDatasetsMap",
            "DatasetsForTemplates [<templateGlobalId, datasetGuid>,..]: [%s].", m_datasetOfTemplate,
            [](auto& entry) { return Format("<%s, %s>", entry.first, entry.second); });
}

void TemplateFilter::GetDatasetGuidsForLayers() {
  std::map<int32_t, Guid> layers = m_manager.layerDatasets;
  // Without the restriction all layers of the service count, and the list has only chosen the
  // candidates. Take a preset on layer 0 that uses a template on layer 2, with another dataset: a
  // query for layer 0 returns it, and with the restriction drops it. An empty list restricts
  // nothing, or a query by template ids alone would lose everything.
  if (m_parameters.restrictTemplatesToReferencedLayers && !m_parameters.layers.empty()) {
    std::erase_if(layers, [&](auto& layer) { return std::ranges::count(m_parameters.layers, layer.first) == 0; });
  }
  for (const auto& [id, dataset] : layers) m_validDatasets.insert(dataset);
  TraceList("TemplateFilter::GetDatasetGuidsForLayers",
            "Templates for these <layerId, datasetGuid> will be returned: [%s].", layers,
            [](auto& layer) { return Format("<%d, %s>", layer.first, layer.second); });
}

// The template's own dataset is tested first, then what it refers to. One bad destination is
// enough to drop it, and the test stops there, so the log may not name the others.
bool TemplateFilter::IsAllowed(const SharedTemplate& candidate) const {
  const auto tell = [&](bool isAllowed, const char* format) {
    LogTrace(kAllowed, format, candidate.id, candidate.globalId, candidate.dataset.value_or(kNullGuid));
    return isAllowed;
  };
  if (!candidate.dataset) {
    return tell(false,
                "Template id: %d GlobalId: %s does not have an entry in the templateToDatasets map, skipping it.");
  }
  if (!m_validDatasets.contains(*candidate.dataset)) {
    return tell(false, "Template id: %d GlobalId: %s's Dataset: %s is not in valid datasets, skipping it.");
  }
  const auto found = m_destinations.find(candidate.globalId);
  if (found == m_destinations.end()) {
    return tell(true, "Template id: %d GlobalId: %s has no destinations, adding it to results.");
  }
  if (!std::ranges::all_of(found->second, [&](const Guid& used) { return IsDestinationValid(candidate, used); })) {
    return tell(false,
                "Template id: %d GlobalId %s has destination(s), at least one of them is not in valid, skipping it.");
  }
  return tell(true,
              "Template id: %d GlobalId %s contains destination(s) that are in valid datasets, adding it to results.");
}

bool TemplateFilter::IsDestinationValid(const SharedTemplate& of, const Guid& destination) const {
  const auto tell = [&](const char* what) {
    LogTrace(kDestination, "Template id: %d GlobalId %s' Destination: %s %s", of.id, of.globalId, destination, what);
  };
  const auto used = m_datasetOfTemplate.find(destination);
  if (used == m_datasetOfTemplate.end()) {
    const bool isValid = m_validDatasets.contains(destination);
    tell("does not have an entry in the templateGuidToDatasetGuidMap.");
    tell(isValid ? "is an allowed dataset." : "is not an allowed dataset.");
    return isValid;
  }
  // The manager takes no layer without a catalogue id, so the null GUID is never in the allowed
  // set. A template without a dataset therefore falls through to the refusal, and the branch below
  // only picks the text for the log.
  if (m_validDatasets.contains(used->second)) return true;
  if (used->second == kNullGuid) {
    LogTrace(kDestination, "Template id: %d GlobalId %s' has an empty destination Template.", of.id, of.globalId);
  } else {
    tell("is not in a a valid dataset, skipping it.");
  }
  return false;
}

}  // namespace

std::vector<SharedTemplate> FilterTemplates(const SharedTemplateManager& manager,
                                            const ShareTemplatesRestParameters& parameters) {
  return TemplateFilter(manager, parameters).Run();
}

}  // namespace orvane
