/*
 * The tests feed multipart bodies to a MultipartForm and compare what it reports. Parts gives it
 * two sinks, one that opens a text entry for a part and one that appends bytes to it, so a whole
 * form becomes a list of strings.
 */
#include "host/http/multipart_form.h"

#include <gmock/gmock.h>

#include "base/text.h"

namespace kelvo::test {
namespace {

using ::testing::ElementsAre;

constexpr char kType[] = "multipart/form-data; boundary=\"b\"; charset=utf-8";

// Each part as "name|file|type|content", and "broken" at the end of a form that is.
std::vector<String> Parts(std::string_view body, size_t pieceSize) {
  std::vector<String> parts;
  const HttpRequest::PartSink begin = [&](const FormPart& part) {
    parts.push_back(Format("%s|%s|%s|", part.name, part.fileName, part.contentType));
    return true;
  };
  const HttpRequest::ByteSink add = [&](std::string_view bytes) {
    // Bytes go to the part begun last, so `begin` must have run before.
    parts.back() += bytes;
    return true;
  };
  MultipartForm form(kType, begin, add);
  bool goesOn = true;
  for (; goesOn && !body.empty(); body.remove_prefix(std::min(pieceSize, body.size()))) {
    goesOn = form.Take(body.substr(0, pieceSize));
  }
  // Broken means refused on the way or run out of bytes before the closing boundary.
  if (!goesOn || !form.HasEnded()) parts.emplace_back("broken");
  return parts;
}

TEST(MultipartForm, GivesTheSamePartsHoweverTheyArrive) {
  // The first part holds near misses of the delimiter, which must stay content. The line break
  // before a delimiter belongs to the delimiter, so the second part is empty.
  const String body =
      "before\r\n--b \r\nContent-Disposition: form-data; name=\"a\"\r\n\r\n\r\n--\r\n-b\r\n--c\r\n"
      "\r\n--b\r\ncontent-type:text/plain\r\ncontent-disposition:form-data;name=\"b\";filename=\"c;d\"\r\n\r\n"
      "\r\n--b--\r\nafter";
  for (size_t pieceSize = 1; pieceSize <= body.size(); ++pieceSize) {
    EXPECT_THAT(Parts(body, pieceSize), ElementsAre("a|||\r\n--\r\n-b\r\n--c\r\n", "b|c;d|text/plain|")) << pieceSize;
  }
  // The cut leaves "--b" at the end without its closing dashes.
  EXPECT_THAT(Parts(body.substr(0, body.rfind("--")), 9).back(), "broken");
  EXPECT_THAT(Parts("--b\r\nX: " + String(200'000, 'x'), 4096), ElementsAre("broken"));
}

TEST(MultipartForm, TakesNamesAsClientsWriteThem) {
  // A UTF-8 `filename*` wins over `filename`, one in ISO-8859-1 is passed over, and a backslash
  // before anything but a quote stays.
  const std::pair<const char*, const char*> cases[] = {
      {R"(name="f"; filename="a.txt")", "f|a.txt"},
      {R"(name=f; filename=a.txt; filename*=utf-8''a.txt)", "f|a.txt"},
      {R"(filename="=?utf-8?B?w6Q=?="; filename*=UTF-8''%C3%A4.txt; name = f)", "f|ä.txt"},
      {R"(name="f"; filename*=ISO-8859-1''%E4.txt; filename="a.txt")", "f|a.txt"},
      {R"(name="a \"b\""; filename="C:\data\a.txt")", R"(a "b"|C:\data\a.txt)"},
      {R"(name="f"; filename="")", "f|"},
      {R"(name="f"; filename="12" pipe; new.jpg" ; size=3)", R"(f|12" pipe; new.jpg)"},
  };
  for (const auto& [disposition, expected] : cases) {
    const String body = Format("--b\r\nContent-Disposition: form-data; %s\r\n\r\nx\r\n--b--", disposition);
    EXPECT_THAT(Parts(body, body.size()), ElementsAre(String(expected) + "||x"));
  }
}

}  // namespace
}  // namespace kelvo::test
