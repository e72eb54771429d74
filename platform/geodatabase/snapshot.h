#pragma once

// Several searches that see the same rows, whatever others commit meanwhile. It needs no history and holds up no edit.

#include <memory>

#include "com/hresult.h"

namespace kelvo {

class IWorkspace;

// While it lives, the connection of the workspace reads the file as it was at Take. Like a recycling cursor it ends
// when a unit of work starts on that connection.
class Snapshot {
 public:
  Snapshot();
  ~Snapshot();

  void Take(IWorkspace* workspace);

 private:
  class Hold;
  std::unique_ptr<Hold> m_hold;
};

}  // namespace kelvo
