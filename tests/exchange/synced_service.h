#pragma once

#include "host/environment.h"
#include "host/service_environment.h"
#include "host/uploads.h"
#include "support/field_copy.h"
#include "support/well_field.h"

namespace kelvo::test {

// A service with the whole way of a replica file: out, up and down.
class SyncedService : public OfflineService {
 public:
  using OfflineService::OfflineService;

  // Of the wells between 0 and 10 with their visits, unless the members say otherwise.
  FieldCopy TakeOffline(std::string_view members = "") {
    const bool isPerLayer = Ask("").At("syncCapabilities/supportsPerLayerSync") == "true";
    return FieldCopy(
        FileOf(CreateReplica(Format(R"("layers": "0,3", "returnAttachments": true, "syncModel": "%s"%s%s)",
                                    isPerLayer ? "perLayer" : "perReplica", members.empty() ? "" : ",", members))));
  }

  String Upload(const path& file) const {
    const path sent = m_outgoing.Path() / "sent";
    const ServiceDefinition service{.name = "test"};
    const RequestScope scope(MakeServiceEnvironment(Host(), service, nullptr), &Host(), &service);
    CopyFileTo(file, sent);
    return StoreUpload(sent.native(), file.filename().native()).id;
  }

  // With the file's own id and generations; `members` come last and so count.
  Answer Request(const FieldCopy& copy, std::string_view members) {
    return Ask("", "synchronizeReplica",
               Format(R"({"replicaID": "%s", "replicaServerGen": %d, "syncLayers": %s%s%s})", copy.Id(),
                      copy.Generation(), copy.SyncLayers(), members.empty() ? "" : ",", members));
  }

  // The answer is not applied.
  Answer SendUpload(FieldCopy& copy, std::string_view members = "") {
    return Request(copy, Format(R"("editsUploadFormat": "sqlite", "editsUploadId": "%s"%s%s)",
                                Upload(copy.MakeUpload()), members.empty() ? "" : ",", members));
  }

  // Gives the refused rows: "global id|text".
  std::vector<String> Synchronize(FieldCopy& copy, std::string_view members = "") {
    const Answer answer = SendUpload(copy, members);
    if (answer.At("URL").empty()) return {};
    copy.Apply(FileOf(answer));
    return RowsOfFile(FileOf(answer), "SELECT global_id, description FROM kelvo_delta_result");
  }

  // The edits and the answer as JSON.
  Answer Exchange(const FieldCopy& copy, std::string_view edits, std::string_view members = "") {
    return Request(
        copy, Format(R"("dataFormat": "json", "transportType": "kelvoTransportTypeEmbedded", "edits": %s%s%s)", edits,
                     members.empty() ? "" : ",", members));
  }

 private:
  TempFolder m_outgoing;
};

inline String GlobalIdOf(ITable* table, int64_t id) { return ValueOf(table, id, "global_id").AsText(); }

// A service on such data synchronises per layer, and refuses rows one by one.
inline constexpr Registration kPerLayer = Registration::ArchivingOnly;

}  // namespace kelvo::test
