#pragma once

#include <memory>
#include <string_view>

#include "com/guid.h"

struct evp_md_ctx_st;

// Digests and signatures of bytes.
namespace kelvo {

// 64 lower-case digits.
String Sha256Hex(std::string_view bytes);
// The 32 bytes of the signature; EncodeHex or EncodeBase64 make them text.
String HmacSha256(std::string_view key, std::string_view bytes);

// Names of stored outputs and their locks hang on it; not for security. Reading the digest does not end it.
class Md5 {
 public:
  Md5();

  void Update(std::string_view bytes);
  // 32 lower-case digits.
  String Hex() const;
  // Its text has the digits of Hex().
  Guid AsGuid() const;

 private:
  std::unique_ptr<evp_md_ctx_st, void (*)(evp_md_ctx_st*)> m_context;
};

}  // namespace kelvo
