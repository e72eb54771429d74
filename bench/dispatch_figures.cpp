#include <benchmark/benchmark.h>

#include "figure.h"
#include "host/stores.h"
#include "map/query_parameters.h"
#include "request/answers.h"
#include "routes/routes.h"
#include "service/graphic_orvane.h"
#include "support/geodatabase.h"

namespace kelvo::bench {
namespace {

constexpr char kSmallQuery[] = R"({"where": "rating > 3", "outFields": "name,rating", "returnGeometry": "true",
  "geometry": {"bbox": [450000, 5800000, 451000, 5801000]}, "orderByFields": "name", "resultRecordCount": "10"})";

// The steps of a query before and behind the reading of its rows.
void AnswerWithoutRows(orvane::ServiceCall& call) {
  orvane::RequireFormat(call, {"json", "geojson", "pbf"});
  const ComPtr<IJSONObject> input = ParseJSON(call.request.input);
  QueryParameters parameters;
  kQueryParameters.Read(input, &parameters);
  ResponseCache::AddLastModified(1'700'000'000'000, call.response.Properties());
  orvane::AnswerDocument(call.response, parameters.outFields);
  // Comes last, when the answer has its body.
  orvane::ApplyETag(orvane::RequestETag(call), call.response);
}

Reading Overhead(benchmark::State& rounds) {
  constexpr int kOfRound = 10'000;
  std::vector routes(orvane::Routes().begin(), orvane::Routes().end());
  for (auto& route : routes) route.handler = AnswerWithoutRows;
  const auto service = Make<orvane::GraphicOrvane>();
  const RestDispatcher dispatcher(*service, routes, [](orvane::ServiceCall&) {});
  const auto ask = [&] {
    RestResponse response;
    Finish(dispatcher.Dispatch({"Query", "layers/0", "query", kSmallQuery, "json"}, &response), response);
    // The body can be right only if the parameters were really parsed, so a request that failed
    // early doesn't count.
    Require(response.body.Bytes() == "name,rating", response.body.Bytes());
  };
  std::vector<double> times;
  for (auto round : rounds) {
    times.push_back(ProcessorTime([&] {
      for (int request = 0; request < kOfRound; ++request) ask();
    }));
  }
  // From seconds for a round to microseconds for a request: 0.15 s / 10,000 * 1e6 is 15.
  return {Median(times) / kOfRound * 1e6, "route, parameters and headers of a small query"};
}

const Figures kDispatchFigures = {{"dispatch/overhead", Bound::atMost, 20, "us", Overhead}};

}  // namespace
}  // namespace kelvo::bench
