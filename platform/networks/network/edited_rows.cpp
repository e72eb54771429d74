/*
 * Turns the attributes that a client sends into an Association or a SubnetworkSource, and rejects
 * a value of the wrong kind with words that name its column. Three Read overloads, for numbers,
 * whole numbers and GUIDs, do the converting, and the functions for whole rows are built on them.
 * ReadChangeableColumns stands apart so that an update can use it without touching features or
 * units.
 */
#include "networks/network/edited_rows.h"

#include <cmath>

#include "base/text.h"
#include "json/vocabulary.h"
#include "networks/making.h"
#include "networks/network/tables.h"

namespace kelvo {
namespace network {
namespace {

[[noreturn]] void RejectValue(Column column, std::string_view wanted) {
  Reject(E_INVALIDARG, Format("%s must be %s.", column, wanted));
}

// All three leave the value alone when the row does not have the column; null is "not given".
void Read(IPropertySet* row, Column column, std::optional<double>* number) {
  const Variant* value = row->Find(column);
  if (!value) return;
  *number = value->IsNothing() ? std::nullopt : value->AsNumber();
  // Nothing may come out only if null went in; otherwise the value was no number.
  if (!*number && !value->IsNothing()) RejectValue(column, "a number");
}

void Read(IPropertySet* row, Column column, int32_t* number) {
  // Starting from the present number keeps it when the column is missing. Null ends as -1.
  std::optional<double> read = *number;
  Read(row, column, &read);
  // The range test is negated so that NaN fails as well. 2147483647 passes, while 1.5 and
  // -2147483648 do not.
  if (read && !(std::abs(*read) <= INT32_MAX && *read == std::trunc(*read))) RejectValue(column, "a whole number");
  *number = static_cast<int32_t>(read.value_or(-1));
}

void Read(IPropertySet* row, Column column, Guid* id) {
  const Variant* value = row->Find(column);
  // Empty text counts as null, and both leave the id as it was.
  if (!value || value->IsNothing() || (value->IsText() && value->Text().empty())) return;
  const std::optional<Guid> given = GuidOf(value->Text());
  if (!given) RejectValue(column, "a GUID");
  *id = *given;
}

void ReadFeature(IPropertySet* row, Column sourceColumn, int32_t* sourceId, Column featureColumn, Guid* feature) {
  Read(row, sourceColumn, sourceId);
  Read(row, featureColumn, feature);
  // A null source has become -1 by now. 0 gets through here, but Tables::FindSource knows no such
  // source.
  if (*sourceId < 0) RejectValue(sourceColumn, "given");
  if (*feature == kNullGuid) RejectValue(featureColumn, "given");
}

// Takes a word of the vocabulary in upper or lower case, or the code written as digits.
std::optional<AssociationType> TypeIn(std::string_view text) {
  const std::optional<int32_t> word = CodeOfNoCase(utilityNetworkAssociationTypes, text);
  const int64_t code = word ? *word : ParseInteger(text).value_or(0);
  const auto type = static_cast<AssociationType>(code);
  // The cast could cut a larger number down to a valid code, so the number itself must fit 32 bits
  // too.
  return std::in_range<int32_t>(code) && IsValid(type) ? std::optional(type) : std::nullopt;
}

// Text that TypeIn does not know goes on to Read, which rejects what is no number. A missing or
// null type gives -1.
AssociationType ReadType(IPropertySet* row) {
  const Variant* value = row->Find(kType);
  const std::optional<AssociationType> named = value && value->IsText() ? TypeIn(value->Text()) : std::nullopt;
  if (named) return *named;
  int32_t number = -1;
  Read(row, kType, &number);
  return static_cast<AssociationType>(number);
}

}  // namespace

// Columns that were not sent keep what `association` holds, so an update has to pass in the stored
// values. Visibility is read as a number: 0 and null give false, any other number true.
void ReadChangeableColumns(IPropertySet* row, Association* association) {
  for (const EndColumns& columns : kEnds) Read(row, columns.terminal, &(association->*columns.end).terminalId);
  std::optional<double> visible = association->contentVisible;
  Read(row, kContentVisible, &visible);
  association->contentVisible = visible.value_or(0) != 0;
  Read(row, kPercentAlong, &association->percentAlong);
}

}  // namespace network

using namespace network;

AssociationType ParseAssociationType(std::string_view text) {
  const std::optional<AssociationType> type = TypeIn(text);
  if (!type) Fail(E_INVALIDARG, Format("'%s' is no association type.", text));
  return *type;
}

Association ReadAssociation(IPropertySet* row) {
  Association association;
  Read(row, kGlobalIdColumn, &association.id);
  association.type = ReadType(row);
  for (const EndColumns& columns : kEnds) {
    AssociationEnd& end = association.*columns.end;
    ReadFeature(row, columns.source, &end.sourceId, columns.feature, &end.id);
    Read(row, columns.firstUnit, &end.firstUnit);
    Read(row, columns.lastUnit, &end.lastUnit);
  }
  ReadChangeableColumns(row, &association);
  return association;
}

SubnetworkSource ReadSubnetworkSource(IPropertySet* row) {
  SubnetworkSource source;
  Read(row, kGlobalIdColumn, &source.id);
  ReadFeature(row, kSourceId, &source.sourceId, kFeatureId, &source.feature);
  Read(row, kTerminalId, &source.terminalId);
  for (const auto& [column, member] : kSubnetworkTexts) {
    if (const Variant* value = row->Find(column); value && !value->IsNothing()) source.*member = value->AsText();
    // The two names that CheckSubnetworkSource demands as well. Missing, null and empty are
    // rejected alike.
    const bool isNeeded = member == &SubnetworkSource::source || member == &SubnetworkSource::subnetwork;
    if (isNeeded && (source.*member).empty()) RejectValue(column, "given");
  }
  return source;
}

}  // namespace kelvo
