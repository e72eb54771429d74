#pragma once

#include "base/property_set.h"
#include "host/configuration.h"
#include "host/rest.h"

// From the token of a request to its account and rights.
namespace kelvo {

// The account of that token, for an empty one that of anonymous callers. A wrong token is answered with 401.
const Account& Identify(const HostConfiguration& host, std::string_view token, RestResponse& refusal);

bool MayUse(const Account& account, const ServiceDefinition& service);

// Whatever the service allows.
bool MayOnlyRead(const Account& account, const ServiceDefinition& service);

// Tells the environment who asks.
void DescribeCaller(const Account& account, const ServiceDefinition& service, IPropertySet* environment);

// A sentence for the start: who may edit the service.
String TellEditors(const HostConfiguration& host, const ServiceDefinition& service);

}  // namespace kelvo
