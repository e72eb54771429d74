/*
 * Implements two storable values: a time extent whose ends may be open, with an optional time
 * zone, and a local date paired with its distance from UTC. Both give StorableValue their Load,
 * Save, CopyFrom and Equals. Loading sends the ends and the offset through PutEnds and PutOffset,
 * so stored data meets the same checks as a caller's. The two Create functions make an object,
 * fill it through these methods and hand it out only when they succeed.
 */
#include <cmath>
#include <cstdlib>

#include "base/time.h"
#include "com/class_table.h"
#include "com/error_info.h"
#include "com/storable_value.h"

namespace kelvo {

namespace {

// The flag goes first and a date follows only for a closed end; ReadEnd depends on that order.
HRESULT WriteEnd(IStream* stream, std::optional<Date> end) {
  RETURN_IF_FAILED(WriteValue(stream, end.has_value()));
  return end ? WriteValue(stream, *end) : S_OK;
}

HRESULT ReadEnd(IStream* stream, std::optional<Date>* end) {
  bool closed = false;
  RETURN_IF_FAILED(ReadValue(stream, &closed));
  // The optional is filled before the read, so after a failure it may hold a value that did not
  // come from the stream.
  return closed ? ReadValue(stream, &end->emplace()) : S_OK;
}

// An open end leaves `*out` untouched, so callers must look for S_FALSE before they use the date.
HRESULT HandOutEnd(std::optional<Date> end, Date* out) { return end ? HandOut(*end, out) : out ? S_FALSE : E_POINTER; }

class TimeValue : public StorableValue<TimeValue, ITimeValue> {
 public:
  static constexpr Guid kClassId = kTimeValueClass;

  HRESULT PutEnds(std::optional<Date> start, std::optional<Date> end) noexcept override {
    if ((!start && !end) || !std::isfinite(start.value_or(0)) || !std::isfinite(end.value_or(0))) {
      return Refuse(E_INVALIDARG, "A time extent needs a start or an end.");
    }
    // Dates before 1899-12-30 are not in the order of their numbers.
    if (start && end && ToMoment(*end) < ToMoment(*start)) {
      return Refuse(E_INVALIDARG, "The time extent ends before it starts.");
    }
    m_start = start;
    m_end = end;
    return S_OK;
  }

  HRESULT GetStart(Date* start) noexcept override { return HandOutEnd(m_start, start); }
  HRESULT GetEnd(Date* end) noexcept override { return HandOutEnd(m_end, end); }
  // Two open ends compare equal as well, so a new object would count as an instant without the
  // first test.
  bool IsInstant() noexcept override { return m_start && m_start == m_end; }

  HRESULT GetTimeReference(ITimeReference** reference) noexcept override {
    RETURN_IF_FAILED(m_reference.CopyTo(reference));
    return m_reference ? S_OK : S_FALSE;
  }

  HRESULT PutTimeReference(ITimeReference* reference) noexcept override {
    m_reference = reference;
    return S_OK;
  }

  // Everything is read into locals first, so a stream that breaks off leaves the object as it was.
  // PutEnds can refuse and therefore comes before PutTimeReference, which cannot.
  HRESULT Load(IStream* stream) noexcept override {
    std::optional<Date> start, end;
    ComPtr<ITimeReference> reference;
    RETURN_IF_FAILED(ReadEnd(stream, &start));
    RETURN_IF_FAILED(ReadEnd(stream, &end));
    RETURN_IF_FAILED(LoadObject(stream, reference.Out()));
    RETURN_IF_FAILED(PutEnds(start, end));
    return PutTimeReference(reference);
  }

  HRESULT Save(IStream* stream, bool clearDirty) noexcept override {
    RETURN_IF_FAILED(WriteEnd(stream, m_start));
    RETURN_IF_FAILED(WriteEnd(stream, m_end));
    return SaveObject(m_reference, stream, clearDirty);
  }

  HRESULT CopyFrom(const TimeValue& other) {
    ComPtr<IUnknown> reference;
    // Cloning can fail and so comes before the first assignment. The result is a plain IUnknown
    // and has to be queried for ITimeReference again.
    RETURN_IF_FAILED(CloneOrShare(other.m_reference, reference.Out()));
    m_start = other.m_start;
    m_end = other.m_end;
    return PutTimeReference(query<ITimeReference>(reference));
  }

  bool Equals(const TimeValue& other) const {
    return m_start == other.m_start && m_end == other.m_end && EqualObjects(m_reference, other.m_reference);
  }

 private:
  std::optional<Date> m_start, m_end;
  ComPtr<ITimeReference> m_reference;
};

// Date and offset are kept side by side and not applied to each other: 13:45 with 120 means 11:45
// UTC, and PutOffset changes that moment but not the 13:45.
class TimestampOffset : public StorableValue<TimestampOffset, ITimestampOffset> {
 public:
  static constexpr Guid kClassId = kTimestampOffsetClass;

  HRESULT GetDate(Date* local) noexcept override { return HandOut(m_local, local); }
  HRESULT PutDate(Date local) noexcept override {
    m_local = local;
    return S_OK;
  }

  HRESULT GetOffset(int16_t* minutesEast) noexcept override { return HandOut(m_offset, minutesEast); }
  HRESULT PutOffset(int16_t minutesEast) noexcept override {
    // Allows -1439 to 1439 minutes. A refused value leaves the former offset.
    if (std::abs(minutesEast) >= 24 * 60) return Refuse(E_INVALIDARG, "An offset from UTC is less than a day.");
    m_offset = minutesEast;
    return S_OK;
  }

  HRESULT Load(IStream* stream) noexcept override {
    // The offset goes through a local because PutOffset has to check its range; the date has no
    // such check and is read in place.
    int16_t offset = 0;
    RETURN_IF_FAILED(ReadValue(stream, &m_local));
    RETURN_IF_FAILED(ReadValue(stream, &offset));
    return PutOffset(offset);
  }

  HRESULT Save(IStream* stream, bool) noexcept override {
    RETURN_IF_FAILED(WriteValue(stream, m_local));
    return WriteValue(stream, m_offset);
  }

  HRESULT CopyFrom(const TimestampOffset& other) {
    m_local = other.m_local;
    m_offset = other.m_offset;
    return S_OK;
  }

  // Moments are compared because two numbers can mean one time: -0.25 and 0.25 are both 06:00 on
  // 1899-12-30. The offset counts too, so 13:45 with 120 and 11:45 with 0 differ although they are
  // the same moment in UTC.
  bool Equals(const TimestampOffset& other) const {
    return ToMoment(m_local) == ToMoment(other.m_local) && m_offset == other.m_offset;
  }

 private:
  Date m_local = 0;
  int16_t m_offset = 0;
};

constexpr ClassInfo kTimeValueClasses[] = {
    {kTimeValueClass, "TimeExtent", nullptr, "TimeExtent", true, CreateInstanceOf<TimeValue>},
    {kTimestampOffsetClass, "TimestampOffset", nullptr, "TimestampOffset", true, CreateInstanceOf<TimestampOffset>},
};
const ClassRegistration kTimeValueRegistration(kTimeValueClasses);

}  // namespace

HRESULT CreateTimeValue(std::optional<Date> start, std::optional<Date> end, ITimeValue** value) noexcept {
  if (value) *value = nullptr;
  return Guarded([&] {
    const auto made = Make<TimeValue>();
    RETURN_IF_FAILED(made->PutEnds(start, end));
    return made.CopyTo(value);
  });
}

HRESULT CreateTimestampOffset(Date local, int16_t minutesEast, ITimestampOffset** value) noexcept {
  if (value) *value = nullptr;
  return Guarded([&] {
    const auto made = Make<TimestampOffset>();
    RETURN_IF_FAILED(made->PutDate(local));
    // An offset of a day or more ends the call here, with `*value` still null.
    RETURN_IF_FAILED(made->PutOffset(minutesEast));
    return made.CopyTo(value);
  });
}

}  // namespace kelvo
