#pragma once

#include <unistd.h>

#include <utility>

namespace kelvo {

// Owns a file descriptor; a negative one is none.
class FileHandle {
 public:
  explicit FileHandle(int descriptor) noexcept : m_descriptor(descriptor) {}
  FileHandle(FileHandle&& other) noexcept : m_descriptor(other.Detach()) {}
  ~FileHandle() {
    if (m_descriptor >= 0) close(m_descriptor);
  }

  int Get() const noexcept { return m_descriptor; }
  int Detach() noexcept { return std::exchange(m_descriptor, -1); }
  explicit operator bool() const noexcept { return m_descriptor >= 0; }

 private:
  int m_descriptor;
};

}  // namespace kelvo
