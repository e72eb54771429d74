#pragma once

#include "base/files.h"

namespace kelvo::test {

// Fails the test unless the geodatabase is sound: its pages and spatial indexes by SQLite's judgement, its histories by
// what class_history.h and first_rows.h promise. A TestGeodatabase asks it of its file when it goes.
void CheckFile(const path& file);

}  // namespace kelvo::test
