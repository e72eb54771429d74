#pragma once

#include <string_view>

#include "base/deadline.h"
#include "base/property_set.h"

// Results leave the last tenth of the disk free.
namespace kelvo {

struct HostConfiguration;

// One request's part in that, on its thread. When the room runs out, results go before their day is over: the oldest of
// the request's own client first, then those of others that are older than an hour. If that is not enough, the request
// is ended.
class ResultSpace final : public WorkWatch {
 public:
  static constexpr char kRefusal[] =
      "The disk has no room for results: its last tenth is kept free for edits. Try again later, or ask for less.";

  // `outer` may end the request too, and may be null.
  ResultSpace(const HostConfiguration& host, IPropertySet* environment, WorkWatch* outer);
  ResultSpace(const ResultSpace&) = delete;
  ~ResultSpace();

  bool MayGoOn(int64_t now) noexcept override;
  bool IsUsedUp() const { return m_isUsedUp; }

 private:
  friend void ClaimResultSpace(uint64_t bytes);
  friend void KeepResult(std::string_view file);

  const HostConfiguration& m_host;
  const String m_client;
  WorkWatch* m_outer;
  ResultSpace* m_outerSpace;
  int64_t m_nextLook = 0;
  uint64_t m_claimed = 0;
  bool m_writes = false;
  bool m_isUsedUp = false;
};

// Before a request writes results, of which so many bytes are certain: fails when there is no room, which is then
// watched until the request ends. Nothing happens outside of a host.
void ClaimResultSpace(uint64_t bytes = 0);
// Notes whose that result file is.
void KeepResult(std::string_view file);

}  // namespace kelvo
