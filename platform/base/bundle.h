#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <ostream>
#include <string_view>
#include <vector>

// How files travel to and from the program kelvo-models: one after the other in a single file, so that no name that a
// client has chosen ever reaches the disk. That program is not linked to the platform, hence all of this is inline.
//
//   kelvo-models REQUEST ANSWER [EXPORTER NAME]...
//
// reads a model. The request has the main file first. The answer begins with the entry "bounds" (six doubles: the low
// and the high x, y and z of the model) and goes on with the files made, or has the one entry "error".
//
//   kelvo-models REQUEST ANSWER WIDTH
//
// makes a picture as wide. The request has one, named as its format. The answer has the new one, or nothing when the
// old one is not wider.
namespace kelvo::models {

inline constexpr char kBoundsEntry[] = "bounds";
inline constexpr char kErrorEntry[] = "error";

// What one process may take.
struct Limits {
  uint64_t memory;
  int seconds;
};
inline constexpr Limits kModelLimits{2ULL << 30, 60}, kPictureLimits{512ULL << 20, 5};

struct BundleEntry {
  std::string_view name, bytes;
};

inline void WriteEntry(std::ostream& bundle, const BundleEntry& entry) {
  for (const std::string_view part : {entry.name, entry.bytes}) {
    const uint64_t size = part.size();
    bundle.write(reinterpret_cast<const char*>(&size), sizeof size);
    bundle.write(part.data(), static_cast<std::streamsize>(size));
  }
}

// Views into `bundle`; none for one that is cut or malformed.
inline std::optional<std::vector<BundleEntry>> ReadEntries(std::string_view bundle) {
  std::vector<BundleEntry> entries;
  while (!bundle.empty()) {
    BundleEntry& entry = entries.emplace_back();
    for (std::string_view* part : {&entry.name, &entry.bytes}) {
      uint64_t size = 0;
      if (bundle.size() < sizeof size) return std::nullopt;
      std::memcpy(&size, bundle.data(), sizeof size);
      bundle.remove_prefix(sizeof size);
      if (bundle.size() < size) return std::nullopt;
      *part = bundle.substr(0, size);
      bundle.remove_prefix(size);
    }
  }
  return entries;
}

}  // namespace kelvo::models
