#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string_view>
#include <vector>

#include "base/deadline.h"
#include "com/date.h"
#include "com/guid.h"
#include "host/deployment.h"

// What a host is told: its address, accounts and services.
namespace kelvo {

class IJSONObject;
class IMapServer;

// The type under which every service answers as a map service.
inline constexpr char kMapServerType[] = "MapServer";

// Every value is a text: true as "true", nested JSON as its JSON text.
using Settings = std::map<String, String>;

// Which class of which library serves a type of extension.
struct ExtensionType {
  String name;
  String library;  // Empty: the classes are in this process's class table.
  Guid classId;
  std::vector<Guid> factories;
  String capabilities;                  // For a service that names none.
  std::vector<Guid> scalableFactories;  // Told only of services that have `jsonProperties`.
  // For a service that names no extensions: whether its map is ready for this type, and for which capabilities. They
  // come as `capabilities` and may be changed. Without it the first type is always there, and no other.
  bool (*offer)(IMapServer* map, String* capabilities) = nullptr;
  Settings offeredProperties;  // For such a service too.
  // What the log and a 404 tell of a map that is not ready: the members of a plan that would make it so.
  String needs;
};

struct ExtensionDefinition {
  String type;
  std::optional<String> capabilities;
  Settings properties;
};

struct WebhookDefinition {
  String url;
  String events;
  String secret;
};

struct ServiceDefinition {
  String name;  // "name" or "folder/name"; empty: after the map's file.
  String map;   // A map definition, a GeoPackage or a geodatabase folder.
  // The map definition as it was when the service started, for instances and jobs that begin later.
  String mapDocument;
  Moment startedAt = 0;  // 0 outside of a container.
  String owner;
  bool isPublic = true;  // Else anonymous callers are refused.
  int32_t workers = 0;   // 0: as many as the host says.
  Settings properties;
  std::vector<ExtensionDefinition> extensions;  // Empty: the host's first type, and those that the map is ready for.
  std::vector<WebhookDefinition> webhooks;
  String inputFolder;
  String jsonProperties;

  const ExtensionDefinition* FindExtension(std::string_view type) const;
};

// An account with an empty name describes anonymous callers.
struct Account {
  String user;
  String tokenSha256;
  bool administrator = false;
  std::optional<String> privileges;  // Words joined by commas. None: the capabilities alone decide.
};

struct HostConfiguration {
  String address = "127.0.0.1";
  int32_t port = 8080;  // 0 takes a free one.
  String publicUrl;
  String certificate;  // PEM files; with them the door speaks TLS.
  String privateKey;
  String state;         // Empty: DataFolder().
  int32_t workers = 0;  // For each service; 0: one for each core.
  int32_t maxConnections = 4096;
  std::optional<int32_t> logLevel;
  int64_t maxUploadSize = 500'000'000;
  int64_t maxRequestSize = 32'000'000;               // Of all in a body that is no file.
  TimeLimits timeLimits = {.milliseconds = 60'000};  // Of one request.
  Deployment deployment;                             // The file says only whether it is federated.
  String portalUrl;
  Settings dataStores;
  std::vector<String> downloadHosts;
  std::vector<String> allowedOrigins;  // Empty: all may read, none may edit without a token.
  std::vector<Account> accounts;
  std::vector<ServiceDefinition> services;

  // These come from the program, not from the file.
  std::vector<ExtensionType> extensionTypes;
  std::vector<String> jobWorker;  // The command that calls RunJobs on the same state.
  int64_t workerWaitMilliseconds = 60'000;

  // Members that the file does not have keep their values. Paths are relative to its folder. An unknown member or a
  // wrong value is E_INVALIDARG, with its place in the error text, and changes nothing.
  void Load(std::string_view path);
  void Read(IJSONObject* json, const std::filesystem::path& folder);
  // True for a JSON object with "services".
  static bool IsConfigurationFile(std::string_view path);

  // What another process needs to run that service, in the form that Read takes; without accounts and secrets.
  String TextForService(const ServiceDefinition& service) const;

  // `publicUrl`, else the address of the host that listens on that port.
  String Url(int32_t listeningPort) const;
  std::filesystem::path StateFolder() const;
  std::filesystem::path UploadFolder() const { return StateFolder() / "uploads"; }
  std::filesystem::path OutputFolder(std::string_view service) const { return StateFolder() / "output" / service; }
  const ExtensionType* FindType(std::string_view name) const;
};

// "/output/<service>/", to stand behind the base address.
String OutputUrlPath(std::string_view service);
// "/rest/services/<service>/<type>", likewise.
String ServiceUrlPath(std::string_view service, std::string_view type);

// "roads" for "data/roads.map.json".
String ServiceNameOf(std::string_view mapPath);

// With what a definition may leave out: name, absolute map path, the capabilities of its extensions. E_INVALIDARG for a
// name that cannot stand in an address and for an unknown type of extension.
ServiceDefinition CompleteDefinition(const HostConfiguration& host, ServiceDefinition definition);

}  // namespace kelvo
