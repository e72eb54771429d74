#pragma once

#include <forward_list>
#include <functional>
#include <optional>
#include <set>

#include "base/files.h"
#include "com/work.h"
#include "host/configuration.h"
#include "host/http/exchange.h"
#include "host/rest.h"

// From the query, form and files of an HTTP request to the input of a REST request.
namespace kelvo {

inline constexpr char kUploadedFilePath[] = "uploadedFilePath";
inline constexpr char kClientFileName[] = "clientFileName";
// For a list that comes as a library spells it.
inline constexpr char kSeveralValues[] = "Several values stand in one, like 1,2,3; objects are JSON.";

// The parameters of one request as one JSON object. Files that came along go with it. What cannot be read is
// answered in `refusal`, and the method throws.
class RequestInput {
 public:
  RequestInput(const HostConfiguration& host, RestResponse& refusal) : m_host(host), m_refusal(refusal) {}

  // A query string or the body of a plain form. Later values win.
  void ReadForm(std::string_view form);
  // The service takes no anonymous callers, and the token can only be in the body. Until it has come and names an
  // account, nothing is unpacked, and files count like the rest.
  void AwaitToken() { m_awaitsToken = true; }
  // As far as is known, this caller has no use for files: they count like the rest until a token has come.
  void DoubtFiles() { m_doubtsFiles = true; }
  // The same, but the head had his token.
  void KnowReader() { m_doubtsFiles = m_isReader = true; }
  // The request is no edit, so its files leave the last tenth of the disk to those.
  void SpareDisk() { m_sparesDisk = true; }
  // A form of either kind, or a JSON object.
  void ReadBody(HttpRequest& request);
  // An edit refuses names that are not known, but gateways put keys of their own into the address. So what only the
  // address has is left out if it is not known, where the body has parameters.
  void LeaveToGateways(const std::function<bool(std::string_view name)>& isKnown);
  // A calculation is for all rows otherwise.
  bool ChoosesRows() const;
  // The body as it is.
  String ReadBytes(HttpRequest& request);

  IJSONObject* Input() const { return m_input; }
  // The input as JSON, once there is room for all that a service may make of it. It is empty afterwards, so that a
  // large request is in memory only once while it runs.
  String TakeInput(HttpRequest& request);
  const String& Token() const { return m_token; }
  // A name that one form has more than once, as a list with several choices sends it. Only its last value is in the
  // input.
  const String& Repeated() const { return m_repeated; }

 private:
  void ReadObject(String text);
  void ReadParts(HttpRequest& request);
  void Receive(HttpRequest& request, const Work<void(const FormPart&)>& nextPart,
               const Work<void(std::string_view)>& bytes);
  void CheckSize(int64_t all, int64_t besideFiles);
  void CheckDisk(int64_t size);
  void TakeToken(String token);
  ComPtr<IStream> BeginFile(const FormPart& part);
  void AddField(std::string_view name, String value);
  void Count(std::string_view name);
  [[noreturn]] void Refuse(int32_t status, std::string_view message);
  [[noreturn]] void RefuseBroken();
  [[noreturn]] void RefuseForRoom();
  void DropForgedFile(std::string_view name);

  const HostConfiguration& m_host;
  RestResponse& m_refusal;
  // What the large values of the input lie in, and how many there are within them.
  std::forward_list<String> m_texts;
  size_t m_values = 0;
  ComPtr<IJSONObject> m_input = MakeJSONObject();
  String m_token;
  // The names that the address has and the body has not, and whether that has parameters at all.
  std::set<String, std::less<>> m_ofAddress;
  bool m_isBodyFilled = false;
  // The names that the form at hand has filled in so far.
  std::set<String, std::less<>> m_sent;
  String m_repeated;
  std::optional<TempFolder> m_files;
  int32_t m_count = 0;
  bool m_awaitsToken = false;
  bool m_doubtsFiles = false;
  bool m_isReader = false;
  bool m_sparesDisk = false;
};

}  // namespace kelvo
