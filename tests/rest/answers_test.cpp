#include "request/answers.h"

#include "rest/errors.h"
#include "support/test_service.h"

namespace orvane {
namespace {

using namespace kelvo::test;

TEST(EntityTag, DropsTheBodyOnlyWhenTheClientHasIt) {
  constexpr char kTag[] = "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad";
  for (const String& sent : {String(), String("other"), ToUpper(kTag)}) {
    RestResponse response;
    AnswerDocument(response, "abc");
    ApplyETag(sent, response);
    const bool known = sent.size() == 64;
    EXPECT_EQ(JsonAt(response.properties, "ETag"), kTag);
    EXPECT_EQ(response.Status(), known ? 304 : 200);
    EXPECT_EQ(response.body.Bytes(), known ? "" : "abc");
  }
}

struct Reporter : testing::Test {
  String Error(std::string_view member) {
    const ComPtr<IJSONObject> json = ParseJSON(response.body.Bytes());
    return JsonAt(json, Format("error/%s", member));
  }

  CapturedLog log{kLogFailure};
  RestRequest request;
  RestRoute route{"", "", kEverybody};
  RestResponse response;
  RestCall call{request, route, {}, response};
  ServerAndRestLogReporter reporter{call, "Handler"};
};

TEST_F(Reporter, KeepsThePreciseErrorAndTakesNoTextForAFormat) {
  EXPECT_EQ(reporter.RefuseWithStatus(404, "No '%s'.", "100%s"), E_ANSWERED);
  EXPECT_EQ(reporter.RefuseWithCause("Query failed."), E_ANSWERED);
  EXPECT_EQ(response.Status(), 404);
  EXPECT_EQ(Error("message"), "No '100%s'.");
  EXPECT_EQ(log.Texts(), std::vector<String>{"No '100%s'."});
}

TEST_F(Reporter, PassesOnWhyAStepFailed) {
  Ignore(Refuse(E_INVALID_SQL, "There is no field 'x'."));
  Ignore(reporter.RefuseWithCause("Query failed."));
  EXPECT_EQ(response.Status(), 400);
  EXPECT_EQ(Error("message"), "Query failed.");
  EXPECT_EQ(Error("details/*"), "There is no field 'x'.");
}

}  // namespace
}  // namespace orvane
