/*
 * Computes digests and signatures with OpenSSL and throws when the library reports a failure.
 * Sha256Hex and HmacSha256 take all bytes at once, while Md5 gathers them over several calls of
 * Update and can tell its digest in between.
 */
#include "base/hash.h"

#include <openssl/evp.h>
#include <openssl/hmac.h>

#include "base/text.h"

namespace kelvo {

namespace {

void Require(bool done) {
  if (!done) Fail(E_UNEXPECTED, "A digest could not be computed.");
}

// The buffer fits the longest digest of the library; `size` is set by the call and says how much
// of it counts.
struct Digest {
  std::string_view Bytes() const { return {reinterpret_cast<const char*>(bytes), size}; }

  unsigned char bytes[EVP_MAX_MD_SIZE];
  unsigned int size = 0;
};

}  // namespace

String Sha256Hex(std::string_view bytes) {
  Digest digest;
  Require(EVP_Digest(bytes.data(), bytes.size(), digest.bytes, &digest.size, EVP_sha256(), nullptr));
  return EncodeHex(digest.Bytes());
}

String HmacSha256(std::string_view key, std::string_view bytes) {
  Digest digest;
  // To OpenSSL a null key means "the key of the last call".
  Require(HMAC(EVP_sha256(), key.empty() ? "" : key.data(), static_cast<int>(key.size()),
               reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size(), digest.bytes, &digest.size));
  return String(digest.Bytes());
}

Md5::Md5() : m_context(EVP_MD_CTX_new(), EVP_MD_CTX_free) {
  Require(m_context && EVP_DigestInit_ex(m_context.get(), EVP_md5(), nullptr));
}

void Md5::Update(std::string_view bytes) { Require(EVP_DigestUpdate(m_context.get(), bytes.data(), bytes.size())); }

String Md5::Hex() const {
  // Finishing ends a context, so a copy is finished and this one can take more bytes.
  const Md5 copy;
  Digest digest;
  Require(EVP_MD_CTX_copy_ex(copy.m_context.get(), m_context.get()));
  Require(EVP_DigestFinal_ex(copy.m_context.get(), digest.bytes, &digest.size));
  return EncodeHex(digest.Bytes());
}

Guid Md5::AsGuid() const {
  String text = Hex();
  // Each place counts the dashes already set: 32 digits become 36 characters in groups of 8, 4, 4,
  // 4 and 12.
  for (const size_t place : {8, 13, 18, 23}) text.insert(place, "-");
  return GuidOf(text).value();
}

}  // namespace kelvo
