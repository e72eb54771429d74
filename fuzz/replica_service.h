#pragma once

#include "exchange/synced_service.h"
#include "fuzz.h"

namespace kelvo {

// A service with one replica, to which uploads are sent. Whatever they are, no row of another owner may change.
class ReplicaService {
 public:
  // The id that the seeds name.
  static constexpr char kReplica[] = "{AAAAAAAA-0000-4000-8000-000000000000}";

  static ReplicaService& Get() {
    // Of the thread, so that it goes before the state that the platform keeps for each thread.
    thread_local ReplicaService one;
    return one;
  }

  void SendFile(std::string_view bytes, const char* format) {
    const path file = m_data.Folder() / "upload";
    WriteWholeFile(file, bytes);
    const String answer =
        Synchronize(Format(R"("editsUploadFormat": "%s", "editsUploadId": "%s")", format, m_service.Upload(file)));
    // Answers repeat words of the upload.
    const auto hasSecret = [](std::string_view text) { return text.find("hush") != text.npos; };
    Require(!hasSecret(answer) || hasSecret(bytes), "the answer shows no hidden field");
    RemoveTree(m_service.Host().UploadFolder());
  }

 private:
  String Synchronize(std::string_view members) {
    const test::Answer answer = m_service.Request(m_copy, Format(R"("replicaID": "%s", "dataFormat": "json",
        "transportType": "kelvoTransportTypeEmbedded", "returnAttachmentsDataByUrl": false, "syncDirection": "upload",
        "returnIdsForAdds": true, %s)",
                                                                 kReplica, members));
    m_service.log.Clear();
    Require(answer.json != nullptr, "the answer is JSON");
    Require(Protected() == m_protected, "the rows of others, and hidden fields, stay as they are");
    return answer.body;
  }

  ReplicaService() {
    m_data.Sql(Format("UPDATE kelvo_replica SET guid = '%s'", kReplica));
    m_data.Sql(Format("UPDATE wells SET global_id = %s WHERE name = 'Near'", test::Quoted(1)));
    m_data.Sql(Format("UPDATE wells SET global_id = %s WHERE name = 'Other'", test::Quoted(2)));
    m_protected = Protected();
  }

  std::vector<String> Protected() const {
    return test::Rows(m_data.wells, "global_id, name, a, b, secret, creator, shape",
                      "creator <> 'ada' OR secret NOT LIKE 'hush%'");
  }

  test::WellField m_data{test::kPerLayer};
  test::SyncedService m_service{m_data, {{"enableOwnershipBasedAccessControl", "true"}}};
  test::FieldCopy m_copy = m_service.TakeOffline();
  std::vector<String> m_protected;
};

}  // namespace kelvo
