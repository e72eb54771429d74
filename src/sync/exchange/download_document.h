#pragma once

// The delta that a synchronisation gives, as the JSON document of its answer.

#include "geodatabase/delta.h"
#include "json/writer.h"
#include "sync/exchange/json_upload.h"
#include "sync/result_files.h"
#include "sync/sync_parameters.h"

namespace orvane {

struct DownloadDocument {
  const GraphicOrvane& service;
  const ZRNSyncRESTParameters& parameters;
  // With the generations that the client has afterwards.
  const Replica& replica;
  const DeltaReader& delta;
  const UploadedTables& uploaded;
  // Takes the attachments that go by address.
  ResultFiles& files;
};

// Rows that cannot be read fail the document: one that was cut short would be taken for whole.
void SerializeDeltaGDB(const DownloadDocument& document, JSONWriter& writer);

// The refused rows of a delta, as the "infos" of an error.
ComPtr<IJSONArray> GetErrorResultsForSync(const DeltaReader& delta);

}  // namespace orvane
