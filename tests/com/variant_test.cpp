/*
 * Tests the Variant value type: which type each constructor picks, what the getters give for
 * another type, how ChangeType converts or refuses, what equality means, and how byte arrays share
 * their storage. The getters never convert, so ChangeType is the way from one type to another, and
 * it reports failure by its result.
 */
#include "com/variant.h"

#include <gtest/gtest.h>

#include <cmath>

#include "com/stream.h"
#include "support/geodatabase.h"

namespace kelvo {
namespace {

TEST(Variant, ConstructorsPickTheTypeOfTheirArgument) {
  // Unsigned 32-bit numbers and sizes become VT_I8, as VT_I4 could not hold all of them. A null
  // object pointer keeps VT_UNKNOWN and is not the same as nullptr, which gives VT_NULL.
  const std::pair<Variant, VARTYPE> cases[] = {{"text", VT_BSTR},
                                               {String("text"), VT_BSTR},
                                               {true, VT_BOOL},
                                               {1, VT_I4},
                                               {int16_t{1}, VT_I2},
                                               {uint32_t{1}, VT_I8},
                                               {size_t{1}, VT_I8},
                                               {1.0, VT_R8},
                                               {1.0f, VT_R4},
                                               {nullptr, VT_NULL},
                                               {ComPtr<IStream>(), VT_UNKNOWN},
                                               {SafeArray(VT_I4), VT_ARRAY | VT_I4}};
  for (const auto& [value, type] : cases) EXPECT_EQ(value.Type(), type);
  // A view without data stays distinct from an empty text, although both have length zero.
  EXPECT_EQ(Variant(std::string_view()).Text().data(), nullptr);
  EXPECT_NE(Variant("").Text().data(), nullptr);
}

TEST(Variant, AWrongQuestionGivesZero) {
  EXPECT_EQ(Variant("12").Integer(), 0);
  EXPECT_EQ(Variant("12").Object(), nullptr);
  EXPECT_EQ(Variant("12").Bytes(), "");
  EXPECT_EQ(Variant(1.5).Text(), "");
  EXPECT_TRUE(Variant(1.5).Array().empty());
}

TEST(Variant, ChangesItsTypeInPlace) {
  // Each pair is a source and the expected result, whose type is the target. Halves go to the even
  // neighbour: 2.5 gives 2 and 3.5 gives 4. 9007199254740993 is 2^53 + 1, which a double cannot
  // hold, so the text must be read as an integer. The float 0.1f is written with the digits a
  // float needs, not those of the nearest double. The time 14:00 at +02:00 is 12:00 UTC, hence
  // 43952.5.
  const std::pair<Variant, Variant> cases[] = {{" +12 ", 12},
                                               {"12.0", 12},
                                               {2.5, 2},
                                               {3.5, 4},
                                               {-2.5, -2},
                                               {true, 1},
                                               {Variant(), 0},
                                               {Variant(), ""},
                                               {"9007199254740993", int64_t{9007199254740993}},
                                               {"1e3", 1000.0},
                                               {0.1, "0.1"},
                                               {0.1f, "0.1"},
                                               {1e6, "1000000"},
                                               {1e21, "1e+21"},
                                               {false, "false"},
                                               {"TRUE", true},
                                               {"0", false},
                                               {7, true},
                                               {Variant::FromDate(43952.5), "2020-05-01 12:00:00"},
                                               {"2020-05-01T14:00:00+02:00", Variant::FromDate(43952.5)}};
  for (auto [value, expected] : cases) {
    // Source and target are the same variant, so ChangeType must finish reading the old value
    // before it overwrites it. The loop copies each pair to allow this.
    EXPECT_EQ(value.ChangeType(expected.Type(), &value), S_OK) << expected.AsText();
    EXPECT_TRUE(value == expected) << value.AsText() << " for " << expected.AsText();
  }
}

TEST(Variant, RefusesWhatIsNoSuchValue) {
  // Text with a fraction is refused as an integer, although a number such as 2.5 is rounded.
  // 0x1p63 is one above the largest 64-bit integer and the long text one below the smallest. NaN
  // counts as an overflow, and 2023 has no February 29. Null does not become text, whereas an
  // empty Variant becomes "".
  const struct {
    Variant value;
    VARTYPE type;
    HRESULT failure;
  } cases[] = {{"12abc", VT_I4, DISP_E_TYPEMISMATCH},
               {"12.5", VT_I4, DISP_E_TYPEMISMATCH},
               {"", VT_R8, DISP_E_TYPEMISMATCH},
               {nullptr, VT_BSTR, DISP_E_TYPEMISMATCH},
               {"2023-02-29", VT_DATE, DISP_E_TYPEMISMATCH},
               {"yes", VT_BOOL, DISP_E_TYPEMISMATCH},
               {40'000, VT_I2, DISP_E_OVERFLOW},
               {0x1p63, VT_I8, DISP_E_OVERFLOW},
               {"-9223372036854775809", VT_I8, DISP_E_OVERFLOW},
               {std::nan(""), VT_I4, DISP_E_OVERFLOW},
               {1e39, VT_R4, DISP_E_OVERFLOW},
               {1e12, VT_DATE, DISP_E_OVERFLOW},
               {1, VT_DISPATCH, E_NOINTERFACE}};
  for (const auto& row : cases) {
    Variant result = "kept";
    EXPECT_EQ(row.value.ChangeType(row.type, &result), row.failure) << row.value.AsText();
    // A refused conversion leaves the target as it was.
    EXPECT_EQ(result.Text(), "kept");
  }
}

TEST(Variant, EqualityNeedsTypeAndValue) {
  const ComPtr<IMemoryStream> first = CreateMemoryStream("a"), same = CreateMemoryStream("a"),
                              other = CreateMemoryStream("b");
  // Objects are compared by content, so two streams with the same bytes are equal. Numbers of
  // different width are not, even when their values agree.
  EXPECT_TRUE(Variant(first) == Variant(same));
  EXPECT_FALSE(Variant(first) == Variant(other));
  EXPECT_FALSE(Variant() == Variant::Null());
  EXPECT_FALSE(Variant(1) == Variant(int64_t{1}));
  EXPECT_FALSE(Variant("a") == Variant("A"));
}

TEST(Variant, BytesAreSharedUntilOneSideChanges) {
  // A thousand characters are too many for a string's internal buffer, so moving the string keeps
  // its heap address and the pointer can prove that nothing was copied.
  String answer(1000, 'a');
  const char* place = answer.data();
  const Variant value = Variant::FromBytes(std::move(answer));
  SafeArray array = Variant(value).Array();
  EXPECT_EQ(array.Bytes().data(), place);

  // The first change gives the array its own bytes and leaves the variant alone. 99 is the letter
  // c, while 256 does not fit a byte and adds nothing.
  EXPECT_EQ(array.Add(99), S_OK);
  EXPECT_EQ(array.Add(256), DISP_E_OVERFLOW);
  EXPECT_EQ(array.Bytes(), String(1000, 'a') + "c");
  EXPECT_EQ(value.Bytes(), String(1000, 'a'));
}

}  // namespace
}  // namespace kelvo
