#pragma once

#include <gmock/gmock.h>

#include <mutex>

#include "host/http/server.h"
#include "support/field_copy.h"
#include "support/running_program.h"

// The system as its users meet it: files that GDAL made, the command line, and HTTP. What fails throws.
namespace kelvo::test {

inline constexpr char kFeatures[] = "Orvane", kVersions[] = "VersionManagementServer",
                      kValidation[] = "ValidationServer", kParcels[] = "ParcelFabricServer";

// Throws unless the answer is a success.
HttpResult Done(HttpResult answer);
// Like HttpResult::At, with "*" for every item of an array.
String All(const HttpResult& answer, std::string_view path);
Parameters operator+(Parameters first, const Parameters& second);

// A version with a session that edits it.
struct Draft {
  // Below the version server, with a slash at its end.
  String address;
  // gdbVersion and sessionId.
  Parameters in;
};

// Somebody else's server, which keeps the bodies that it is sent.
class Subscriber : public HttpResponder {
 public:
  Subscriber();
  virtual ~Subscriber() = default;

  String Url() const;
  // The first message that has this text; empty when none comes in a minute.
  String Await(std::string_view text) const;

 private:
  HttpAnswer Answer(HttpRequest& request) const override;
  HttpAnswer Refusal(int32_t status) const override { return {status}; }

  mutable std::mutex m_mutex;
  mutable std::vector<String> m_messages;
  const std::unique_ptr<HttpServer> m_server;
};

// One data file and its service. The accounts are ann, bob and the administrator root.
class Office : public ::testing::Test {
 protected:
  // Whatever the day has brought, the file must be sound.
  void TearDown() override;

  // The table "wells": one, two and three, 10, 20 and 30 deep, each with a text in the column "secret".
  void MakeWells() const;
  // As another program edits a file.
  static void EditWithGdal(const path& file, const String& sql);
  // `members` are those of the plan. Gives what the program printed.
  String Prepare(std::string_view members) const;
  // Serves the data with a map of these members, or without any as it is. `service` are further members of the service,
  // each with a comma before it.
  void Serve(std::string_view map = {}, std::string_view service = {});
  // The member for Serve with which rows are seen and edited by their creators alone.
  static String WithPrivateRows(std::string_view sibling);
  void StopServing();

  HttpResult Ask(std::string_view server, std::string_view resource, const Parameters& form = {}) const;
  // A SOAP message to the feature service; gives the answer.
  String Send(std::string_view message) const;
  HttpResult Fetch(const String& url) const;
  // The result of the job that this answer names.
  HttpResult AwaitResult(const HttpResult& submitted) const;
  // One field of all rows that the user sees, between commas.
  String Values(int layer, const String& field, const Parameters& in = {}) const;
  void Edit(int layer, const Parameters& edits) const;
  // The file's bytes are its name.
  void Attach(int objectId, const String& name, const Parameters& in = {}) const;
  String AttachmentNames(const Parameters& in = {}) const;

  Draft StartDraft(const String& name) const;
  // Reconciles and posts; gives the moment of the post.
  String Post(const Draft& draft) const;

  // Gives the id of the upload.
  String Upload(const path& file) const;
  // Of the wells of layer 0, or these rows, with attachments.
  FieldCopy TakeReplica(const Parameters& rows = {}) const;
  void Synchronise(FieldCopy& copy) const;
  // The generations of now, as a parameter of extractChanges.
  Parameters Generations() const;
  // All kinds of change in layer 0, as rows.
  HttpResult ChangesSince(const Parameters& generations) const;
  // The file of an extract of layer 0.
  path Export(const String& format) const;

  TempFolder folder;
  const String data = folder.Path() / "data.gpkg";
  String user = "ann";

 private:
  HttpClient Client(std::string_view server) const;
  path Save(const String& name, std::string_view bytes) const;

  std::optional<RunningProgram> m_program;
  // Replicas are registered under the service's address, so a restart keeps it.
  int m_port = 0;
};

}  // namespace kelvo::test
