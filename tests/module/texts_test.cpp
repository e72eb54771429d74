/*
 * Checks the texts that the module produces: lists of capabilities, the JSON of an edit result and
 * the lines of the service log. The log tests collect the lines through a sink that their fixture
 * installs, because sink and level apply beyond a single test and have to be put back.
 */
#include <gmock/gmock.h>

#include "json/writer.h"
#include "module/edit_result.h"
#include "module/log.h"
#include "module/service_capabilities.h"

namespace orvane {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(ServiceCapabilities, ReadsAnyListAndWritesItInOrder) {
  // Entries are split at commas, trimmed and compared as a whole without regard to case. So
  // "Queryable" is not Query, and "Create Update" is one unknown entry, not two known ones.
  // Unknown, empty and repeated entries vanish, and the output has a fixed order whatever the
  // input was.
  const std::pair<const char*, const char*> cases[] = {
      {"", ""},
      {"Delete, query ,Other,,Delete", "Query,Delete"},
      {"Queryable,Create Update", ""},
      {"append,sharedtemplateediting,changetracking,extract,sync,editing,uploads,delete,update,create,QUERY",
       "Query,Create,Update,Delete,Uploads,Editing,Sync,Extract,ChangeTracking,SharedTemplateEditing,Append"},
  };
  for (const auto& [text, written] : cases) EXPECT_EQ(ServiceCapabilities(text).ToString(), written) << text;

  const ServiceCapabilities capabilities("Query,Update");
  EXPECT_TRUE(capabilities.canQuery && capabilities.canUpdate);
  EXPECT_FALSE(capabilities.canCreate || capabilities.canDelete || capabilities.editing);
}

TEST(EditResult, WritesItsJson) {
  // The function writes just the members, so that a caller can add others to the same object; the
  // braces have to come from outside.
  const auto json = [](const EditResult& result, bool withGlobalId) {
    JSONWriter writer;
    writer.StartObject();
    WriteEditResultMembers(writer, result, withGlobalId);
    writer.EndObject();
    return writer.TakeText();
  };
  // An id beyond 32 bits must come out in full. With global ids switched on, a missing one is
  // written as null; switched off, the member is absent.
  EXPECT_EQ(json(EditResult::Success(5000000000, "{A}"), true),
            R"({"objectId":5000000000,"globalId":"{A}","success":true})");
  EXPECT_EQ(json(EditResult::Success(7, "{A}"), false), R"({"objectId":7,"success":true})");
  EditResult failed = EditResult::Failure({1019, "Missing."}, 7);
  failed.extendedCode = -5;
  EXPECT_EQ(
      json(failed, true),
      R"({"objectId":7,"globalId":null,"success":false,"error":{"code":1019,"extendedCode":-5,"description":"Missing."}})");
}

class ServiceLog : public testing::Test {
 protected:
  void SetUp() override {
    SetLogSink([this](std::string_view line) { m_lines.emplace_back(line); });
  }
  void TearDown() override {
    // The sink holds a pointer to this fixture and must be removed before the fixture is
    // destroyed.
    SetLogSink({});
    SetLogLevel(kLogNotable);
  }

  std::vector<String> m_lines;
};

TEST_F(ServiceLog, FillsMessagesAndLeavesReadyTextsAlone) {
  LogDetail("Hidden", Msg::ConstructStarted);
  // A ready text is logged as it stands, even if it looks like a format. Likewise, "Roads %s" is
  // put into the message below without being read as a format again.
  LogWarning("Start", "100%d of %1");
  EXPECT_EQ(LogAndRefuse(E_ABORT, "Edit", Msg::OperationNotSupported, "Roads %s", "create"), E_ABORT);
  EXPECT_EQ(TakeErrorInfo()->description, "Layer Roads %s does not support create operation.");
  EXPECT_THAT(m_lines, ElementsAre(HasSubstr(R"("level":2,"method":"Start","code":17001,"text":"100%d of %1")"),
                                   HasSubstr(R"("level":1,"method":"Edit","code":17000,"text":"Layer Roads %s does)")));
}

TEST_F(ServiceLog, AnOperationWritesBothLinesOrNone) {
  {
    const OperationTimeLogger unseen("Service::Add", "Add", LogCode::AddBegin, LogCode::AddEnd);
    // The level is raised while the operation is running. No line for its end may appear, because
    // there was none for its start, so the decision has to be made in the constructor and kept.
    SetLogLevel(kLogSummary);
  }
  {
    const OperationTimeLogger seen("Service::Add", "Add", LogCode::AddBegin, LogCode::AddEnd);
  }
  EXPECT_THAT(m_lines, ElementsAre(HasSubstr(R"("code":17017,"text":"Add has started.")"),
                                   HasSubstr(R"("code":17018,"text":"Add has completed.","seconds":)")));
}

}  // namespace
}  // namespace orvane
