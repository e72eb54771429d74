#pragma once

#include <string_view>
#include <vector>

#include "com/hresult.h"

// Cuts SQL into tokens.
namespace kelvo::sql {

struct Token {
  enum class Kind { Word, QuotedName, Text, Number, Symbol, End };

  // A keyword, given in upper case, or a symbol.
  bool Is(std::string_view spelling) const;
  bool IsName() const { return kind == Kind::Word || kind == Kind::QuotedName; }
  // Without its quotes, doubled ones single.
  String Content() const;

  Kind kind = Kind::End;
  std::string_view raw;
};

// The last token is End. Rejects comments, semicolons, open quotes and what is no UTF-8.
std::vector<Token> Tokenize(std::string_view text);

bool IsWordCharacter(char c);
// A word that is the name of a field only in quotes.
bool IsReserved(std::string_view word);
// The position behind the quoted piece that begins at `start`; npos when it is never closed.
size_t EndOfQuoted(std::string_view text, size_t start);

}  // namespace kelvo::sql
