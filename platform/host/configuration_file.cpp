/*
 * Reads the configuration of a host from JSON, checks it, and writes the part that a process for
 * one service needs. Load decodes the file and passes it with its folder to Read, which fills a
 * copy and puts it in place when all members have been accepted. The helpers above them each read
 * one part and reject a wrong value at the entry where it stands. TextForService goes the other
 * way and must use the names that the helpers read.
 */
#include <algorithm>

#include "base/files.h"
#include "base/log.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "geodatabase/tracking.h"
#include "host/configuration.h"
#include "host/host_log.h"
#include "host/outbound/transfer.h"
#include "host/service_environment.h"
#include "json/entry_reader.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "json/written_document.h"

namespace kelvo {
namespace {

// Settings are texts, so an object is kept as its JSON, and a plain value as the text it converts
// to.
String SettingText(const Variant& value) {
  if (!value.Object()) return value.AsText();
  JSONWriter writer;
  writer.Write({}, value);
  return writer.TakeText();
}

void ReadPath(EntryReader& entry, std::string_view key, const path& folder, String* file) {
  // Without a text, or with an empty one, the file keeps the value it had. From the folder
  // "/etc/host", "../data/roads.gpkg" becomes "/etc/data/roads.gpkg", while an absolute path
  // replaces the folder.
  if (String text; entry.Read(key, &text) && !text.empty()) *file = (folder / text).lexically_normal().string();
}

void ReadUrl(EntryReader& entry, std::string_view key, String* url) {
  entry.Read(key, url);
  // An empty address passes; whoever needs one must check for that, as ReadWebhook does.
  if (!url->empty() && Failed(Guarded([&] { HostOfUrl(*url); }))) entry.Reject(key, "must be an http or https address");
}

// As browsers send it: a scheme and a host in small letters, perhaps a port.
bool IsOrigin(std::string_view text) {
  const std::string_view authority = SplitOnce(text, "://").second;
  // "*" and "null" are accepted as they are. Elsewhere a slash behind the host, even a last one,
  // or a capital letter is refused.
  return text == "*" || text == "null" ||
         (!authority.empty() && authority.find('/') == authority.npos && ToLower(text) == text);
}

void ReadProperties(EntryReader& entry, Settings* settings) {
  entry.ReadObject("properties", [&](EntryReader& properties) {
    for (const String& key : properties.Keys()) {
      if (const Variant value = properties.Value(key); !value.IsNothing()) (*settings)[key] = SettingText(value);
    }
  });
}

constexpr int32_t kMostWorkers = 1024;
// Shared by ReadService and WriteService, so that what one writes the other finds.
constexpr char kMapDocument[] = "mapDocument";
constexpr int32_t kLongestRequestSeconds = 86'400;

template <class Document>
ComPtr<Document> ReadDocument(std::string_view file) {
  return ParseWritten<Document>(DecodeText(ReadWholeFile(file)));
}

void ReadAccount(EntryReader& entry, Account& account) {
  entry.Read("user", &account.user);
  entry.Read("tokenSha256", &account.tokenSha256);
  entry.Read("administrator", &account.administrator);
  // No list leaves the privileges unset, and the capabilities alone decide. An empty list sets an
  // empty text, which grants no word at all.
  if (std::vector<String> words; entry.Read("privileges", &words)) {
    for (const String& word : words) {
      if (!IsPrivilege(word)) entry.Reject("privileges", Format("has the unknown word '%s'", word));
    }
    account.privileges = Join(words, ",");
  }
  // In small letters the digits can be checked against one alphabet, and RejectSharedToken can
  // compare hashes as plain texts.
  account.tokenSha256 = ToLower(account.tokenSha256);
  const bool isHash =
      account.tokenSha256.size() == 64 && account.tokenSha256.find_first_not_of("0123456789abcdef") == String::npos;
  // A named account needs a token to be recognised by. The one without a name must have none, as
  // checked below.
  if (!account.user.empty() && !isHash) entry.Reject("tokenSha256", "must have 64 hexadecimal digits");
  if (!account.user.empty() && IsAnonymous(account.user))
    entry.Reject("user", "must be another: what it owns would belong to all callers without a token");
  // Its rights would go to everybody who comes without a token.
  if (account.user.empty() && !account.tokenSha256.empty()) entry.Reject("user", "is missing");
}

// Rows belong to a name without regard to case. The very same name is one user with several tokens.
void RejectNamesake(EntryReader& entry, const std::vector<Account>& accounts) {
  const String& user = accounts.back().user;
  // The count includes the new account itself, hence more than one.
  if (user.empty() && std::ranges::count(accounts, user, &Account::user) > 1)
    entry.Reject("user", "is empty a second time: all callers without a token have one account");
  for (const Account& other : accounts) {
    // An equal name is skipped, which covers the account itself and further tokens of one user.
    // "Editor" beside "editor" is refused.
    if (other.user == user || !EqualNoCase(other.user, user)) continue;
    entry.Reject("user", Format("differs from '%s' only in case: each would own the rows of the other", other.user));
  }
}

// Only the first of them would ever be somebody.
void RejectSharedToken(EntryReader& entry, const std::vector<Account>& accounts) {
  const Account& own = accounts.back();
  for (const Account& other : accounts) {
    // The same user may repeat a token, since it leads to the same name. Empty hashes are left
    // out, as they belong to no token.
    if (other.user != own.user && !own.tokenSha256.empty() && other.tokenSha256 == own.tokenSha256)
      entry.Reject("tokenSha256", Format("is that of '%s' too", other.user));
  }
}

// A list, or the name of a file that holds one.
void ReadAccounts(EntryReader& entry, const path& folder, std::vector<Account>& accounts) {
  const auto read = [&](EntryReader& account) {
    // The account is added before it is read, because both checks expect it at the end of the
    // list. They compare it with accounts from an earlier reading too, as new ones are added to
    // those.
    ReadAccount(account, accounts.emplace_back());
    RejectNamesake(account, accounts);
    RejectSharedToken(account, accounts);
  };
  if (!entry.Value("accounts").IsText()) return entry.ReadEach("accounts", read);
  String file;
  ReadPath(entry, "accounts", folder, &file);
  // The list from the file is put into an object under the same key, so that ReadEach and `read`
  // serve both forms.
  const ComPtr<IJSONObject> holder = MakeJSONObject();
  try {
    holder->Put("accounts", ReadDocument<IJSONArray>(file));
  } catch (const HResultError& failure) {
    Fail(E_INVALIDARG, Format("The list of accounts %s cannot be read. %s", file, failure.text));
  }
  // Outside of the try block, so that a wrong account is reported as such and not as a file that
  // cannot be read.
  EntryReader(holder, "").ReadEach("accounts", read);
}

void ReadWebhook(EntryReader& entry, WebhookDefinition& webhook) {
  ReadUrl(entry, "url", &webhook.url);
  entry.Read("events", &webhook.events);
  entry.Read("secret", &webhook.secret);
  if (webhook.url.empty()) entry.Reject("url", "is missing");
  // Several events are separated by commas, and each must be known, so a misspelt one is found
  // when the file is read and not when an edit goes unreported.
  const std::vector<String> events = Split(webhook.events, ",");
  if (events.empty()) entry.Reject("events", "is missing");
  for (const String& event : events) {
    if (!CodeOfNoCase(webhookEditEvents, event)) entry.Reject("events", Format("has the unknown event '%s'", event));
  }
}

void ReadService(EntryReader& entry, const path& folder, ServiceDefinition& service) {
  entry.Read("name", &service.name);
  ReadPath(entry, "map", folder, &service.map);
  // The name may be missing, as CompleteDefinition can derive it from the map; there is nothing to
  // derive the map from.
  if (service.map.empty()) entry.Reject("map", "is missing");
  entry.Read(kMapDocument, &service.mapDocument);
  entry.Read("owner", &service.owner);
  // A service that does not name its access is public.
  String access = "public";
  entry.Read("access", &access);
  if (access != "public" && access != "accounts") entry.Reject("access", "must be public or accounts");
  service.isPublic = access == "public";
  entry.ReadWithin("workers", 1, kMostWorkers, &service.workers);
  ReadProperties(entry, &service.properties);
  entry.ReadObject("extensions", [&](EntryReader& extensions) {
    for (const String& type : extensions.Keys()) {
      extensions.ReadObject(type, [&](EntryReader& extension) {
        ExtensionDefinition& definition = service.extensions.emplace_back(ExtensionDefinition{type});
        // Capabilities that are not named stay unset, which lets CompleteDefinition tell them from
        // an empty text and put in those of the type.
        if (String text; extension.Read("capabilities", &text)) definition.capabilities = text;
        ReadProperties(extension, &definition.properties);
      });
    }
  });
  entry.ReadEach("webhooks", [&](EntryReader& webhook) { ReadWebhook(webhook, service.webhooks.emplace_back()); });
  ReadPath(entry, "inputFolder", folder, &service.inputFolder);
  if (const Variant json = entry.Value("jsonProperties"); !json.IsNothing()) service.jsonProperties = SettingText(json);
}

// An account may go while its services stay, so this is no fault.
void TellUnknownOwners(const HostConfiguration& host) {
  // Without accounts each owner would be unknown, and the warning would say nothing.
  if (host.accounts.empty()) return;
  for (const ServiceDefinition& service : host.services) {
    const auto isOwner = [&](const Account& account) { return EqualNoCase(account.user, service.owner); };
    if (service.owner.empty() || std::ranges::any_of(host.accounts, isOwner)) continue;
    ServerLogger::LogMessage(kLogDegraded, "Host", kHostWarningCode,
                             Format("The owner '%s' of %s has no account.", service.owner, service.map));
  }
}

void ReadHost(EntryReader& entry, const path& folder, HostConfiguration& host) {
  entry.Read("address", &host.address);
  entry.ReadWithin("port", 0, 65535, &host.port);
  ReadUrl(entry, "publicUrl", &host.publicUrl);
  ReadUrl(entry, "portalUrl", &host.portalUrl);
  // Paths such as that of ServiceUrlPath begin with a slash, so one at the end here would be
  // doubled.
  for (String* url : {&host.publicUrl, &host.portalUrl}) {
    while (url->ends_with('/')) url->pop_back();
  }
  // Checked after the slashes are gone, so "/rest/services/" is caught as well. A query or
  // fragment would swallow the path put behind it.
  if (host.publicUrl.ends_with("/rest/services") || host.publicUrl.find_first_of("?#") != String::npos)
    entry.Reject("publicUrl", "must be what stands before /rest/services");
  ReadPath(entry, "certificate", folder, &host.certificate);
  ReadPath(entry, "privateKey", folder, &host.privateKey);
  // The door would speak without TLS, and tokens travel in clear.
  if (host.certificate.empty() && !host.privateKey.empty()) entry.Reject("privateKey", "needs a certificate");
  ReadPath(entry, "state", folder, &host.state);
  entry.ReadWithin("workers", 1, kMostWorkers, &host.workers);
  entry.ReadWithin("maxConnections", 1, 100'000, &host.maxConnections);
  // Read into a local first, so that the level stays unset when the file does not name one.
  if (int32_t level = 0; entry.ReadWithin("logLevel", 0, 100, &level)) host.logLevel = level;
  entry.ReadWithin("maxUploadSize", 1, int64_t{1} << 50, &host.maxUploadSize);
  // The shift is done in 64 bits, since 2^31 does not fit into a 32-bit int.
  entry.ReadWithin("maxRequestSize", 1, int64_t{1} << 31, &host.maxRequestSize);
  if (int64_t seconds = 0; entry.ReadWithin("maxRequestSeconds", 1, kLongestRequestSeconds, &seconds)) {
    host.timeLimits.milliseconds = seconds * 1000;
  }
  entry.Read("federated", &host.deployment.federated);
  entry.Read("downloadHosts", &host.downloadHosts);
  entry.Read("allowedOrigins", &host.allowedOrigins);
  for (const String& origin : host.allowedOrigins) {
    if (!IsOrigin(origin))
      entry.Reject("allowedOrigins",
                   Format("has '%s', which no browser sends: write it as https://maps.example.org", origin));
  }
  entry.ReadObject("dataStores", [&](EntryReader& stores) {
    for (const String& name : stores.Keys()) ReadPath(stores, name, folder, &host.dataStores[name]);
  });
  ReadAccounts(entry, folder, host.accounts);
  entry.ReadEach("services", [&](EntryReader& service) { ReadService(service, folder, host.services.emplace_back()); });
  // Comes last, because it compares the complete lists of accounts and services.
  TellUnknownOwners(host);
}

// A nested value is JSON text already and is written as a string; SettingText gives back the same
// text when it is read.
void WriteSettings(const char* name, const Settings& settings, JSONWriter& writer) {
  writer.StartObject(name);
  for (const auto& [key, value] : settings) writer.Write(key, value);
  writer.EndObject();
}

void WriteService(const ServiceDefinition& service, JSONWriter& writer) {
  writer.StartObject();
  writer.Write(c_name, service.name);
  // An absolute path, as CompleteDefinition leaves it, is not changed by the folder that the other
  // process gives to Read.
  writer.Write("map", service.map);
  if (!service.mapDocument.empty()) writer.Write(kMapDocument, service.mapDocument);
  writer.Write("owner", service.owner);
  WriteSettings("properties", service.properties, writer);
  writer.StartObject("extensions");
  for (const ExtensionDefinition& extension : service.extensions) {
    writer.StartObject(extension.type);
    // Left out when unset, so that the reader does not take it for an empty text.
    if (extension.capabilities) writer.Write(c_capabilities, *extension.capabilities);
    WriteSettings("properties", extension.properties, writer);
    writer.EndObject();
  }
  writer.EndObject();
  writer.StartArray("webhooks");
  // The secret is held back, and ReadWebhook does not ask for it.
  for (const WebhookDefinition& webhook : service.webhooks) {
    writer.StartObject();
    writer.Write("url", webhook.url);
    writer.Write("events", webhook.events);
    writer.EndObject();
  }
  writer.EndArray();
  writer.EndObject();
}

}  // namespace

void HostConfiguration::Read(IJSONObject* json, const path& folder) {
  // All changes go into this copy. A failure at any member leaves the configuration as it was.
  HostConfiguration read = *this;
  EntryReader document(json, "");
  try {
    ReadHost(document, folder, read);
    // Has to follow ReadHost: a member counts as unknown when nothing has asked for it by then.
    document.RefuseOtherMembers();
  } catch (const HResultError& error) {
    // A general failure while reading comes from what the file says, so it is reported as a wrong
    // argument. More specific codes are kept.
    Fail(error.code == E_FAIL ? E_INVALIDARG : error.code, error.text);
  }
  *this = std::move(read);
}

void HostConfiguration::Load(std::string_view file) {
  try {
    // The path is made absolute first, because a bare "host.json" has no parent folder to which
    // other paths could be relative.
    Read(ReadDocument<IJSONObject>(file), std::filesystem::absolute(file).parent_path());
  } catch (const HResultError& error) {
    Fail(error.code, Format("%s: %s", file, error.text));
  }
}

bool HostConfiguration::IsConfigurationFile(std::string_view file) {
  String text;
  const auto read = [&] { return BeginsAsObject(path(file)) ? DecodeText(ReadWholeFile(file)) : String(); };
  // A GeoPackage is an SQLite file and is ruled out before its content is looked at. A file that
  // cannot be read is no configuration either, and the failure is not passed on.
  if (IsSqliteFile(file) || Failed(GuardedOut(&text, read))) return false;
  // The member need not be a list here; a wrong kind is reported later by Read.
  if (const ComPtr<IJSONObject> json = TryParseJSON(text)) return json->Kind("services") != JSONKind::absent;
  // With a fault in its JSON it is one too, or nobody would be told of the fault.
  return text.find("\"services\"") != text.npos;
}

String HostConfiguration::TextForService(const ServiceDefinition& service) const {
  JSONWriter writer;
  writer.StartObject();
  writer.Write("publicUrl", publicUrl);
  writer.Write("portalUrl", portalUrl);
  writer.Write("maxUploadSize", maxUploadSize);
  writer.Write("federated", deployment.federated);
  // An unset level is left out, so the other process keeps its own.
  if (logLevel) writer.Write("logLevel", *logLevel);
  writer.StartArray("downloadHosts");
  for (const String& host : downloadHosts) writer.Write({}, host);
  writer.EndArray();
  WriteSettings("dataStores", dataStores, writer);
  // A list with this one service, since Read expects an array under that name.
  writer.StartArray("services");
  WriteService(service, writer);
  writer.EndArray();
  writer.EndObject();
  return writer.TakeText();
}

}  // namespace kelvo
