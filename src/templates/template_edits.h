#pragma once

#include "templates/template_manager.h"
#include "templates/template_parameters.h"

// Adding, changing and deleting shared templates. Each is one unit of work, and checks under the write lock.
namespace orvane {

// A group or a preset consists of its definition.
void ValidateDefinitionNotEmpty(const RequestedTemplate& wanted);

// Feature templates first, then presets, then groups, since the later refer to the earlier; the result is in that
// order.
std::vector<SharedTemplate> CreateEditingTemplates(const SharedTemplateManager& manager,
                                                   std::vector<RequestedTemplate> wanted);
// Type and owner stay, and so does the dataset while the service shows it.
std::vector<SharedTemplate> UpdateEditingTemplates(const SharedTemplateManager& manager,
                                                   std::vector<RequestedTemplate> wanted);
// Refuses a template that another one needs, unless that goes too.
void DeleteEditingTemplates(const SharedTemplateManager& manager, std::span<const Guid> globalIds);

}  // namespace orvane
