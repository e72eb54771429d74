#pragma once

#include <string>

namespace kelvo {

// Nobody is meant to write it, also not a user whom the system would let write anything.
bool IsFrozen(const std::string& file);
// The file and its folder, since the log of a writer lies beside it.
bool MayWriteDatabase(const std::string& file);
// On a share, where the locks and the log of SQLite do not hold between machines.
bool LiesOnNetwork(const std::string& file);

}  // namespace kelvo
