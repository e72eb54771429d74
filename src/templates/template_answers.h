#pragma once

#include "host/routes.h"
#include "templates/template_manager.h"

// Shared templates as clients read them.
namespace orvane {

// The columns of the table under the names of the answers, and the encodings.
void AnswerTemplateFields(const SharedTemplateManager& manager, RestResponse& response);

// As JSON or PBF, as the request asks, each with its definition where that was read. Only a listing has a `reference`,
// which it names and brings the shapes into.
void AnswerTemplates(const SharedTemplateManager& manager, std::span<const SharedTemplate> templates,
                     ISpatialReference* reference, RestCall& call);

// [{"templateId", "globalId", "hash"}]
void WriteTemplateResults(std::span<const SharedTemplate> templates, RestResponse& response);

}  // namespace orvane
