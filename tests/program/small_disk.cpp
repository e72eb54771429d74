#include "program/small_disk.h"

#include <cstdlib>

#include "base/text.h"

namespace kelvo::test {

bool MayMountDisk(const path& disk) {
  CreateFolder(disk);
  const String mount = "unshare --mount --map-root-user mount -t tmpfs none " + disk.string();
  return std::system((mount + " 2>/dev/null").c_str()) == 0;
}

std::vector<String> OnSmallDisk(const path& disk, std::string_view first) {
  return {"/usr/bin/unshare",
          "--mount",
          "--map-root-user",
          "/bin/sh",
          "-c",
          Format(R"(mount -t tmpfs -o size=60m none "$0" && %s && exec "$@")", first),
          disk};
}

}  // namespace kelvo::test
