/*
 * Checks the text helpers by tables of inputs and expected results: comparison without case,
 * counting, splitting, number parsing, formatting, decoding, Base64, the disarming of markup, and
 * hashes. Much of it concerns bytes that are not valid UTF-8 and input that is only nearly right,
 * where a lenient answer would be wrong. Literals with the suffix sv keep their zero bytes, which
 * a plain C string would lose.
 */
#include "base/text.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/hash.h"
#include "base/markup.h"

namespace kelvo {
namespace {

using namespace std::literals;
using Texts = std::vector<String>;

TEST(Text, ComparesAndHashesWithoutCase) {
  // Sigma has two small forms and the Kelvin sign folds to k, so folding byte by byte is not
  // enough. The brackets [ and { differ by 0x20 just as ASCII letters do, but must stay different.
  // So must two broken bytes.
  const std::tuple<const char*, const char*, int> cases[] = {
      {"Name", "nAME", 0}, {"ÄRGER", "ärger", 0}, {"ΟΔΟΣ", "οδος", 0}, {"\u212Aelvin", "kelvin", 0},
      {"a", "B", -1},      {"ab", "A", 1},        {"[", "{", -1},      {"\xC3", "\xC4", -1}};
  for (const auto& [a, b, order] : cases) {
    EXPECT_EQ(CompareNoCase(a, b), order) << a;
    EXPECT_EQ(CompareNoCase(b, a), -order) << a;
    // Equal texts must have equal hashes, or a hash table would miss them. That unequal ones
    // differ holds for these pairs, not in general.
    EXPECT_EQ(NoCaseHash()(a) == NoCaseHash()(b), order == 0) << a;
  }
  EXPECT_EQ(ToUpper("zwölf\xFF"), "ZWÖLF\xFF");
  EXPECT_EQ(ToLower("ZWÖLF"), "zwölf");
  EXPECT_TRUE(StartsWithNoCase("Ärger", "äR"));
  EXPECT_TRUE(EndsWithNoCase("Straße.GPKG", ".gpkg"));
  EXPECT_FALSE(EndsWithNoCase("kg", ".gpkg"));
}

TEST(Text, KnowsASlipOfTheHand) {
  // A slip is a change of case or one swap of neighbouring letters, as in recrod.
  for (const char* slip : {"record", "Record", "recrod", "ercord", "recodr", "RECROD"})
    EXPECT_TRUE(IsSlipOf("record", slip)) << slip;
  // A missing, added or replaced letter is no slip, and neither are two swaps (rceodr), a swap
  // across a letter (cerord) or a letter moved further (drecor).
  for (const char* other : {"", "r", "recor", "records", "recard", "rceodr", "cerord", "drecor"})
    EXPECT_FALSE(IsSlipOf("record", other)) << other;
}

TEST(Text, CountsCodePoints) {
  // The four characters take 1, 2, 3 and 4 bytes.
  EXPECT_EQ(CountChars("aö€😀"), 4u);
  EXPECT_EQ(FirstChars("aö€😀", 3), "aö€");
  EXPECT_EQ(FirstChars("aö€😀", 5), "aö€😀");
  // Else broken bytes would slip under a length limit.
  EXPECT_EQ(CountChars("\x80\x80\x80"), 3u);
}

TEST(Text, SplitsAndReplaces) {
  EXPECT_EQ(Split(" a, b;;c ,", ",;"), (Texts{"a", "b", "c"}));
  // The two flags switch off trimming and the dropping of empty parts.
  EXPECT_EQ(Split("a, b,", ",", false, false), (Texts{"a", " b", ""}));
  EXPECT_EQ(SplitOnce("3:NAME = 'a:b'", ':'), std::pair("3"sv, "NAME = 'a:b'"sv));
  EXPECT_EQ(Join(Texts{"", "b"}, ", "), ", b");
  EXPECT_EQ(Replace("a'b'", "'", "''"), "a''b''");
  // An empty pattern would match everywhere, so it replaces nothing.
  EXPECT_EQ(Replace("ab", "", "x"), "ab");
}

TEST(Text, ParsesNumbersWhollyOrNotAtAll) {
  EXPECT_EQ(ParseInteger(" -9223372036854775808 "), INT64_MIN);
  EXPECT_EQ(ParseNumber("+.5e1"), 5);
  EXPECT_TRUE(std::isnan(ParseNumber("NaN").value()));
  // A number too large for a double and an infinity are refused as well, although NaN alone is
  // accepted.
  for (const char* text : {"", "+", "+-1", "1 2", "12abc", "0x10", "1,5", "inf", "1e999", "nan(1)"}) {
    EXPECT_FALSE(ParseInteger(text)) << text;
    EXPECT_FALSE(ParseNumber(text)) << text;
  }
  EXPECT_FALSE(ParseInteger("9223372036854775808"));
  EXPECT_EQ(LeadingInteger("  +12abc"), 12);
  EXPECT_EQ(LeadingInteger("abc"), 0);
  // Unlike ParseInteger, this one stops at the limit of the range when a number overflows.
  EXPECT_EQ(LeadingInteger("-99999999999999999999"), INT64_MIN);
}

TEST(Text, FormatsByTheTypeOfEachArgument) {
  // The type of the argument decides, not the letter, so %d prints a text. Numbered places can
  // repeat an argument, and one without an argument prints nothing. Inserted text is not searched
  // for places again. Widths count characters: ö padded to 3 gets two blanks despite its two
  // bytes.
  const std::pair<String, const char*> cases[] = {
      {Format("%s %d %ld %lld %I64d %u", "a", 1, -2, INT64_MAX, 4, UINT64_MAX),
       "a 1 -2 9223372036854775807 4 18446744073709551615"},
      {Format("%x %08lX %08lX", 255, E_FAIL, 10), "ff 80004005 0000000A"},
      {Format("%f %.2lf %s %05d|%-3s|%3s", 1.5, 2.345678, 0.1, -42, "ö", "ö"), "1.500000 2.35 0.1 -0042|ö  |  ö"},
      {Format("%2 before %1!d!, %1!s!! %1 is %2.", 7, "x"), "x before 7, 7! 7 is x."},
      {Format("%d %s", "text", 5), "text 5"},
      {Format("[%s][%3]", "%s%n"), "[%s%n][]"},
      {Format("100%% or 50% of %"), "100% or 50% of %"},
      {Format("%s", kNullGuid), "{00000000-0000-0000-0000-000000000000}"},
  };
  for (const auto& [text, expected] : cases) EXPECT_EQ(text, expected);
  // A sign, 309 digits, the point and 6 decimals make 317, which a small fixed buffer would not
  // hold.
  EXPECT_EQ(Format("%f", -1e308).size(), 317u);
}

TEST(Text, DecodesFilesByTheirMark) {
  // The same text without a mark, then as UTF-8, UTF-16 little-endian and UTF-16 big-endian with
  // one. The emoji needs the surrogate pair D83D DE00.
  for (const auto bytes : {"a😀"sv,
                           "\xEF\xBB\xBF"
                           "a😀"sv,
                           "\xFF\xFE"
                           "a\0\x3D\xD8\x00\xDE"sv,
                           "\xFE\xFF\0a\xD8\x3D\xDE\x00"sv}) {
    EXPECT_EQ(DecodeText(bytes), "a😀");
  }
  // A sequence cut short, an overlong slash, a surrogate encoded in UTF-8, half a UTF-16 unit, and
  // half a surrogate pair.
  for (const auto bytes : {"\xC3"sv, "\xC0\xAF"sv, "\xED\xA0\x80"sv, "\xFF\xFEx"sv, "\xFF\xFE\x3D\xD8"sv}) {
    EXPECT_EQ(Guarded([&] { DecodeText(bytes); }), E_INVALIDARG);
  }
}

TEST(Text, Base64) {
  for (const auto& [plain, encoded] :
       {std::pair{"", ""}, {"f", "Zg=="}, {"fo", "Zm8="}, {"foo\xFB\xFF\xFE", "Zm9v+//+"}}) {
    EXPECT_EQ(EncodeBase64(plain), encoded);
    EXPECT_EQ(DecodeBase64(encoded), plain);
  }
  // Missing padding is accepted, and so are line breaks with the indentation around them.
  EXPECT_EQ(DecodeBase64("Zm9v\r\nYg"), "foob");
  EXPECT_EQ(DecodeBase64("\n  Zm9v\n  Zm8= \n"), "foofo");
  // The last four had a "+", of which a form has made a blank.
  for (const char* text :
       {"Z", "Zg=", "Zg===", "Zm9v=", "Zg==Zg==", "Zm9*", "Zm9v //+", "Zm9v+ 8=", "Zm9v  8=", "Zm9vZm9 "})
    EXPECT_EQ(DecodeBase64(text), std::nullopt) << text;
}

TEST(Markup, LeavesComparisonsAndFormattingAlone) {
  for (const char* text :
       {"A<B AND C>D", "Q&A", "\"it's\"", "height<area", "POP<MAX AND ONLINE='Y'", "(a<b AND online=1) OR name='x<y'",
        "x < script", "javascript: a book", "<b>bold</b> online=1", "<a href=\"https://example.org/?on=1\">here</a>"}) {
    EXPECT_EQ(EncodeMarkup(text), text);
  }
}

TEST(Markup, DisarmsWhatABrowserWouldRun) {
  for (const char* text :
       {"<ScRiPt>alert(1)</script>", "<img src=x onerror=alert(1) ", "<svg/onload=alert(1)>", "<input autofocus>",
        "<b title='>' onclick = go>", "<x onmouseover=alert`1` ", "<b a=\"x\"onclick=go()>",
        "<a href=' java\nscript:go()'>", "<a href=&#106avascript&colon;go()>", "<a href=\"DATA:text/html,x\">",
        "<!--<a title=\"--><b onclick=go()>\">", R"(<b onclick="'go\x28\x29'instanceof{[Symbol.hasInstance]:eval}" )",
        "<b onmouseover='/*", "<b onclick=\"", "<b title='",
        "<h:script xmlns:h='http://www.w3.org/1999/xhtml'>go()</h:script>"}) {
    const String encoded = EncodeMarkup(text);
    EXPECT_EQ(encoded.find_first_of("<>"), String::npos) << text;
    // The ampersand is left alone, so text that passes through twice does not become &amp;lt;.
    EXPECT_EQ(EncodeMarkup(encoded), encoded);
  }
  EXPECT_EQ(EncodeMarkup("'a' & <script>"), "'a' & &lt;script&gt;");
  // There are 300,000 tags that open and never close. Searching from each to the end of the text
  // would take time that grows with the square of the length.
  EXPECT_FALSE(IsSafeText(Replace(String(300'000, '.'), ".", "<a")));
}

TEST(Hash, GivesThePublishedDigests) {
  EXPECT_EQ(Sha256Hex("abc"), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(EncodeHex(HmacSha256("Jefe", "what do ya want for nothing?")),
            "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843");
  EXPECT_EQ(EncodeHex(HmacSha256({}, {})), "b613679a0814d9ec772f95d778c35fc5ff1697c493715653c6c712144292c5ad");
  Md5 md5;
  md5.Update("a");
  // Reading the digest must not finish the state, since the update below continues from "a" to
  // "abc".
  EXPECT_EQ(md5.Hex(), "0cc175b9c0f1b6a831c399e269772661");
  md5.Update("bc");
  // The bytes appear in the order of the digest, without the swap that a little-endian GUID would
  // make in its first three groups.
  EXPECT_EQ(md5.AsGuid(), "90015098-3CD2-4FB0-D696-3F7D28E17F72"_guid);
}

}  // namespace
}  // namespace kelvo
