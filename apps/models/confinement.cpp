#include "confinement.h"

#include <linux/audit.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstddef>
#include <system_error>
#include <utility>
#include <vector>

namespace kelvo::models {
namespace {

constexpr rlim_t kLargestAnswer = 1ULL << 30;

#if defined(__x86_64__)
constexpr uint32_t kArchitecture = AUDIT_ARCH_X86_64;
#elif defined(__aarch64__)
constexpr uint32_t kArchitecture = AUDIT_ARCH_AARCH64;
#else
#error "Name this machine's AUDIT_ARCH_ constant here."
#endif

constexpr uint32_t kAllowedCalls[] = {SYS_write,   SYS_writev,        SYS_close,     SYS_brk,
                                      SYS_mmap,    SYS_munmap,        SYS_mremap,    SYS_futex,
                                      SYS_madvise, SYS_clock_gettime, SYS_getrandom, SYS_exit_group};

void Check(int result, const char* what) {
  if (result != 0) throw std::system_error(errno, std::generic_category(), what);
}

}  // namespace

void LimitResources(const Limits& limits) {
  const std::pair<int, rlim_t> all[] = {{RLIMIT_AS, limits.memory},
                                        {RLIMIT_FSIZE, kLargestAnswer},
                                        {RLIMIT_CPU, static_cast<rlim_t>(limits.seconds)},
                                        {RLIMIT_CORE, 0}};
  for (const auto& [resource, most] : all) {
    rlimit limit{};
    Check(getrlimit(resource, &limit), "getrlimit");
    limit.rlim_cur = limit.rlim_max = std::min(limit.rlim_max, most);
    Check(setrlimit(resource, &limit), "setrlimit");
  }
  // The server keeps the time too, but may be killed meanwhile.
  alarm(static_cast<unsigned>(limits.seconds));
}

// Other calls fail instead of ending the process: the C library looks for time zones and the like, and does without.
void GiveUpSystemCalls() {
  std::vector<sock_filter> filter = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, arch)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, kArchitecture, 1, 0),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_KILL_PROCESS),
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
  };
  for (const uint32_t call : kAllowedCalls) {
    filter.push_back(BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, call, 0, 1));
    filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW));
  }
  filter.push_back(BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPERM));
  const sock_fprog program{static_cast<unsigned short>(filter.size()), filter.data()};

  // They lead to the server's log.
  close(STDOUT_FILENO);
  close(STDERR_FILENO);
  Check(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), "prctl");
  // A kernel without such filters says EINVAL. The reader knows no files but those of the request even then.
  if (prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program) != 0 && errno != EINVAL) Check(-1, "seccomp");
}

}  // namespace kelvo::models
