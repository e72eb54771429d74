#include <functional>
#include <set>

#include "base/files.h"
#include "base/sqlite.h"
#include "base/text.h"
#include "com/error_info.h"
#include "com/stream.h"
#include "host/configuration.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {
namespace {

String SettingText(const Variant& value) {
  if (!value.Object()) return value.AsText();
  JSONWriter writer;
  writer.Write({}, value);
  return writer.TakeText();
}

// One object of the document. What is absent keeps its value; what is wrong or unknown throws with its place.
class Members {
 public:
  using Reader = std::function<void(Members&)>;

  static void ReadAll(const Variant& value, const String& place, const path& folder, const Reader& read) {
    Members members(query<IJSONObject>(value.Object()), place, folder);
    if (!members.m_json) throw HResultError(E_INVALIDARG, place + " must be an object.");
    read(members);
    for (const String& key : members.Keys()) {
      if (!members.m_known.contains(key)) members.Fail(key, "is not known");
    }
  }

  [[noreturn]] void Fail(std::string_view key, std::string_view why) const {
    throw HResultError(E_INVALIDARG, Format("%s %s.", Place(key), why));
  }

  std::vector<String> Keys() const {
    std::vector<String> keys(static_cast<size_t>(m_json->Count()));
    for (size_t i = 0; i < keys.size(); ++i) m_json->GetAt(static_cast<int32_t>(i), &keys[i], nullptr);
    return keys;
  }

  Variant Value(std::string_view key) {
    m_known.emplace(key);
    Variant value;
    m_json->GetVariant(key, &value);
    return value;
  }

  template <class Target>
  void Text(std::string_view key, Target* text) {
    const Variant value = Value(key);
    if (value.IsNothing()) return;
    if (!value.IsText()) Fail(key, "must be a text");
    *text = String(value.Text());
  }

  void Path(std::string_view key, String* file) {
    String text;
    Text(key, &text);
    if (!text.empty()) *file = (m_folder / text).lexically_normal().string();
  }

  void Url(std::string_view key, String* url) {
    Text(key, url);
    if (!url->empty() && !url->starts_with("http://") && !url->starts_with("https://")) {
      Fail(key, "must begin with http:// or https://");
    }
  }

  void Flag(std::string_view key, bool* flag) {
    if (!Value(key).IsNothing() && m_json->Get(key, flag) != S_OK) Fail(key, "must be true or false");
  }

  template <class Number, class Target>
  void Integer(std::string_view key, Number least, Number most, Target* number) {
    const Variant value = Value(key);
    if (value.IsNothing()) return;
    if (!value.IsInteger() || value.Integer() < least || value.Integer() > most) {
      Fail(key, Format("must be a whole number from %d to %d", least, most));
    }
    *number = static_cast<Number>(value.Integer());
  }

  // False when absent.
  bool Texts(std::string_view key, std::vector<String>* texts) {
    const ComPtr<IJSONArray> list = List(key);
    for (int32_t i = 0; list && i < list->Count(); ++i) {
      if (list->Get(i, &texts->emplace_back()) != S_OK) Fail(key, "must hold texts");
    }
    return list != nullptr;
  }

  void Child(std::string_view key, const Reader& read) {
    if (const Variant value = Value(key); !value.IsNothing()) ReadAll(value, Place(key), m_folder, read);
  }

  void Children(std::string_view key, const Reader& read) { Elements(List(key), Place(key), read); }

  void Elements(IJSONArray* list, const String& place, const Reader& read) const {
    Variant element;
    for (int32_t i = 0; list && list->GetVariant(i, &element) == S_OK; ++i) {
      ReadAll(element, Format("%s[%d]", place, i), m_folder, read);
    }
  }

  void Properties(Settings* settings) {
    Child("properties", [&](Members& properties) {
      for (const String& key : properties.Keys()) {
        if (const Variant value = properties.Value(key); !value.IsNothing()) (*settings)[key] = SettingText(value);
      }
    });
  }

 private:
  Members(ComPtr<IJSONObject> json, String place, const path& folder)
      : m_json(std::move(json)), m_place(std::move(place)), m_folder(folder) {}

  String Place(std::string_view key) const { return m_place.empty() ? String(key) : m_place + "." + String(key); }

  ComPtr<IJSONArray> List(std::string_view key) {
    const Variant value = Value(key);
    auto list = query<IJSONArray>(value.Object());
    if (!list && !value.IsNothing()) Fail(key, "must be a list");
    return list;
  }

  ComPtr<IJSONObject> m_json;
  String m_place;
  const path& m_folder;
  std::set<String> m_known;
};

constexpr int32_t kMostWorkers = 1024;

template <class Document>
HRESULT ReadDocument(std::string_view file, Document** document) {
  ComPtr<IStream> stream;
  RETURN_IF_FAILED(OpenFile(file, stream.Out()));
  return ReadJSON(stream, document);
}

void ReadAccount(Members& members, Account& account) {
  members.Text("user", &account.user);
  members.Text("tokenSha256", &account.tokenSha256);
  members.Flag("administrator", &account.administrator);
  if (std::vector<String> words; members.Texts("privileges", &words)) account.privileges = Join(words, ",");
  account.tokenSha256 = ToLower(account.tokenSha256);
  if (!account.user.empty() && account.tokenSha256.size() != 64) members.Fail("tokenSha256", "must have 64 digits");
}

// A list, or the name of a file that holds one.
void ReadAccounts(Members& members, std::vector<Account>& accounts) {
  const auto read = [&](Members& account) { ReadAccount(account, accounts.emplace_back()); };
  if (!members.Value("accounts").IsText()) return members.Children("accounts", read);
  String file;
  members.Path("accounts", &file);
  ComPtr<IJSONArray> list;
  if (Failed(ReadDocument(file, list.Out()))) {
    ClearErrorInfo();
    members.Fail("accounts", Format("names %s, which is no readable JSON list", file));
  }
  members.Elements(list, "accounts", read);
}

void ReadWebhook(Members& members, WebhookDefinition& webhook) {
  members.Url("url", &webhook.url);
  members.Text("events", &webhook.events);
  members.Text("secret", &webhook.secret);
  if (webhook.url.empty()) members.Fail("url", "is missing");
  const std::vector<String> events = Split(webhook.events, ",");
  if (events.empty()) members.Fail("events", "is missing");
  for (const String& event : events) {
    if (!CodeOfNoCase(webhookEditEvents, event)) members.Fail("events", Format("has the unknown event '%s'", event));
  }
}

void ReadService(Members& members, ServiceDefinition& service) {
  members.Text("name", &service.name);
  members.Path("map", &service.map);
  if (service.map.empty()) members.Fail("map", "is missing");
  members.Text("owner", &service.owner);
  String access = "public";
  members.Text("access", &access);
  if (access != "public" && access != "accounts") members.Fail("access", "must be public or accounts");
  service.isPublic = access == "public";
  members.Integer("workers", 1, kMostWorkers, &service.workers);
  members.Properties(&service.properties);
  members.Child("extensions", [&](Members& extensions) {
    for (const String& type : extensions.Keys()) {
      extensions.Child(type, [&](Members& extension) {
        ExtensionDefinition& definition = service.extensions.emplace_back(ExtensionDefinition{type});
        extension.Text("capabilities", &definition.capabilities);
        extension.Properties(&definition.properties);
      });
    }
  });
  members.Children("webhooks", [&](Members& webhook) { ReadWebhook(webhook, service.webhooks.emplace_back()); });
  members.Path("inputFolder", &service.inputFolder);
  if (const Variant json = members.Value("jsonProperties"); !json.IsNothing())
    service.jsonProperties = SettingText(json);
}

void ReadHost(Members& members, HostConfiguration& host) {
  members.Text("address", &host.address);
  members.Integer("port", 0, 65535, &host.port);
  members.Url("publicUrl", &host.publicUrl);
  members.Url("portalUrl", &host.portalUrl);
  for (String* url : {&host.publicUrl, &host.portalUrl}) {
    while (url->ends_with('/')) url->pop_back();
  }
  members.Path("certificate", &host.certificate);
  members.Path("privateKey", &host.privateKey);
  members.Path("state", &host.state);
  members.Integer("workers", 1, kMostWorkers, &host.workers);
  members.Integer("maxConnections", 1, 100'000, &host.maxConnections);
  members.Integer("logLevel", 0, 100, &host.logLevel);
  members.Integer<int64_t>("maxUploadSize", 1, int64_t{1} << 50, &host.maxUploadSize);
  members.Flag("federated", &host.federated);
  members.Texts("downloadHosts", &host.downloadHosts);
  members.Texts("allowedOrigins", &host.allowedOrigins);
  members.Child("dataStores", [&](Members& stores) {
    for (const String& name : stores.Keys()) stores.Path(name, &host.dataStores[name]);
  });
  ReadAccounts(members, host.accounts);
  members.Children("services", [&](Members& service) { ReadService(service, host.services.emplace_back()); });
}

void WriteSettings(const char* name, const Settings& settings, JSONWriter& writer) {
  writer.StartObject(name);
  for (const auto& [key, value] : settings) writer.Write(key, value);
  writer.EndObject();
}

void WriteService(const ServiceDefinition& service, JSONWriter& writer) {
  writer.StartObject();
  writer.Write("name", service.name);
  writer.Write("map", service.map);
  writer.Write("owner", service.owner);
  WriteSettings("properties", service.properties, writer);
  writer.StartObject("extensions");
  for (const ExtensionDefinition& extension : service.extensions) {
    writer.StartObject(extension.type);
    if (extension.capabilities) writer.Write("capabilities", *extension.capabilities);
    WriteSettings("properties", extension.properties, writer);
    writer.EndObject();
  }
  writer.EndObject();
  writer.StartArray("webhooks");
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

HRESULT HostConfiguration::Read(IJSONObject* json, const path& folder, HostConfiguration* configuration) {
  return Guarded([&] {
    ClearErrorInfo();
    HostConfiguration read = *configuration;
    Members::ReadAll(json, "", folder, [&](Members& members) { ReadHost(members, read); });
    *configuration = std::move(read);
    return S_OK;
  });
}

HRESULT HostConfiguration::Load(std::string_view file, HostConfiguration* configuration) {
  ComPtr<IJSONObject> json;
  HRESULT result = ReadDocument(file, json.Out());
  if (Succeeded(result)) result = Read(json, std::filesystem::absolute(file).parent_path(), configuration);
  if (Succeeded(result)) return S_OK;
  return Refuse(result, Format("%s: %s", file, ErrorInfoText(TakeErrorInfo().value_or(ErrorInfo()))));
}

bool HostConfiguration::IsConfigurationFile(std::string_view file) {
  ComPtr<IJSONObject> json;
  const bool isJSON = !IsSqliteFile(file) && Succeeded(ReadDocument(file, json.Out()));
  ClearErrorInfo();
  return isJSON && json->Kind("services") != JSONKind::absent;
}

String HostConfiguration::TextForService(const ServiceDefinition& service) const {
  JSONWriter writer;
  writer.StartObject();
  writer.Write("publicUrl", publicUrl);
  writer.Write("portalUrl", portalUrl);
  writer.Write("maxUploadSize", maxUploadSize);
  writer.Write("federated", federated);
  if (logLevel) writer.Write("logLevel", *logLevel);
  writer.StartArray("downloadHosts");
  for (const String& host : downloadHosts) writer.Write({}, host);
  writer.EndArray();
  WriteSettings("dataStores", dataStores, writer);
  writer.StartArray("services");
  WriteService(service, writer);
  writer.EndArray();
  writer.EndObject();
  return writer.TakeText();
}

}  // namespace kelvo
