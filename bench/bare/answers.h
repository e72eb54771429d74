#pragma once

#include <cstdlib>
#include <string_view>

#include "bare/database.h"

struct PJconsts;

namespace bare {

// Grows by realloc, which moves a large block without copying it.
class Buffer {
 public:
  // Room for that many bytes more; End says how far they were written.
  char* Room(size_t size);
  void End(const char* at) { m_size = at - m_bytes.get(); }
  char* Data() const { return m_bytes.get(); }
  size_t Size() const { return m_size; }

 private:
  std::unique_ptr<char, void (*)(void*)> m_bytes{nullptr, std::free};
  size_t m_size = 0, m_capacity = 0;
};

struct Answer {
  Buffer buffer;
  std::string_view body;
  // The SHA-256 of the body, which every answer to a query carries.
  std::string tag;
};

std::string EntityTag(std::string_view body);

struct Window {
  double west, south, east, north;
};

// Answers queries for all fields of the table "sites". `head` is what stands before the first feature.
class Reader {
 public:
  explicit Reader(const std::string& file);

  Answer PointsAsJson(std::string_view head);
  Answer PointsAsJson(std::string_view head, const Window& window);
  // `resolution` is that of the grid in the head.
  Answer PointsAsPbf(std::string_view head, double resolution);
  // In longitude and latitude.
  Answer PolygonsAsJson(std::string_view head);

 private:
  Database m_database;
  Statement m_all, m_inWindow;
  std::shared_ptr<PJconsts> m_projection;
};

}  // namespace bare
