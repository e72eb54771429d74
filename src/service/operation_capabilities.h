#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "module/platform.h"

// Which capabilities allow which operation.
namespace orvane {

enum class OperationCapabilityCode : int32_t {
  Query,
  Editing,
  Create,
  Update,
  Delete,
  AddAttachment,
  Sync,
  Metadata,
  Extract,
  Append,
  SharedTemplateEditing,
};

// The codes of a SOAP method, REST operation or resource word, of which one must be allowed; case counts. Empty for a
// name that is no request of the service.
std::span<const OperationCapabilityCode> FindOperationCapabilities(std::string_view operation);

// Only operations with such a code run on a workspace that is served read-only.
bool IsReadOnly(OperationCapabilityCode code);

}  // namespace orvane
