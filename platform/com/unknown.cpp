#include "com/unknown.h"

namespace kelvo {

uint32_t ObjectRoot::DropReference() noexcept {
  const uint32_t left = m_references.fetch_sub(1, std::memory_order_acq_rel) - 1;
  if (left == 0) {
    // A destructor that hands `this` to somebody must not come back here.
    m_references.store(1u << 30, std::memory_order_relaxed);
    delete this;
  }
  return left;
}

}  // namespace kelvo
