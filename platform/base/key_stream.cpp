/*
 * Makes a repeatable stream of blocks from a secret by encrypting zeros, 256 blocks at a time. The
 * cipher's context keeps the counter between refills.
 */
#include "base/key_stream.h"

#include <openssl/evp.h>

#include "com/hresult.h"

namespace kelvo {
namespace {

void Require(bool done) {
  if (!done) Fail(E_UNEXPECTED, "The cipher cannot be used.");
}

}  // namespace

KeyStream::KeyStream(const Block& secret) : m_cipher(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free) {
  constexpr Block kFirstCount{};
  Require(m_cipher &&
          EVP_EncryptInit_ex(m_cipher.get(), EVP_aes_128_ctr(), nullptr, secret.data(), kFirstCount.data()));
}

void KeyStream::Refill() {
  // Counter mode mixes its stream into the input, so blocks left from the last round would change
  // the result.
  m_blocks = {};
  auto* bytes = reinterpret_cast<unsigned char*>(m_blocks.data());
  int size = sizeof m_blocks;
  Require(EVP_EncryptUpdate(m_cipher.get(), bytes, &size, bytes, size));
  m_used = 0;
}

}  // namespace kelvo
