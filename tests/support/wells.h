#pragma once

#include <gmock/gmock.h>

#include "base/text.h"
#include "geodatabase/attachments.h"
#include "geodatabase/table_info.h"
#include "geodatabase/versions.h"
#include "support/geodatabase.h"
#include "support/test_service.h"

namespace kelvo::test {

struct WellRow {
  const char* name;
  int depth;
  double x, y;
};

// Layer 0 with the wells, "Old" (1) and "Deep" (2) unless others are given, and table 1 with one visit of the first,
// which goes with its well.
struct Wells : TestGeodatabase {
  explicit Wells(Registration registration = Registration::NotVersioned,
                 std::initializer_list<WellRow> rows = {{"Old", 12, 3, 4}, {"Deep", 90, 5, 6}}) {
    wells = Create(
        Class("wells").Points().Text("name", 10).Integer("depth", Range("depths", 0, 9999)).History(registration));
    visits = Create(Class("visits").Integer("well").Text("note").History(registration));
    Relate("well_visits", wells, visits, "well", true);
    for (const auto& [name, depth, x, y] : rows)
      Insert(wells, {{"name", name}, {"depth", depth}, {"shape", Point(x, y)}});
    Insert(visits, {{"well", 1}, {"note", "dry"}});
  }

  String Names() const { return Join(Rows(wells, "name"), ","); }
  String GlobalId(int64_t id) const { return ValueOf(wells, id, "global_id").AsText(); }

  // One that everybody may edit.
  ComPtr<IVersion> Branch(std::string_view name) const {
    const ComPtr<IVersion> branch = query<IVersion>(Get())->CreateVersion({name, -1});
    branch->SetAccess(static_cast<int32_t>(VersionAccess::Public));
    return branch;
  }

  ComPtr<ITable> wells, visits;
};

// Far enough apart to be told from each other in degrees, and with attachments.
struct ThreeWells : Wells {
  explicit ThreeWells(Registration registration = Registration::NotVersioned)
      : Wells(registration, {{"Old", 10, 0, 0}, {"New", 20, 1000, 1000}, {"Far", 20, 111319.49, 2000}}) {
    EnableAttachments(wells);
  }
};

inline Guid StartEditSession(IVersion* branch) {
  const Guid session = NewGuid();
  const auto sessions = query<IBranchSessions>(branch);
  sessions->Start(session);
  sessions->StartSessionEditing();
  sessions->Detach();
  return session;
}

// A feature to add.
inline String Well(std::string_view name, int depth = 1) {
  return Format(R"({"attributes": {"name": "%s", "depth": %d}, "geometry": {"type": "Point", "coordinates": [1, 2]}})",
                name, depth);
}

}  // namespace kelvo::test
