#pragma once

#include "templates/template_manager.h"
#include "templates/template_parameters.h"

// Adding, changing and deleting shared templates. Each is one unit of work, and checks under the write lock.
namespace orvane {

// A group or a preset consists of its definition.
HRESULT ValidateDefinitionNotEmpty(const RequestedTemplate& wanted);

// Feature templates first, then presets, then groups, since the later refer to the earlier; `stored` is in that order.
HRESULT CreateEditingTemplates(const SharedTemplateManager& manager, std::vector<RequestedTemplate> wanted,
                               std::vector<SharedTemplate>* stored);
// Type and owner stay, and so does the dataset while the service shows it.
HRESULT UpdateEditingTemplates(const SharedTemplateManager& manager, std::vector<RequestedTemplate> wanted,
                               std::vector<SharedTemplate>* stored);
// Refuses a template that another one needs, unless that goes too.
HRESULT DeleteEditingTemplates(const SharedTemplateManager& manager, std::span<const Guid> globalIds);

}  // namespace orvane
