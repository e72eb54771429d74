#pragma once

#include <sqlite3.h>

#include "base/deadline.h"
#include "base/sqlite.h"

namespace kelvo::schema {

// All statements of its lifetime see one state of the file.
class ReadTransaction {
 public:
  explicit ReadTransaction(SqliteConnection& connection) : m_connection(connection) {
    if (connection.InTransaction()) return;
    connection.Execute("BEGIN");
    m_started = true;
  }
  ~ReadTransaction() {
    const DeadlineScope unhurried({});
    if (m_started) sqlite3_exec(m_connection.Handle(), "COMMIT", nullptr, nullptr, nullptr);
  }

 private:
  SqliteConnection& m_connection;
  bool m_started = false;
};

}  // namespace kelvo::schema
