#pragma once

#include "base/property_set.h"
#include "host/configuration.h"

// Puts together the environment of a request to one service.
namespace kelvo {

// A new environment: what `asked` (which may be null) says of the request, and the facts of the service.
ComPtr<IPropertySet> MakeServiceEnvironment(const HostConfiguration& host, const ServiceDefinition& service,
                                            IPropertySet* asked);

ComPtr<IPropertySet> MakePropertySet(const Settings& settings);

// Whether the words, joined by commas, hold that one.
bool HasCapability(std::string_view capabilities, std::string_view word);
// Whether any of its capabilities lets callers change the data.
bool TakesEdits(const ExtensionDefinition& extension);
// Whether it is a word for what an account may do.
bool IsPrivilege(std::string_view word);

}  // namespace kelvo
