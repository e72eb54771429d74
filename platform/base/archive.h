#pragma once

#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "base/files.h"

namespace kelvo {

// Files and folders, each under its own name with everything in it. A failure leaves no new archive.
void Zip(const path& archive, std::span<const path> entries);

// An absolute name, "..", or a link refuses the whole archive with E_ACCESSDENIED; more than `limit` unpacked bytes
// E_FAIL. A failure leaves nothing of the archive in the folder.
void Unzip(const path& archive, const path& folder, uint64_t limit);

struct ArchivedFile {
  String name;
  String beginning;
};
// Without its folders; of each file so many bytes.
std::vector<ArchivedFile> ListArchive(const path& archive, size_t beginningSize);

// Unpacks the file of that name, to be looked at piece by piece.
void ReadArchived(const path& archive, const String& name, const std::function<void(std::string_view piece)>& take);

}  // namespace kelvo
