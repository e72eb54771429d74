#pragma once

#include "geodatabase/history/class_history.h"
#include "geodatabase/history/image_rows.h"

namespace kelvo {
struct HistoryState;
}

// Functions throw.
namespace kelvo::history {

// The changed rows that `pairs` names: a SELECT of fid and the numbers of two images, `earlier` and `later`, either of
// which may be NULL. With `byValue` an update that left all values as they were is none, unless `changed` holds, which
// is SQL for the images `o` and `n`.
ImagePairs ReadPairs(SqliteConnection& connection, const ClassHistory& history, std::string_view pairs, bool byValue,
                     std::string_view changed = "0");

// `from` 0: what the branch itself has changed.
ImagePairs ReadDifferences(HistoryState& state, const ClassHistory& history, int64_t version, Moment from, Moment to);

struct TouchedRow {
  int64_t objectId = 0;
  int64_t times = 0;
  int64_t lastImage = 0;
};

// Every row that was written after `from` and up to `to`, whatever came of it; ascending by object id.
std::vector<TouchedRow> ReadTouched(SqliteConnection& connection, const ClassHistory& history, int64_t version,
                                    Moment from, Moment to);

}  // namespace kelvo::history
