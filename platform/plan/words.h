/*
 * Pairs the words of a plan with their enum values, for ReadWord to look up, and finds fields by
 * their full name. The words are part of the plan format: if one is renamed here, plans that use
 * the old word are no longer understood.
 */
#pragma once

#include "plan/preparation.h"

// The words of a plan that more than one of its members uses.
namespace kelvo::plan {

inline constexpr CodeText kHistories[] = {
    Word(Registration::NotVersioned, "none"),
    Word(Registration::ArchivingOnly, "archive"),
    Word(Registration::BranchVersioned, "branches"),
    Word(Registration::Versioned, "versions"),
    Word(Registration::VersionedWithArchiving, "versionsWithArchive"),
};

// The same holds for field types. A type without a line here cannot be asked for through this
// table.
inline constexpr CodeText kFieldTypes[] = {
    Word(FieldType::SmallInteger, "SmallInteger"),
    Word(FieldType::Integer, "Integer"),
    Word(FieldType::BigInteger, "BigInteger"),
    Word(FieldType::Single, "Single"),
    Word(FieldType::Double, "Double"),
    Word(FieldType::String, "String"),
    Word(FieldType::Date, "Date"),
    Word(FieldType::DateOnly, "DateOnly"),
    Word(FieldType::TimeOnly, "TimeOnly"),
    Word(FieldType::TimestampOffset, "TimestampOffset"),
    Word(FieldType::GUID, "GUID"),
    Word(FieldType::GlobalID, "GlobalID"),
    Word(FieldType::Blob, "Blob"),
    Word(FieldType::Raster, "Raster"),
    Word(FieldType::XML, "XML"),
    Word(FieldType::OID, "OID"),
    Word(FieldType::Geometry, "Geometry"),
};

// As Fields::Find, which would take "old.name" for "name".
inline int FindWholeName(const Fields& fields, std::string_view name) {
  const int position = fields.Find(name);
  return position >= 0 && EqualNoCase(fields[position].name, name) ? position : -1;
}

}  // namespace kelvo::plan
