/*
 * The tests follow a request to its finished answer without a host. RestDispatcher finds the route
 * and runs its handler, and Finish turns the result, together with whatever the handler left in
 * the response, into status, body and content type. An empty struct is server enough, since the
 * handlers use only the call. Two further tests cover errors of jobs, which also go into a file,
 * and the hiding of secrets.
 */
#include "host/rest.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "com/error_info.h"
#include "host/routes.h"
#include "support/geodatabase.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;

struct NoServer {
} g_server;
using TestCall = ServerCall<NoServer>;

void NameRoute(TestCall& call) {
  String text = Format("%s:%s", call.route.path, call.route.operation);
  // Writes the ids in the order in which the call holds them: features before layers, although the
  // path has them the other way round.
  for (const auto& [collection, id] : call.ids) text += Format(" %s=%s", collection, id);
  AnswerBytes(call.response, text);
}

TEST(RestDispatcher, FindsTheRouteAndItsIds) {
  static constexpr Route<NoServer> kRoutes[] = {{"", "", NameRoute, kEverybody},
                                                {"", "query", NameRoute, kEverybody},
                                                {"layers", "", NameRoute, kEverybody},
                                                {"layers/*", "", NameRoute, kEverybody},
                                                {"layers/summary", "", NameRoute, kEverybody},
                                                {"layers/*/features/*", "addAttachment", NameRoute, kEverybody}};
  const RestDispatcher dispatcher(g_server, kRoutes, nullptr);
  // Case is ignored in paths and operations, but an id keeps its own, as in "Ab". A trailing slash
  // after "layers" asks for the item with an empty id, not for the collection.
  const struct {
    const char *resource, *operation, *expected;
  } cases[] = {
      {"", "", ":"},
      {"/", "QUERY", ":query"},
      {"layers", "", "layers:"},
      {"layers/", "", "layers/*: layers="},
      {"/Layers/3", "", "layers/*: layers=3"},
      {"layers/summary", "", "layers/summary:"},
      {"LAYERS/3/features/Ab", "addattachment", "layers/*/features/*:addAttachment features=Ab layers=3"},
      {"layers/3", "query", R"("code":404,"message":"Resource or operation not found: layers/3/query")"},
      {"layers/3/features", "", R"("code":404)"},
  };
  for (const auto& [resource, operation, expected] : cases) {
    RestResponse response;
    // A match is compared as a whole. Of an error only the part given in the table is looked for.
    if (dispatcher.Dispatch({.resource = resource, .operation = operation}, &response) == S_OK) {
      EXPECT_EQ(response.body.Bytes(), expected);
    } else {
      EXPECT_THAT(String(response.body.Bytes()), HasSubstr(expected)) << resource;
    }
  }
}

TEST(Finish, MakesAnAnswerOfWhateverAHandlerLeft) {
  const struct {
    RouteHandler<NoServer> handler;
    int32_t status;
    const char* body;
  } cases[] = {
      {[](TestCall&) {}, 200, "{}"},
      {[](TestCall& call) { call.response.body = ParseJSON(R"({"a":1})"); }, 200, R"({"a":1})"},
      {[](TestCall& call) {
         // The bytes are there to be discarded: an answer marked Not-Modified has status 304 and
         // no body.
         AnswerBytes(call.response, "stale");
         call.response.Properties()->Put("Not-Modified", true);
       },
       304, ""},
      {[](TestCall& call) {
         // The failure comes when half an answer has been written. Both its bytes and its content
         // type must give way to the JSON error, whose extendedCode is the HRESULT as a signed
         // number: E_FAIL, 0x80004005, appears as -2147467259.
         AnswerBytes(call.response, R"({"features":[)", "application/x-protobuf");
         Fail(E_INVALID_SQL, "No field 'x'.");
       },
       400, R"({"error":{"code":400,"extendedCode":-2147220985,"message":"No field 'x'.","details":[]}})"},
      {[](TestCall&) { throw std::runtime_error("Thrown."); }, 500,
       R"({"error":{"code":500,"extendedCode":-2147467259,"message":"Thrown.","details":[]}})"},
      {[](TestCall& call) {
         // The first error stands: the later 500 must not replace this 403.
         Ignore(AnswerError(call.response, RestErrorKind::CapabilityError, {}, {.details = {"Delete"}}));
         Ignore(AnswerError(call.response, 500, "Later."));
       },
       403, R"({"error":{"code":403,"message":"The requested capability is not supported.","details":["Delete"]}})"},
      {[](TestCall& call) { Fail(AnswerObject(Refuse(E_NO_SUCH_LAYER, "Gone."), "Layer 7", nullptr, call.response)); },
       404,
       R"({"success":false,"error":{"code":404,"extendedCode":-2147220735,"message":"Gone.","details":["Layer 7"]}})"},
  };
  for (const auto& [handler, status, body] : cases) {
    const Route<NoServer> routes[] = {{"", "", handler, kEverybody}};
    RestResponse response;
    Finish(RestDispatcher(g_server, routes, nullptr).Dispatch({}, &response), response);
    EXPECT_EQ(response.Status(), status);
    EXPECT_EQ(response.body.Bytes(), body);
    EXPECT_EQ(Member<String>(response.properties, "Content-Type"), "application/json");
    // An error left behind could be taken for that of a later call.
    EXPECT_FALSE(TakeErrorInfo());
  }
}

TEST(AnswerError, OfAJobGoesIntoItsFileAndStillEndsTheCaller) {
  const TempFolder folder;
  const ResultFile job{folder.Path() / "result.json", "http://example.org/result.json"};
  RestResponse response;
  const HRESULT result = AnswerError(response, 400, "No.", {.job = &job});
  // E_ANSWERED is a failure to the caller, which therefore stops, but Finish must keep the answer
  // already written.
  EXPECT_EQ(result, E_ANSWERED);
  Finish(result, response);
  // The error belongs to the job, so the request itself succeeds. Its body adds status and
  // resultUrl, which the file does not have.
  EXPECT_EQ(response.Status(), 200);
  EXPECT_EQ(response.body.Bytes(), R"({"error":{"code":400,"message":"No.","details":[]},"status":"Failed",)"
                                   R"("resultUrl":"http://example.org/result.json"})");
  const String stored = ReadWholeFile(job.path);
  EXPECT_EQ(stored, R"({"error":{"code":400,"message":"No.","details":[]}})");
}

TEST(RedactedText, HidesSecretsAtEveryDepth) {
  const ComPtr<IJSONObject> json = ParseJSON(R"({"keywords":"a","userToken":"t","list":[{"apiKEY":{"x":1},"n":2}]})");
  // "keywords" stays although it begins with "key", case does not matter, and a secret that is an
  // object is replaced whole.
  EXPECT_EQ(RedactedText(json), R"({"keywords":"a","userToken":"***","list":[{"apiKEY":"***","n":2}]})");
}

}  // namespace
}  // namespace kelvo::test
