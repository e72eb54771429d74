/*
 * Builds the small geodatabase that tests of messages start from, created and filled anew by each
 * constructor call. Tests rely on the order of insertion, which gives the wells the ids 1 to 3.
 */
#pragma once

#include "geodatabase/attachments.h"
#include "support/test_service.h"

namespace kelvo::test {

// Layer 0 "wells" with three rows and attachments; table 1 "visits", related to it.
struct Wells : TestGeodatabase {
  explicit Wells(Registration registration = Registration::NotVersioned)
      : wells(Create(Class("wells").Points().Text("name", 20).Integer("depth").History(registration))),
        visits(Create(Class("visits").Integer("well").Text("note", 20))) {
    Insert(wells, {{"name", "Old"}, {"depth", 10}, {"shape", Point(0, 0)}});
    Insert(wells, {{"name", "New"}, {"depth", 20}, {"shape", Point(1000, 1000)}});
    Insert(wells, {{"name", "Far"}, {"depth", 20}, {"shape", Point(111319.49, 2000)}});
    // Refers to well 2, New, the only one with a visit.
    Insert(visits, {{"well", 2}, {"note", "dry"}});
    Relate("well_visits", wells, visits, "well");
    EnableAttachments(wells);
  }

  ComPtr<ITable> wells, visits;
};

}  // namespace kelvo::test
