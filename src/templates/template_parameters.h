#pragma once

#include "geodatabase/templates.h"
#include "request/parameters.h"

// What clients send to the addresses below sharedTemplates.
namespace orvane {

class SharedTemplateManager;

inline constexpr char kTemplateId[] = "templateId", kDefaultTool[] = "defaultTool";
inline constexpr char kUserIdentity[] = "userIdentity", kSubtype[] = "subtype", kTags[] = "tags", kHash[] = "hash";
inline constexpr char kVisible[] = "visible", kThumbnail[] = "thumbnail", kDefinition[] = "definition";

struct ShareTemplatesRestParameters : ChangingParameters {
  std::vector<int64_t> ids, layers, templateIds;
  ComPtr<ISpatialReference> outSR;
  std::vector<String> tags;
  bool returnVisibleTemplatesOnly = false, restrictTemplatesToReferencedLayers = false, useGlobalIds = false;
  ComPtr<IJSONArray> sharedTemplates;
  // Not checked yet.
  std::vector<String> globalIds;
};
extern const ParameterTable<ShareTemplatesRestParameters> kTemplateListParameters, kTemplateQueryParameters,
    kTemplateAddParameters, kTemplateUpdateParameters, kTemplateDeleteParameters;

// One element of an add or update. Only what the request gave is engaged.
struct RequestedTemplate {
  SharedTemplate row;
  std::optional<int32_t> layerId;
  ComPtr<IJSONObject> definition;
};

RequestedTemplate PopulateFromJSON(const SharedTemplateManager& manager, IJSONObject* json);

}  // namespace orvane
