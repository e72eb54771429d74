#pragma once

#include <string_view>

#include "com/work.h"
#include "host/jobs.h"
#include "host/routes.h"
#include "module/platform.h"

// Requests that run later, for any server. A job is the client's own request, made again without "async": the same
// route, rule and caller. What its handler answers then is the job's result. Its id cannot be guessed and is
// all that tells its client from the others who may poll, as the name of a result file is.
namespace orvane {

inline constexpr char kNoJobs[] = "Resource: jobs is not supported. Resource: job is supported.";

struct SubmittedJob {
  String id, statusUrl;
};

// Nothing may fail after it: a client that sees an error would send its edits again. What `onlyReads` ends with its
// server, and begins anew with the next. Readers' routes do so in any case.
SubmittedJob SubmitAsJob(const RestCall& call, bool onlyReads = false);
// The same, with a line in the log and the answer {"statusUrl"}.
void AnswerWithJob(RestCall& call, std::string_view method, int32_t logCode, bool onlyReads = false);

// The job of the address jobs/*, or the answer 403. `judgeCaller` comes before that answer, so that whom it refuses
// does not learn which jobs there are; it is given the job's operation, which is empty when there is none.
JobInfo FindJob(RestCall& call, std::string_view method,
                const Work<void(std::string_view operation)>& judgeCaller = {});

enum class JobState { Pending, InProgress, Completed, Failed };
const char* StateText(JobState state);

// What a client that polls may learn.
struct JobOutcome {
  JobState state = JobState::Pending;
  // Null unless it is completed, or has failed with a result file: then its address.
  ComPtr<IJSONObject> result;
  // Null unless it has failed with an error document; JobInfo::error is then a plain text.
  ComPtr<IJSONObject> error;
  Moment lastUpdated = 0;
};
JobOutcome OutcomeOf(const JobInfo& job, Moment now);

}  // namespace orvane
