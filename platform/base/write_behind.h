#pragma once

#include <string_view>
#include <thread>

// The system keeps what is written to a file in memory for half a minute, so a commit after long work waits for the
// disk to take all of it. This sends it off while the work goes on. It promises nothing: the commit's own sync does.
namespace kelvo {

// Its end closes the file, which drops the process's SQLite locks on it: it must outlive the connections.
class WriteBehind {
 public:
  void Start(std::string_view file);

 private:
  std::jthread m_thread;
};

}  // namespace kelvo
