#pragma once

#include <span>

#include "edit/append/appender.h"
#include "edit/engine.h"

// Runs an append: the rows of its sources into their layers.
namespace orvane {

struct AppendOptions {
  bool truncateExisting = false;
  // Rows that match on the field are updated, the others inserted. All below count only with it.
  bool upsert = false;
  String upsertMatchingField;
  bool skipInserts = false, skipUpdates = false, updateGeometry = true;
};

// Those that failed, and those of an upsert that repeat the key of another; not those that the options skip.
struct LeftOutRows {
  int64_t count = 0;
  String firstReason;
};

// The work of an edit of the kind Append: writes each source, from its start, into its layer, and reports to a job how
// far it is. Without rollbackOnFailure rows that fail are left out. A source that fails, or of which no row is stored,
// always fails the edit, which also undoes a truncation.
LeftOutRows PerformAppend(std::span<const AppenderPtr> appenders, const AppendOptions& options, EditSession& session);

int64_t CountRowsRead(std::span<const AppenderPtr> appenders);

}  // namespace orvane
