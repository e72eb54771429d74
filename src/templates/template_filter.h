#pragma once

#include "templates/template_manager.h"
#include "templates/template_parameters.h"

namespace orvane {

// The answer of a query, without definitions: the templates that meet its criteria and that the caller may see, as far
// as they and all that they refer to lie in the allowed layers. E_INVALIDARG without ids and without a known layer.
std::vector<SharedTemplate> FilterTemplates(const SharedTemplateManager& manager,
                                            const ShareTemplatesRestParameters& parameters);

}  // namespace orvane
