/*
 * Maps document versions to XML namespaces and back through one table, and converts versions
 * between numbers and dotted text.
 */
#include "xml/namespaces.h"

#include "base/text.h"
#include "com/stream.h"

namespace kelvo {

namespace {

struct NamespaceRow {
  int32_t version;
  std::string_view xmlNamespace;
};

// From old to new.
constexpr NamespaceRow kNamespaces[] = {
    {4, "urn:kelvo:schema:10.0"},
    {5, "urn:kelvo:schema:10.1"},
    {kCurrentDocumentVersion, "urn:kelvo:schema"},
};

// Three parts of 9999 give 9999 * 111 = 1109889, far within int32_t.
constexpr int64_t kLargestVersionPart = 9999;

}  // namespace

std::string_view NamespaceOf(int32_t version) {
  // The first row that is not older wins, so the rows must stay in ascending order.
  for (const NamespaceRow& row : kNamespaces) {
    if (version <= row.version) return row.xmlNamespace;
  }
  return PresentNamespace();
}

int32_t VersionOf(std::string_view xmlNamespace) {
  for (const NamespaceRow& row : kNamespaces) {
    if (xmlNamespace == row.xmlNamespace) return row.version;
  }
  return -1;
}

// The last row matches this version, so NamespaceOf returns before it could call back here.
std::string_view PresentNamespace() { return NamespaceOf(kCurrentDocumentVersion); }

int32_t VersionFromJSON(std::string_view text) {
  const std::vector<String> parts = Split(text, ".", true, false);
  if (parts.empty() || parts.size() > 3) return kCurrentDocumentVersion;
  int32_t version = 0, weight = 100;
  for (const String& part : parts) {
    const std::optional<int64_t> number = ParseInteger(part);
    if (!number || *number < 0 || *number > kLargestVersionPart) return kCurrentDocumentVersion;
    // The weights are 100, 10 and 1, so "3.7" gives 300 + 70 = 370, the same as "3.7.0".
    version += static_cast<int32_t>(*number) * weight;
    weight /= 10;
  }
  return version;
}

String VersionToJSON(int32_t version) { return Format("%d.%d.%d", version / 100, version / 10 % 10, version % 10); }

}  // namespace kelvo
