/*
 * Says which keys each operation on shared templates takes and turns one element of an add or
 * update into a row. The tables pair a key with a reader that fills one member of the parameters,
 * and the add table is the update table with one key more. PopulateFromJSON engages only what the
 * element gave, resolves its layer to a dataset through the manager, and stops at the first member
 * it must refuse. A value from the client is encoded before a refusal repeats it.
 */
#include "templates/template_parameters.h"

#include <utility>

#include "base/markup.h"
#include "json/vocabulary.h"
#include "templates/template_manager.h"

namespace orvane {
namespace {

using Parameters = ShareTemplatesRestParameters;

template <auto member>
bool Ids(Parameters& parameters, std::string_view key) {
  // One negative id makes the whole list unreadable. An empty list passes.
  return Plain<member>(parameters, key) && std::ranges::all_of(parameters.*member, [](int64_t id) { return id >= 0; });
}

bool ReadTags(Parameters& parameters, std::string_view key) {
  if (!Plain<&Parameters::tags>(parameters, key)) return false;
  // The list is taken out and refilled, so an unsafe tag is dropped alone and the request goes on.
  // Empty tags go too, because the search would find an empty text in every template and the
  // filter would have no effect. If no tag is left, the query runs as if none had been given.
  const std::vector<String> tags = std::exchange(parameters.tags, {});
  for (size_t i = 0; i < tags.size(); ++i) {
    if (!IsSafeText(tags[i])) {
      LogTrace("ShareTemplatesRestParameters::ReadParameters", "Dropping tag: %d as it is XSS unsafe", i);
    } else if (!tags[i].empty()) {
      parameters.tags.push_back(tags[i]);
    }
  }
  return true;
}

// "featureEncoding" is not among them: a definition is the same JSON text in both encodings.
constexpr ParameterKey<Parameters> kListKeys[] = {
    {"ids", Ids<&Parameters::ids>},
    {c_outSR, Plain<&Parameters::outSR>},
    kOtherKey<Parameters>,
};
constexpr ParameterKey<Parameters> kQueryKeys[] = {
    {c_layers, Ids<&Parameters::layers>},
    {"templateIds", Ids<&Parameters::templateIds>},
    {kTags, ReadTags},
    {"returnVisibleTemplatesOnly", Plain<&Parameters::returnVisibleTemplatesOnly>},
    {"restrictTemplatesToReferencedLayers", Plain<&Parameters::restrictTemplatesToReferencedLayers>},
    kOtherKey<Parameters>,
};
// "layerIds" is not read, but it is no slip: the service tells it of each template, and that comes back.
constexpr ParameterName kTemplateNames[] = {
    {c_globalId},    {c_name},  {kDefaultTool}, {c_type},     {c_layerId}, {kSubtype},
    {c_description}, {kTags},   {kVisible},     {kThumbnail}, {c_status},  {kDefinition, kTemplateDefinitionNames},
    {c_layerIds},    {kAnyName}};
constexpr ParameterKey<Parameters> kUpdateKeys[] = {
    {"sharedTemplates", Plain<&Parameters::sharedTemplates>, Need::Exact, kTemplateNames}, kOtherKey<Parameters>};
constexpr ParameterKey<Parameters> kUseGlobalIds[] = {{"useGlobalIds", Plain<&Parameters::useGlobalIds>}};
// Only an add takes "useGlobalIds".
constexpr auto kAddKeys = Joined(kUpdateKeys, kUseGlobalIds);
// Clients know the key in two spellings.
constexpr ParameterKey<Parameters> kDeleteKeys[] = {
    {"globalids", Plain<&Parameters::globalIds>},
    {c_globalIds, Plain<&Parameters::globalIds>},
    kOtherKey<Parameters>,
};

[[noreturn]] void FailForValue(IJSONObject* json, std::string_view key) {
  constexpr size_t kMostShown = 100;
  const String text = Member<String>(json, key).value_or("");
  // The length is measured before encoding. A long value, such as a picture, is replaced by "..."
  // so that the answer does not send it back.
  const bool isShown = text.size() <= kMostShown;
  Fail(RefuseRequest(E_FAIL, Message(Msg::InvalidParameterValue, key, isShown ? EncodeMarkup(text) : "...")));
}

// Passed over, a member of another type would make an update say success and change nothing.
template <class T>
std::optional<T> ReadMember(IJSONObject* json, std::string_view key) {
  std::optional<T> value = Member<T>(json, key);
  // An absent member is no error and leaves the result empty, which tells an update to keep what
  // is stored.
  if (!value && IsGiven(json, key)) FailForValue(json, key);
  return value;
}

template <class Code>
std::optional<Code> ReadWord(IJSONObject* json, std::string_view key, CodeTable words) {
  if (!IsGiven(json, key)) return std::nullopt;
  // Case is ignored. A member that is no text is looked up as an empty one.
  const auto code = CodeOfNoCase(words, Member<String>(json, key).value_or(""));
  if (!code) FailForValue(json, key);
  return static_cast<Code>(*code);
}

}  // namespace

constinit const ParameterTable<ShareTemplatesRestParameters> kTemplateListParameters = TableOf<kListKeys>,
                                                             kTemplateQueryParameters = TableOf<kQueryKeys>,
                                                             kTemplateAddParameters = TableOf<kAddKeys>,
                                                             kTemplateUpdateParameters = TableOf<kUpdateKeys>,
                                                             kTemplateDeleteParameters = TableOf<kDeleteKeys>;

RequestedTemplate PopulateFromJSON(const SharedTemplateManager& manager, IJSONObject* json) {
  RequestedTemplate read;
  SharedTemplate& row = read.row;
  // An absent id passes and leaves the row's id as it was; only a text that cannot be taken as a
  // GUID is refused.
  if (const auto text = Member<String>(json, c_globalId); text && !Take(json, c_globalId, &row.globalId)) {
    Fail(RefuseRequest(E_FAIL, Message(Msg::InvalidGuid, EncodeMarkup(*text))));
  }
  row.name = ReadMember<String>(json, c_name);
  if (const auto tool = ReadMember<String>(json, kDefaultTool)) {
    if (!GuidOf(*tool) && IsGiven(json, kDefaultTool)) FailForValue(json, kDefaultTool);
    // The field is engaged even with the null GUID, which differs from a tool that was not sent.
    row.defaultTool = GuidOf(*tool).value_or(kNullGuid);
  }
  row.type = ReadWord<TemplateType>(json, c_type, templateTypes);
  read.layerId = ReadMember<int32_t>(json, c_layerId);
  // An unknown layer gives an engaged null GUID, so it can still be told from a request without a
  // layer.
  if (read.layerId) row.dataset = manager.DatasetOf(*read.layerId);
  row.subtype = ReadMember<int32_t>(json, kSubtype);
  row.description = ReadMember<String>(json, c_description);
  row.tags = ReadMember<String>(json, kTags);
  row.visible = ReadMember<bool>(json, kVisible);
  const auto picture = ReadMember<String>(json, kThumbnail);
  if (picture) row.thumbnail = DecodeBase64(*picture);
  // Looking at both values tells a picture that cannot be decoded from one that was not sent.
  if (picture && !row.thumbnail) FailForValue(json, kThumbnail);
  row.status = ReadWord<TemplateStatus>(json, c_status, templateStatuses);
  read.definition = ReadMember<ComPtr<IJSONObject>>(json, kDefinition).value_or(nullptr);
  return read;
}

}  // namespace orvane
