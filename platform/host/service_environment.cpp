/*
 * Puts together the named values that a request runs with, from what the caller asked, the host's
 * public address and the facts of the service. The capability checks read the comma-joined lists
 * of the definitions, word by word and without regard to case.
 */
#include "host/service_environment.h"

#include <algorithm>

#include "base/text.h"
#include "host/environment.h"
#include "host/state/databases.h"
#include "json/vocabulary.h"

namespace kelvo {
namespace {

void Set(IPropertySet* set, std::string_view name, const Variant& value) {
  ThrowIfFailed(set->SetProperty(name, value));
}

// Several webhooks may name the same event, which is listed once, where it first appeared: "a,b"
// and "b,c" give "a,b,c".
String EventsOfAll(const std::vector<WebhookDefinition>& webhooks) {
  std::vector<String> events;
  for (const WebhookDefinition& webhook : webhooks) {
    for (String& event : Split(webhook.events, ",")) {
      if (std::find(events.begin(), events.end(), event) == events.end()) events.push_back(std::move(event));
    }
  }
  return Join(events, ",");
}

// All others let their callers change the data.
constexpr std::string_view kReadingCapabilities[] = {"Query",        "Extract",        "Uploads",   "Editing",
                                                     "Sync",         "ChangeTracking", "lockInfos", "versionInfos",
                                                     "startReading", "stopReading",    "conflicts", "differences"};

}  // namespace

ComPtr<IPropertySet> MakePropertySet(const Settings& settings) {
  ComPtr<IPropertySet> set;
  ThrowIfFailed(CreatePropertySet(set.Out()));
  for (const auto& [name, value] : settings) Set(set, name, value);
  return set;
}

ComPtr<IPropertySet> MakeServiceEnvironment(const HostConfiguration& host, const ServiceDefinition& service,
                                            IPropertySet* asked) {
  const ComPtr<IPropertySet> environment = MakePropertySet({});
  if (asked) {
    // The caller's values go in first, so that the facts of the service, set below, replace them
    // where the names clash.
    for (const NamedValue& item : asked->Items()) Set(environment, item.name, item.value);
  }
  // Without a public address, a context URL that the caller gave stays in force.
  if (!host.publicUrl.empty()) Set(environment, c_requestContextUrl, host.publicUrl);
  Set(environment, kServiceNameKey, service.name);
  if (!service.webhooks.empty()) {
    Set(environment, c_QVWebhookEvents, EventsOfAll(service.webhooks));
    Set(environment, c_queueId, service.name);
    Set(environment, c_queueConnection, HostDatabaseFile(host).string());
  }
  return environment;
}

bool HasCapability(std::string_view capabilities, std::string_view word) {
  const std::vector<String> words = Split(capabilities, ",");
  return std::any_of(words.begin(), words.end(), [&](const String& own) { return EqualNoCase(own, word); });
}

bool TakesEdits(const ExtensionDefinition& extension) {
  // A word outside the reading list counts as one that changes data, even if nobody knows it:
  // "Query,Sync" gives false, "Query,Create" gives true.
  return std::ranges::any_of(Split(extension.capabilities.value_or(""), ","), [](const String& word) {
    return std::ranges::none_of(kReadingCapabilities, [&](std::string_view own) { return EqualNoCase(own, word); });
  });
}

}  // namespace kelvo
