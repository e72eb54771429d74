#pragma once

#include <gmock/gmock.h>

#include <optional>

#include "json/writer.h"
#include "service/graphic_orvane.h"
#include "support/json_keys.h"
#include "support/test_service.h"

namespace orvane::test {

using namespace kelvo::test;

// A service on the test's own data, whose layers are handed to the writers.
class PublishedLayers : public ::testing::Test {
 protected:
  void Publish(ServiceOptions options = {}) { service.emplace(db, std::move(options)); }
  GraphicFeatureLayer& Layer(int32_t id = 0) { return *service->Service().layers.GetLayer(id); }

  TestGeodatabase db;
  std::optional<TestService> service;
};

inline String Finished(JSONWriter& writer) {
  writer.Finish();
  return writer.TakeText();
}

// In their order, with blanks between them.
inline String KeysOf(IJSONObject* json) { return Replace(kelvo::test::KeysOf(json), ",", " "); }

}  // namespace orvane::test
