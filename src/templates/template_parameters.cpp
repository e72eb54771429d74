#include "templates/template_parameters.h"

#include <utility>

#include "base/markup.h"
#include "json/vocabulary.h"
#include "templates/template_manager.h"

namespace orvane {
namespace {

using Parameters = ShareTemplatesRestParameters;

template <auto member>
HRESULT Ids(Parameters& parameters, std::string_view key) {
  const HRESULT read = Plain<member>(parameters, key);
  const bool hasNegative = std::ranges::any_of(parameters.*member, [](int64_t id) { return id < 0; });
  return hasNegative ? S_FALSE : read;
}

HRESULT ReadTags(Parameters& parameters, std::string_view key) {
  if (const HRESULT read = Plain<&Parameters::tags>(parameters, key); read != S_OK) return read;
  const std::vector<String> tags = std::exchange(parameters.tags, {});
  for (size_t i = 0; i < tags.size(); ++i) {
    if (!IsSafeText(tags[i])) {
      LogTrace("ShareTemplatesRestParameters::ReadParameters", "Dropping tag: %d as it is XSS unsafe", i);
    } else if (!tags[i].empty()) {
      parameters.tags.push_back(tags[i]);
    }
  }
  return S_OK;
}

// "featureEncoding" is not among them: a definition is the same JSON text in both encodings.
constexpr ParameterKey<Parameters> kListKeys[] = {
    {"ids", Ids<&Parameters::ids>},
    {c_outSR, Plain<&Parameters::outSR>},
};
constexpr ParameterKey<Parameters> kQueryKeys[] = {
    {c_layers, Ids<&Parameters::layers>},
    {"templateIds", Ids<&Parameters::templateIds>},
    {kTags, ReadTags},
    {"returnVisibleTemplatesOnly", Plain<&Parameters::returnVisibleTemplatesOnly>},
    {"restrictTemplatesToReferencedLayers", Plain<&Parameters::restrictTemplatesToReferencedLayers>},
};
constexpr ParameterKey<Parameters> kUpdateKeys[] = {{"sharedTemplates", Plain<&Parameters::sharedTemplates>}};
constexpr ParameterKey<Parameters> kUseGlobalIds[] = {{"useGlobalIds", Plain<&Parameters::useGlobalIds>}};
constexpr auto kAddKeys = Joined(kUpdateKeys, kUseGlobalIds);
// Clients know the key in two spellings.
constexpr ParameterKey<Parameters> kDeleteKeys[] = {
    {"globalids", Plain<&Parameters::globalIds>},
    {c_globalIds, Plain<&Parameters::globalIds>},
};

HRESULT RefuseValue(IJSONObject* json, std::string_view key) {
  constexpr size_t kMostShown = 100;
  const String text = Member<String>(json, key).value_or("");
  const bool isShown = text.size() <= kMostShown;
  return RefuseRequest(E_FAIL, Message(Msg::InvalidParameterValue, key, isShown ? EncodeMarkup(text) : "..."));
}

// Passed over, a member of another type would make an update say success and change nothing.
template <class T>
HRESULT ReadMember(IJSONObject* json, std::string_view key, std::optional<T>* value) {
  *value = Member<T>(json, key);
  return *value || !IsGiven(json, key) ? S_OK : RefuseValue(json, key);
}

template <class Code>
HRESULT ReadWord(IJSONObject* json, std::string_view key, CodeTable words, std::optional<Code>* value) {
  if (!IsGiven(json, key)) return S_OK;
  const auto code = CodeOfNoCase(words, Member<String>(json, key).value_or(""));
  if (!code) return RefuseValue(json, key);
  *value = static_cast<Code>(*code);
  return S_OK;
}

}  // namespace

constinit const ParameterTable<ShareTemplatesRestParameters> kTemplateListParameters = TableOf<kListKeys>,
                                                             kTemplateQueryParameters = TableOf<kQueryKeys>,
                                                             kTemplateAddParameters = TableOf<kAddKeys>,
                                                             kTemplateUpdateParameters = TableOf<kUpdateKeys>,
                                                             kTemplateDeleteParameters = TableOf<kDeleteKeys>;

HRESULT PopulateFromJSON(const SharedTemplateManager& manager, IJSONObject* json, RequestedTemplate* read) {
  SharedTemplate& row = read->row;
  if (const auto text = Member<String>(json, gGlobalId); text && Take(json, gGlobalId, &row.globalId) != S_OK) {
    return RefuseRequest(E_FAIL, Message(Msg::InvalidGuid, EncodeMarkup(*text)));
  }
  RETURN_IF_FAILED(ReadMember(json, c_name, &row.name));
  if (const auto tool = Member<String>(json, kDefaultTool)) row.defaultTool = GuidOf(*tool).value_or(kNullGuid);
  RETURN_IF_FAILED(ReadWord(json, c_type, templateTypes, &row.type));
  RETURN_IF_FAILED(ReadMember(json, c_layerId, &read->layerId));
  if (read->layerId) row.dataset = manager.DatasetOf(*read->layerId);
  RETURN_IF_FAILED(ReadMember(json, kSubtype, &row.subtype));
  RETURN_IF_FAILED(ReadMember(json, c_description, &row.description));
  RETURN_IF_FAILED(ReadMember(json, kTags, &row.tags));
  RETURN_IF_FAILED(ReadMember(json, kVisible, &row.visible));
  std::optional<String> picture;
  RETURN_IF_FAILED(ReadMember(json, kThumbnail, &picture));
  if (picture && Failed(DecodeBase64(*picture, &row.thumbnail.emplace()))) return RefuseValue(json, kThumbnail);
  RETURN_IF_FAILED(ReadWord(json, c_status, templateStatuses, &row.status));
  std::optional<ComPtr<IJSONObject>> definition;
  RETURN_IF_FAILED(ReadMember(json, kDefinition, &definition));
  read->definition = definition.value_or(nullptr);
  return S_OK;
}

}  // namespace orvane
