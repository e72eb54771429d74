/*
 * Queues jobs through the probe service, runs the worker loop on them and checks what the job
 * table then says. Submitting and looking up happen inside a request, for which a helper swaps in
 * a handler and afterwards puts the old one back. The worker calls the handler that is installed
 * while it runs, so a test starts the host, submits, sets its handler, works and then looks up.
 * Where a state would take a day, a second service or a dead worker to reach, the rows are changed
 * by SQL between those steps.
 */
#include "host/jobs.h"

#include <future>
#include <thread>

#include "base/caller.h"
#include "base/deadline.h"
#include "com/error_info.h"
#include "host/environment.h"
#include "host/probe.h"
#include "host/state/databases.h"
#include "host/state/housekeeper.h"
#include "host/state/job_queue.h"
#include "json/vocabulary.h"
#include "support/paths.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;

class JobsTest : public ProbeHost {
 protected:
  // What `work` gives inside a request.
  template <class Work>
  auto Inside(Work work, std::string_view type = "Probe") {
    // Filled by the handler while Ask runs. If the request is turned away before it gets there,
    // value() below throws instead of handing out a made-up result.
    std::optional<decltype(work())> result;
    auto previous = std::exchange(handler, [&](RestCall&) { result = work(); });
    Ask("", "", "", type);
    handler = previous;
    return result.value();
  }

  // The caller is taken from the environment as it stands during this request, so a test that
  // wants another user or client sets the property before it submits.
  String Submit(const JobRequest& request) {
    return Inside([&] { return SubmitJob(request); });
  }

  // Empty when the job belongs to another extension type or another service than the one asked,
  // even if the id exists.
  std::optional<JobInfo> Find(const String& id, std::string_view type = "Probe") {
    return Inside([&] { return GetJob(id); }, type);
  }
  JobInfo Job(const String& id) { return Find(id).value(); }

  // The worker knows only the state folder and the types.
  void Work(int64_t idleMilliseconds = 0) {
    // With no idle time the call returns once the queue is worked off, so results can be checked
    // on the next line. A positive time keeps the worker waiting for more jobs.
    RunJobs({.state = configuration.state, .extensionTypes = configuration.extensionTypes}, idleMilliseconds);
  }

  void Sql(const char* sql) { OpenHostDatabase(HostDatabaseFile(configuration)).Execute(sql); }
};

TEST_F(JobsTest, RunsLaterAsItsCallerAndSurvivesARestart) {
  Town().extensions = {{"Probe", "Query,Sync"}, {"Sibling"}};
  Start();
  Must(environment->SetProperty(c_serverLoggedInUser, "ann"));
  // The job's input below lacks "async" and has the Url transport in place of the Embedded one,
  // since nobody is left on the line to take an embedded result.
  const String id =
      Submit({"Probe", "run", "things/1", R"({"async":true,"transportType":"kelvoTransportTypeEmbedded"})"});
  EXPECT_EQ(Job(id).status, JobStatus::Submitted);
  // With the container gone, nothing held in memory can carry the job over. User, rights,
  // capabilities and service address in the result must come from what was stored at submission.
  container.reset();

  Work();
  Start();
  const JobInfo job = Job(id);
  EXPECT_EQ(job.status, JobStatus::Succeeded);
  EXPECT_EQ(job.result,
            R"({"resource":"things/1","operation":"run","format":"json","capabilities":"Query,Sync","user":"ann",)"
            R"("isOwner":false,"mayEdit":true,"url":"http://example.org/rest/services/town/Probe",)"
            R"("input":{"transportType":"kelvoTransportTypeUrl"}})");
  EXPECT_FALSE(Find(id, "Sibling"));
  // Moving the row to another service hides the job from this one: knowing the id is not enough.
  Sql("UPDATE job SET service = 'elsewhere'");
  EXPECT_FALSE(Find(id));
}

TEST_F(JobsTest, AFailureKeepsItsTextAndProgress) {
  Start();
  const String id = Submit({"Probe", "run"});
  handler = [](RestCall&) {
    // The refusal is made before the progress report and raised after it, so the report must leave
    // the pending error text untouched.
    const HRESULT failure = Refuse(E_INVALIDARG, "No such parcel.");
    ReportJobProgress(40, "Cutting");
    Fail(failure);
  };
  Work();
  const JobInfo job = Job(id);
  EXPECT_EQ(job.status, JobStatus::Failed);
  EXPECT_THAT(job.error, HasSubstr(R"("message":"No such parcel.")"));
  EXPECT_EQ(Format("%d %s", job.percent, job.progress), "40 Cutting");
}

TEST_F(JobsTest, LongJobsOfOneServiceHoldUpNoOtherAndHaveNoDeadline) {
  Start();
  std::vector<String> ids;
  // More jobs than the machine has threads: with 8 threads, 12 of them, and still 4 where the
  // count is unknown and given as 0.
  for (unsigned i = 0; i < 4 + std::thread::hardware_concurrency(); ++i) ids.push_back(Submit({"Probe", "run"}));
  ids.push_back(Submit({"Probe", "query"}));
  Sql("UPDATE job SET service = 'other' WHERE operation = 'query'");
  std::atomic<bool> otherRan = false;
  // Each job of the first service blocks until the other service's job has run. Had they taken up
  // all places, that job could not start and the wait would fail.
  handler = [&](RestCall& call) {
    if (call.request.operation == "query") otherRan = true;
    // A job may wait more than an hour for a lock, unlike a request with its time limit.
    EXPECT_GT(LockWaitMilliseconds(), 60 * kMillisecondsPerMinute);
    EXPECT_TRUE(Eventually([&] { return otherRan.load(); }));
  };
  Work();
  // Brings the moved job back, as the lookups below are made from this service and would not find
  // it otherwise.
  Sql("UPDATE job SET service = 'town'");
  for (const String& id : ids) EXPECT_EQ(Job(id).status, JobStatus::Succeeded);
}

TEST_F(JobsTest, ThoseThatReadAndThoseThatWriteLeaveAPlaceToEachOther) {
  Start();
  // The first round queues many readers and one writer, the second many writers and one reader.
  // The single one is submitted last and is told apart by its operation "run", whichever kind it
  // is.
  for (const bool oneWrites : {true, false}) {
    std::vector<String> ids;
    for (unsigned i = 0; i < 4 + std::thread::hardware_concurrency(); ++i) {
      ids.push_back(Submit({.extension = "Probe", .operation = "query", .onlyReads = oneWrites}));
    }
    ids.push_back(Submit({.extension = "Probe", .operation = "run", .onlyReads = !oneWrites}));
    std::atomic<bool> oneRan = false;
    handler = [&](RestCall& call) {
      if (call.request.operation == "run") oneRan = true;
      EXPECT_TRUE(Eventually([&] { return oneRan.load(); }));
    };
    Work();
    // The handler refers to oneRan, which ends with this round.
    handler = nullptr;
    for (const String& id : ids) EXPECT_EQ(Job(id).status, JobStatus::Succeeded);
  }
}

TEST_F(JobsTest, AClientWhoseJobsFillThePlacesLeavesOneToEveryOther) {
  Start();
  std::vector<String> ids;
  // All these jobs read, so the split between readers and writers plays no part and the client
  // alone decides who gets a place.
  const auto submitAs = [&](const char* client, const char* operation) {
    Must(environment->SetProperty(kClientKey, client));
    ids.push_back(Submit({.extension = "Probe", .operation = operation, .onlyReads = true}));
  };
  for (unsigned i = 0; i < 4 + std::thread::hardware_concurrency(); ++i) submitAs("hog", "query");
  for (const char* client : {"ann", "bob"}) submitAs(client, "run");
  std::atomic<int> othersRan = 0;
  handler = [&](RestCall& call) {
    if (call.request.operation == "run") ++othersRan;
    // The hog's jobs hold their places until both others have started, so one place for ann and
    // bob together is not enough if the first to start waits there for the second.
    EXPECT_TRUE(Eventually([&] { return othersRan == 2; }));
  };
  Work();
  handler = nullptr;
  for (const String& id : ids) EXPECT_EQ(Job(id).status, JobStatus::Succeeded);
}

TEST_F(JobsTest, OneOfAReaderEndsADayAfterItsFirstStartAndItsInputGoes) {
  Town().extensions = {{"Probe", "Create"}};
  Start();
  const char* const input = R"({"replicaName":"Field","where":"long"})";
  std::map<String, String> ids;
  for (const char* privileges : {"edit", ""}) {
    Must(environment->SetProperty(c_portalPrivileges, privileges));
    ids[privileges] = Submit({"Probe", "run", "", input});
  }
  // A day is 86400000 milliseconds, so the first start now lies 100 seconds more than a day before
  // the submission and the limit has passed when the worker begins.
  Sql("UPDATE job SET begun = submitted - 86500000");
  handler = [&](RestCall&) {
    // The rights come from the submitting caller: the job with "edit" succeeds in spite of its old
    // start, while the reader's finds itself past its deadline.
    if (CurrentCaller().mayEdit) return;
    EXPECT_TRUE(Eventually([] { return IsPastDeadline(); }));
  };
  Work();
  handler = nullptr;
  EXPECT_EQ(Job(ids["edit"]).status, JobStatus::Succeeded);
  EXPECT_EQ(Job(ids[""]).status, JobStatus::Failed);
  EXPECT_EQ(Job(ids[""]).error, "The job took more than a day.");
  // Of the ended job's input the replica name stays, while the "where" is dropped.
  EXPECT_EQ(Job(ids[""]).request.input, R"({"replicaName":"Field"})");
}

TEST_F(JobsTest, AStateFolderThatWasDeletedIsMadeAnew) {
  Start();
  const String lost = Submit({"Probe", "run"});
  // A worker of the old folder gives way, since it keeps none of the new one's out.
  const auto worker = std::async(std::launch::async, [&] { Work(60'000); });
  // Looked up without a request, whose handler the job's thread would see too.
  ASSERT_TRUE(Eventually([&] {
    return QueryNumber(OpenHostDatabase(HostDatabaseFile(configuration)), "SELECT state FROM job") ==
           static_cast<int64_t>(JobStatus::Succeeded);
  }));
  // Renaming takes the folder from under the running worker while the files it has open stay
  // valid, much as deleting it would.
  std::filesystem::rename(configuration.state, folder.Path() / "gone");
  // Twenty seconds are well short of the idle minute, so a worker that is done by then has noticed
  // the loss and not merely run out of patience.
  EXPECT_EQ(worker.wait_for(std::chrono::seconds(20)), std::future_status::ready);
  EXPECT_FALSE(Find(lost));
  const String id = Submit({"Probe", "run"});
  Work();
  EXPECT_EQ(Job(id).status, JobStatus::Succeeded);
}

TEST_F(JobsTest, AfterTheDeathOfAWorkerOnlyReadingJobsRunAgainAndOnlyOnce) {
  Start();
  const auto submitReading = [&](const char* input) { return Submit({"Probe", "query", "", input, "", true}); };
  const String reading = submitReading("{}"), writing = Submit({"Probe", "run"});
  const String deadly = submitReading(R"({"deadly":true})");
  // Puts the rows in the state a dead worker leaves. The deadly job counts 2 attempts and fails
  // without another; the reading one counts 1 and may run again. The writing one also counts 1 but
  // fails, as a second run could save its edits twice.
  Sql("UPDATE job SET state = 3, attempts = iif(input LIKE '%deadly%', 2, 1)");
  Work();
  EXPECT_EQ(Job(reading).status, JobStatus::Succeeded);
  EXPECT_EQ(Job(deadly).status, JobStatus::Failed);
  EXPECT_EQ(Job(writing).status, JobStatus::Failed);
  EXPECT_THAT(Job(writing).error, HasSubstr("edits may have been saved"));
}

TEST_F(JobsTest, SubmittingStartsTheProgramAsWorker) {
  // Given this command, submitting starts a separate process, so the test never calls Work and has
  // to poll for the outcome.
  configuration.jobWorker = {testing_paths::Program(), "--jobs", "--log-level", "0", "--state", configuration.state};
  Start();
  const String id = Submit({"Probe", "run"});
  // The program has no such type, and says so.
  ASSERT_TRUE(Eventually([&] { return Job(id).status == JobStatus::Failed; }));
  EXPECT_THAT(Job(id).error, HasSubstr("'Probe', which is unknown"));
}

TEST_F(JobsTest, FilesGoAfterADayThoseOfJobsWithThemAfterAWeek) {
  Start();
  const path output = configuration.OutputFolder("town");
  for (const path& file :
       {output / "plain.json", output / "of job.json", output / "DurableUrl/kept.zip",
        configuration.UploadFolder() / "item/a.zip", path(JobWorkerLockName(configuration) + "-dead")}) {
    WriteWholeFile(file, "x");
  }
  const String id = Submit({"Probe", "run"});
  // Naming the file in the result is what ties it to the job. The folder path becomes a public
  // address on the way, with the space written as %20.
  handler = [&](RestCall& call) {
    AnswerBytes(call.response, Format(R"({"resultUrl":"%s/of job.json"})", output.string()));
  };
  Work();
  EXPECT_EQ(Job(id).result, R"({"resultUrl":"http://example.org/output/town/of%20job.json"})");

  // The sweep is told a later moment instead of the files being made older, so one set of files
  // serves for the three checks, which must go forward in time.
  const auto leftAfter = [&](int days) {
    SweepState(configuration, NowMoment() + days * kMillisecondsPerDay);
    std::set<String> names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(configuration.state)) {
      // Files directly in the state folder, such as the database, are left out of the list.
      if (entry.is_regular_file() && entry.path().parent_path() != configuration.state)
        names.insert(entry.path().stem());
    }
    return Join(std::vector(names.begin(), names.end()), ",");
  };
  EXPECT_EQ(leftAfter(0), "a,jobs-dead,kept,of job,plain");
  // After two days the plain output, the upload and the dead worker's lock are gone. The job's
  // file lasts until its job goes, and the one under DurableUrl outlives both.
  EXPECT_EQ(leftAfter(2), "kept,of job");
  EXPECT_EQ(leftAfter(8), "kept");
  EXPECT_FALSE(Find(id));
}

}  // namespace
}  // namespace kelvo::test
