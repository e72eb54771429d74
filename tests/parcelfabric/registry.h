#pragma once

#include "geodatabase/versions.h"
#include "support/cadastre.h"
#include "support/test_service.h"

namespace kelvo::test {

inline constexpr char kSession[] = "{11111111-1111-1111-1111-111111111111}";

// With all its capabilities.
Sibling ParcelFabricSibling();

// A cadastre with its servers. Lay out the land first: the first request saves it, starts the service with `options`,
// and has Ann edit her version "ann.v1" in the session kSession.
class Registry : public Cadastre {
 public:
  using Cadastre::Cadastre;

  TestService& Service();
  Answer Ask(std::string_view resource, std::string_view operation = "", std::string_view input = "",
             std::string_view format = "json");
  // In Ann's version and session, under the cadastre's record; `members` may name others.
  Answer Try(std::string_view operation, std::string_view members);
  // The same; throws unless it succeeds.
  Answer Do(std::string_view operation, std::string_view members);

  // As requests name them.
  String Layer(std::string_view table) const;
  String Named(const ParcelReference& parcel) const;
  String List(const Parcels& parcels) const;
  // The members of a divide into `count` parts by lines that run east, from the north; `more` stand in their place.
  String Dividing(const ParcelReference& parcel, std::string_view option, int count, double size,
                  std::string_view more = "") const;

  // As they stand in Ann's version.
  ComPtr<ITable> Edited(std::string_view table);
  std::vector<String> Now(std::string_view table, std::string_view fields, std::string_view where = kCurrent);
  Parcels ParcelsNow(std::string_view table);
  std::vector<String> EverythingNow();
  std::vector<String> ErrorsNow();

  static constexpr std::string_view kCurrent = "RetiredByRecord IS NULL";

  ServiceOptions options = {.caller = {.user = "ann"}, .siblings = {kVersionManagementServer, ParcelFabricSibling()}};

 private:
  ComPtr<IVersion> Version();

  std::optional<TestService> m_service;
};

}  // namespace kelvo::test
