#pragma once

#include <optional>
#include <string_view>

#include "com/date.h"
#include "com/hresult.h"

// Requests that run later, in a process of their own.
namespace kelvo {

struct HostConfiguration;

// Only Submitted, Executing, Succeeded and Failed occur here.
enum class JobStatus {
  New,
  Submitted,
  Waiting,
  Executing,
  Succeeded,
  Failed,
  TimedOut,
  Cancelling,
  Cancelled,
  Deleting,
  Deleted
};

// A request that runs later, in the environment and on the service of the request that submits it.
struct JobRequest {
  String extension;  // The type of the server object.
  String operation;
  String resource;
  String input;
  String capabilities;
  bool onlyReads = false;  // It may be ended at any time and begun anew.
};

struct JobInfo {
  String id;
  JobRequest request;
  JobStatus status = JobStatus::New;
  String result;  // The operation's answer when it succeeded; its "resultUrl" is public, and stays after a failure.
  String error;   // A text, or the JSON object of the error.
  String progress;
  int percent = -1;
  Moment submitted = 0;
  Moment updated = 0;
};

// Stores the job, sees to a worker and gives the job's id. "async" leaves the input, and an embedded result becomes one
// by URL.
String SubmitJob(const JobRequest& request);
// Nothing also for a job of another service, or of another extension than the one that is being asked.
std::optional<JobInfo> GetJob(std::string_view id);

// For the running operation; nothing happens outside a job.
void ReportJobProgress(int percent, std::string_view text);

// The job worker: runs the jobs of the configuration's state folder side by side, each on a thread and on the service
// that it was submitted to. Returns when none has waited for that long. When the process that started it has gone, it
// begins no more, gives back the jobs that only read, and sees the others to their end.
void RunJobs(const HostConfiguration& configuration, int64_t idleMilliseconds = 60'000);

}  // namespace kelvo
