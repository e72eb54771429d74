#pragma once

#include <map>

#include "geodatabase/replicas/scope.h"

// An error names rows by class and object id, which are each file's own. Those in a copy name the copy's rows, and none
// where the copy lacks it.
namespace kelvo::replicas {

class NamedRows {
 public:
  explicit NamedRows(Scope& scope) : m_scope(scope) {}

  bool HoldsErrors(const Share& share) const;

  // For a new copy, whose rows have the ids of the server's.
  void NameThoseOf(IWorkspace& copy) const;

  // For a download: notes what these cells of the share's fields name.
  void Note(const Share& share, const Cell* cells);
  // The start of the script: which row of the server is which.
  String Script(Moment moment) const;
  // For its end: rows that other programs have saved anew may have other object ids.
  String RenewIds() const;
  // A column of the delta's row `d` as the copy is to have it.
  String ValueOf(const Share& share, const Field& field) const;

 private:
  // `find` makes SQL that finds the object id in that class of the copy.
  String InCopy(const Share& share, const Field& field, std::string_view row,
                const std::function<String(const Share& named, const String& id)>& find) const;

  Scope& m_scope;
  std::map<int64_t, IdSet> m_named;  // by class
};

}  // namespace kelvo::replicas
