/*
 * Answers questions about a host's configuration and fills the gaps in service definitions. Types
 * of extensions are found without regard to case, and CompleteDefinition then puts the host's own
 * spelling in place of the one given. Its steps build on each other: the name may come from the
 * absolute map path, and is checked only after that.
 */
#include "host/configuration.h"

#include <algorithm>

#include "base/files.h"
#include "base/text.h"
#include "base/url_text.h"
#include "com/class_table.h"

namespace kelvo {
namespace {

// The name stands in addresses and names folders below the state folder.
bool IsServiceName(std::string_view name) {
  const std::vector<String> parts = Split(name, "/", false, false);
  // "roads" and "city/roads" pass if SafeFileName would change none of their parts; "a/b/c" has
  // one part too many.
  return (parts.size() == 1 || parts.size() == 2) && IsUtf8(name) &&
         std::all_of(parts.begin(), parts.end(), [](const String& part) { return SafeFileName(part) == part; });
}

}  // namespace

const ExtensionDefinition* ServiceDefinition::FindExtension(std::string_view type) const {
  const auto found = std::find_if(extensions.begin(), extensions.end(),
                                  [&](const ExtensionDefinition& own) { return EqualNoCase(own.type, type); });
  return found == extensions.end() ? nullptr : &*found;
}

String HostConfiguration::Url(int32_t listeningPort) const {
  if (!publicUrl.empty()) return publicUrl;
  // These addresses mean all interfaces when listening, but a client cannot use them as a
  // destination.
  String name = address == "0.0.0.0" || address == "::" ? "localhost" : address;
  // The colons of an IPv6 address would run into that of the port, so "::1" becomes "[::1]".
  if (name.find(':') != String::npos) name = "[" + name + "]";
  return Format("%s://%s:%d", certificate.empty() ? "http" : "https", name, listeningPort);
}

path HostConfiguration::StateFolder() const {
  return std::filesystem::absolute(state.empty() ? DataFolder() : path(state));
}

const ExtensionType* HostConfiguration::FindType(std::string_view name) const {
  const auto found = std::find_if(extensionTypes.begin(), extensionTypes.end(),
                                  [&](const ExtensionType& type) { return EqualNoCase(type.name, name); });
  return found == extensionTypes.end() ? nullptr : &*found;
}

String OutputUrlPath(std::string_view service) { return "/output/" + PercentEncode(service, "/") + "/"; }

String ServiceUrlPath(std::string_view service, std::string_view type) {
  return "/rest/services/" + PercentEncode(service, "/") + "/" + PercentEncode(type);
}

String ServiceNameOf(std::string_view mapPath) {
  path file = std::filesystem::absolute(mapPath).lexically_normal();
  // A path that ends in a slash, as a folder may, has no file name; its parent path is the same
  // folder without the slash.
  if (!file.has_filename()) file = file.parent_path();
  file = file.stem();
  // "roads.map.json" is "roads.map" by now and loses its second ending too; "roads.gpkg" is
  // "roads" already.
  return (file.extension() == ".map" ? file.stem() : file).string();
}

ServiceDefinition CompleteDefinition(const HostConfiguration& host, ServiceDefinition definition) {
  if (definition.map.empty()) Fail(E_INVALIDARG, Format("The service '%s' has no map.", definition.name));
  definition.map = std::filesystem::absolute(definition.map).string();
  if (definition.name.empty()) definition.name = ServiceNameOf(definition.map);
  if (!IsServiceName(definition.name)) {
    Fail(E_INVALIDARG, Format("'%s' cannot be the name of a service, but '%s' could.", definition.name,
                              SafeFileName(definition.name)));
  }
  for (ExtensionDefinition& extension : definition.extensions) {
    const ExtensionType* type = host.FindType(extension.type);
    // FindExtension returns the first entry of a type, so a later entry of the same type finds
    // another than itself and is refused.
    if (!type || definition.FindExtension(extension.type) != &extension) {
      Fail(E_INVALIDARG, Format("The service '%s' names the extension '%s', which is %s.", definition.name,
                                extension.type, type ? "there already" : "unknown"));
    }
    extension.type = type->name;
    // Capabilities that were given as an empty text stay empty; the default is for those not given
    // at all.
    if (!extension.capabilities) extension.capabilities = type->capabilities;
  }
  return definition;
}

}  // namespace kelvo
