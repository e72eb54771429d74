#pragma once

#include <array>
#include <cstdint>
#include <memory>

struct evp_cipher_ctx_st;

// Bytes that nobody can tell from random ones, and that whoever has the secret gets again.
namespace kelvo {

// AES-128 in counter mode, from 0. Throws when the cipher is not to be had.
class KeyStream {
 public:
  using Block = std::array<uint8_t, 16>;

  explicit KeyStream(const Block& secret);

  // Good until the next call.
  const Block& Next() {
    if (m_used == m_blocks.size()) Refill();
    return m_blocks[m_used++];
  }

 private:
  void Refill();

  std::unique_ptr<evp_cipher_ctx_st, void (*)(evp_cipher_ctx_st*)> m_cipher;
  std::array<Block, 256> m_blocks;
  size_t m_used = m_blocks.size();
};

}  // namespace kelvo
