#pragma once

#include <gmock/gmock.h>

#include "base/process.h"
#include "host/service_environment.h"
#include "service/graphic_orvane.h"
#include "support/test_service.h"

namespace orvane::test {

using namespace kelvo::test;
using ::testing::Contains;
using ::testing::ElementsAre;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::Not;

// A service without a host, for what the host keeps to itself: the very result of the start.
struct BareService {
  explicit BareService(const TestGeodatabase& data, const Settings& properties = {}, const Settings& ofMap = {})
      : mapServer(Make<IMapServer>(MapServerSettings{MakePropertySet(ofMap), data.Folder(), "/out"})) {
    mapServer->Load(data.Path());
    Must(service->Init(Make<Helper>(mapServer.Get())));
    result = service->Construct(MakePropertySet(properties));
    if (const std::optional<ErrorInfo> info = TakeErrorInfo()) error = info->description;
  }

  GraphicOrvane* operator->() const { return service; }

  CapturedLog log;
  ComPtr<IMapServer> mapServer;
  ComPtr<GraphicOrvane> service = Make<GraphicOrvane>();
  HRESULT result = S_OK;
  String error;

 private:
  struct Helper : Object<IServerObjectHelper> {
    explicit Helper(IMapServer* server) : server(server) {}
    HRESULT GetServerObject(IUnknown** out) noexcept override { return ComPtr(server).CopyTo(out); }
    IMapServer* server;
  };
};

// Time that passes only when a test, or a wait, says so.
struct ManualClock : Clock {
  ManualClock() { SetClock(this); }
  ~ManualClock() override { SetClock(nullptr); }
  int64_t Milliseconds() override { return now; }
  void Sleep(int64_t milliseconds) override { now += milliseconds; }

  int64_t now = 0;
};

inline std::vector<int32_t> LayerIds(const GraphicOrvane& service) {
  std::vector<int32_t> ids;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) ids.push_back(id);
  return ids;
}

// The root document, without the road of a request.
inline String RootAt(const GraphicOrvane& service, std::string_view path) {
  const ComPtr<IJSONObject> root = MakeJSONObject();
  QueryJSON(service.info, {.capabilities = "Query", .includeRelationships = true}, root);
  return JsonAt(root, path);
}

}  // namespace orvane::test
