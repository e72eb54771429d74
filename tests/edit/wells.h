/*
 * Provides a small database of wells and their visits, with helpers to read it back, branch it and
 * write features for requests. The constructor creates and relates the tables before it inserts
 * rows, so the ids 1 and 2 are fixed for the tests.
 */
#pragma once

#include <gmock/gmock.h>

#include "base/text.h"
#include "geodatabase/table_info.h"
#include "geodatabase/versions.h"
#include "support/geodatabase.h"
#include "support/test_service.h"

namespace kelvo::test {

// Layer 0 with the wells "Old" (1) and "Deep" (2), and table 1 with one visit of the first, which goes with its well.
struct Wells {
  explicit Wells(Registration registration = Registration::NotVersioned) {
    wells = data.Create(
        Class("wells").Points().Text("name", 10).Integer("depth", Range("depths", 0, 9999)).History(registration));
    visits = data.Create(Class("visits").Integer("well").Text("note").History(registration));
    data.Relate("well_visits", wells, visits, "well", true);
    Insert(wells, {{"name", "Old"}, {"depth", 12}, {"shape", Point(3, 4)}});
    Insert(wells, {{"name", "Deep"}, {"depth", 90}, {"shape", Point(5, 6)}});
    Insert(visits, {{"well", 1}, {"note", "dry"}});
  }

  String Names() const { return Join(Rows(wells, "name"), ","); }
  String GlobalId(int64_t id) const { return ValueOf(wells, id, "global_id").AsText(); }

  // One that everybody may edit.
  ComPtr<IVersion> Branch(std::string_view name) const {
    ComPtr<IVersion> branch;
    Must(query<IVersion>(data.Get())->CreateVersion(name, -1, branch.Out()));
    Must(branch->SetAccess(static_cast<int32_t>(VersionAccess::Public)));
    return branch;
  }

  // Declared before the tables, so that they are released before the database they came from.
  TestGeodatabase data;
  ComPtr<ITable> wells, visits;
};

// The session must be started before editing can start in it. It is detached at the end, and the
// returned id is what a later request names it by.
inline Guid StartEditSession(IVersion* branch) {
  const Guid session = NewGuid();
  const auto sessions = query<IBranchSessions>(branch);
  Moment start = 0;
  Must(sessions->Start(session));
  Must(sessions->StartSessionEditing(&start));
  sessions->Detach();
  return session;
}

// A feature to add.
inline String Well(std::string_view name, int depth = 1) {
  // The name goes into the JSON unescaped, so it must hold no quote or backslash. The field takes
  // at most 10 characters.
  return Format(R"({"attributes": {"name": "%s", "depth": %d}, "geometry": {"type": "Point", "coordinates": [1, 2]}})",
                name, depth);
}

}  // namespace kelvo::test
