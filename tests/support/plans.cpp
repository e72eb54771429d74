#include "support/plans.h"

#include "json/document.h"
#include "plan/plan.h"

namespace kelvo::test {
namespace {

String WithDefault(std::string_view plan, std::string_view key, const Variant& value) {
  const ComPtr<IJSONObject> json = ParseJSON(plan);
  if (json->Kind(key) == JSONKind::absent) json->Put(key, value);
  return json->ToText();
}

}  // namespace

PlannedGeodatabase::PlannedGeodatabase(std::string_view plan) {
  Prepare(*this, WithDefault(plan, "spatialReference", kTestReference));
}

std::vector<String> Prepare(const TestGeodatabase& data, std::string_view plan) {
  return ApplyPlan(data.Get(), WithDefault(plan, "kelvoPlan", 1)).made;
}

String RefusalOf(const TestGeodatabase& data, std::string_view plan) {
  try {
    Prepare(data, plan);
    return {};
  } catch (const HResultError& error) {
    return error.text;
  }
}

}  // namespace kelvo::test
