#pragma once

#include <span>
#include <string_view>

#include "geodatabase/workspace.h"
#include "module/class_identity.h"
#include "module/messages.h"

// What both configuration factories do when a service is removed.
namespace orvane {

// The factory that removes, for the log and for error information.
struct Remover {
  const ClassIdentity& identity;
  const char* method;

  // Logs the message with the thread's error text behind it, and makes the message the error information: E_FAIL.
  [[noreturn]] void Fail(Msg message, int32_t logCode) const;
  // Datasets go in one transaction, with their attachments and relationship classes.
  void DeleteDatasets(IWorkspace* workspace, std::span<const String> names, bool ownDomains = false) const;
  // `left` names what should have gone and has not, or could not be told: then the log says so, in place of success.
  void LogFinished(std::span<const String> left) const;
};

// The thread's error text, for the log.
String TakeReason();

// The name under which a dataset is deleted: that of its feature dataset, where it lies in one.
String GetNameToDelete(IDataset* dataset);

}  // namespace orvane
