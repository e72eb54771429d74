#pragma once

// The rows of one layer as a converter writes them: the chosen fields in the order of their table.

#include <optional>

#include "com/work.h"
#include "converters/coded_values.h"
#include "converters/conversion.h"
#include "sql/date_ways.h"

namespace orvane {

class ExportedRows {
 public:
  struct Options {
    // Fields with coded values, and the subtype field, become texts with the names of their codes.
    bool describeCodes = false;
    bool withBlobs = false;
    // Dates come out in UTC, as in a query. Where nothing but the day is left of them, that of the map's zone counts.
    bool datesAreDays = false;
  };
  // One cell for each field, good during the call.
  using Visit = Work<void(const Cell* row)>;

  ExportedRows(const ExportedLayer& layer, const Options& options);

  const Fields& GetFields() const { return m_fields; }
  // Shapes are the stored bytes. This brings them into Reference; null where they are there already.
  const std::shared_ptr<const Projector>& GetProjector() const { return m_cursor->GetProjector(); }
  ISpatialReference* Reference() const { return m_reference; }

  // Once, to the last row or the first failure.
  void ForEach(const Visit& visit);

 private:
  ComPtr<ICursor> m_cursor;
  ComPtr<ISpatialReference> m_reference;
  Fields m_fields;
  // Of each field among the cursor's.
  std::vector<int> m_positions;
  std::optional<CodedValueDomainFieldHelper> m_codes;
  std::vector<DateWay> m_dates;
};

}  // namespace orvane
