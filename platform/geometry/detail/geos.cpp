/*
 * Carries shapes to GEOS and back and turns its failures into exceptions. Each thread has one
 * context with the GEOS handle, the last error text and a timer; Geos() hands out the handle and
 * restarts the timer unless a OneCall is alive. While GEOS works it calls InterruptWhenLate, whose
 * exception it catches and reports as a message and a failed result. Own, IsTrue and Prepare check
 * for that result, and GiveUp throws again with the message.
 */
#include "geometry/detail/geos.h"

#include <ctime>
#include <mutex>

#include "base/deadline.h"
#include "geometry/detail/arcs.h"
#include "geometry/detail/structure.h"

namespace kelvo::geo {
namespace {

double SecondsOf(clockid_t clock) {
  timespec time{};
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

// The time of one call. A line of a few thousand vertices can cross itself millions of times, which costs minutes and
// gigabytes. Only the thread's own time counts, so that a busy machine refuses no more than an idle one.
class CallTimer {
 public:
  static constexpr double kSecondsOfCall = 4;

  bool HasRunOut(double secondsOfCall) {
    // The thread's clock is a system call: the many short calls never ask it.
    const double now = SecondsOf(CLOCK_MONOTONIC_COARSE);
    // Between two looks the last answer stands.
    if (now < m_nextLook) return m_ranOut;
    if (std::exchange(m_nextLook, now + kSecondsBetweenLooks) == 0) return false;
    const double used = SecondsOf(CLOCK_THREAD_CPUTIME_ID);
    // The allowance starts at the second look, not at the reset: with 4 seconds allowed and 10.0
    // used by then, the end is 14.0. A limit changed later does not move it.
    if (m_end == 0) m_end = used + secondsOfCall;
    return m_ranOut = used > m_end;
  }

 private:
  static constexpr double kSecondsBetweenLooks = 0.02;

  double m_nextLook = 0, m_end = 0;
  bool m_ranOut = false;
};

// A million vertices buy 50 seconds on top of the 4.
constexpr double kVerticesOfSecond = 20'000;

void InterruptWhenLate();

struct GeosThreadContext {
  GeosThreadContext() : handle(GEOS_init_r()) {
    if (!handle) throw std::bad_alloc();
    static std::once_flag registered;
    // GEOS has one such callback for the whole process, while each thread constructs a context.
    std::call_once(registered, GEOS_interruptRegisterCallback, InterruptWhenLate);
    // GEOS keeps this address, so a context has to stay in place.
    GEOSContext_setErrorMessageHandler_r(
        handle, [](const char* message, void* self) { static_cast<GeosThreadContext*>(self)->lastError = message; },
        this);
  }
  ~GeosThreadContext() { GEOS_finish_r(handle); }

  GEOSContextHandle_t handle;
  String lastError;
  CallTimer timer;
  double secondsOfCall = CallTimer::kSecondsOfCall;
  int joinedCalls = 0;
};

GeosThreadContext& Context() {
  thread_local GeosThreadContext context;
  return context;
}

// GEOS's own request to interrupt is one flag for all threads. It ends a call by an exception from this same place.
void InterruptWhenLate() {
  if (IsPastDeadline()) Fail(E_ABORT, "The request has run out of time.");
  if (Context().timer.HasRunOut(Context().secondsOfCall)) Fail(E_INVALIDARG, kTooIntricate);
}

[[noreturn]] void GiveUp() {
  // A success does not clear the text, so this belongs right after a failed call. Only the words
  // tell running late from other failures.
  const String& words = Context().lastError;
  if (words == kTooIntricate) Fail(E_INVALIDARG, words);
  Fail(E_FAIL, "The geometry operation failed: " + words);
}

Geom PartToGeos(const Shape& shape, size_t part, bool ring) {
  const size_t begin = shape.PartBegin(part), end = shape.parts[part].end;
  std::vector<double> places;
  places.reserve(2 * (end - begin + 1));
  const auto add = [&](size_t i) {
    const double* position = &shape.ordinates[i * shape.Stride()];
    // Only x and y are taken; the stride steps over z and m.
    places.insert(places.end(), position, position + 2);
  };
  for (size_t i = begin; i < end; ++i) add(i);
  if (begin < end) {
    // GEOS wants rings closed and of at least four positions, and two for a line. Two vertices A,
    // B become the ring A, B, A, A; a part without vertices stays empty.
    if (ring && !SamePlace(shape.VertexAt(begin), shape.VertexAt(end - 1))) add(begin);
    while (places.size() < (ring ? 8 : 4)) add(begin);
  }
  GEOSCoordSequence* sequence =
      GEOSCoordSeq_copyFromBuffer_r(Geos(), places.data(), static_cast<unsigned>(places.size() / 2), false, false);
  if (!sequence) GiveUp();
  // The new geometry takes over the sequence.
  return Own(ring ? GEOSGeom_createLinearRing_r(Geos(), sequence) : GEOSGeom_createLineString_r(Geos(), sequence));
}

std::vector<GEOSGeometry*> Release(std::vector<Geom>& geometries) {
  std::vector<GEOSGeometry*> released;
  // Reserved first: if push_back had to allocate and threw, a geometry already released would
  // leak.
  released.reserve(geometries.size());
  for (Geom& geometry : geometries) released.push_back(geometry.release());
  return released;
}

Geom PolygonToGeos(const Shape& shape, size_t ring) {
  std::vector<Geom> rings;
  for (size_t part = ring, end = PolygonEnd(shape, ring); part < end; ++part) {
    rings.push_back(PartToGeos(shape, part, true));
  }
  // GEOS owns the rings from here on; the first is the shell, the others are holes.
  auto released = Release(rings);
  return Own(
      GEOSGeom_createPolygon_r(Geos(), released[0], released.data() + 1, static_cast<unsigned>(released.size() - 1)));
}

Geom ChordsToGeos(const Shape& shape) {
  std::vector<Geom> members;
  int type = GEOS_MULTIPOINT;
  if (HasRings(shape.type)) {
    type = GEOS_MULTIPOLYGON;
    for (size_t ring = 0; ring < shape.PartCount(); ring = PolygonEnd(shape, ring)) {
      members.push_back(PolygonToGeos(shape, ring));
    }
  } else if (shape.type == GeometryType::Polyline) {
    type = GEOS_MULTILINESTRING;
    for (size_t part = 0; part < shape.PartCount(); ++part) members.push_back(PartToGeos(shape, part, false));
  } else {
    for (size_t i = 0; i < shape.VertexCount(); ++i) members.push_back(PointToGeos(shape.VertexAt(i)));
  }
  // A single member goes out without a collection around it; none at all gives an empty
  // collection.
  return members.size() == 1 ? std::move(members[0]) : Collect(type, std::move(members));
}

void AddSequence(const GEOSGeometry* geometry, PartKind kind, Shape* shape) {
  const GEOSCoordSequence* sequence = GEOSGeom_getCoordSeq_r(Geos(), geometry);
  unsigned count = 0;
  if (!sequence || !GEOSCoordSeq_getSize_r(Geos(), sequence, &count)) GiveUp();
  if (count == 0) return;
  // Points share one part, while each line or ring gets its own.
  if (shape->parts.empty() || HasSegments(shape->type)) shape->StartPart(kind);
  const size_t size = shape->ordinates.size();
  shape->ordinates.resize(size + 2 * size_t{count});
  if (!GEOSCoordSeq_copyToBuffer_r(Geos(), sequence, &shape->ordinates[size], false, false)) GiveUp();
  shape->parts.back().end += count;
}

void AddMembers(const GEOSGeometry* geometry, Shape* shape) {
  const int type = GEOSGeomTypeId_r(Geos(), geometry);
  // Type ids from the multipoint up are collections, which may be nested.
  if (type >= GEOS_MULTIPOINT) {
    for (int i = 0, count = GEOSGetNumGeometries_r(Geos(), geometry); i < count; ++i) {
      AddMembers(GEOSGetGeometryN_r(Geos(), geometry, i), shape);
    }
  } else if (type != GEOS_POLYGON) {
    const GeometryType own = type == GEOS_POINT ? GeometryType::Multipoint : GeometryType::Polyline;
    // Members of another kind are dropped: polygons that share only an edge meet in a line, and
    // asking for Polygon then yields an empty shape.
    if (own == shape->type) AddSequence(geometry, PartKind::path, shape);
  } else if (shape->type == GeometryType::Polygon) {
    AddSequence(GEOSGetExteriorRing_r(Geos(), geometry), PartKind::outerRing, shape);
    for (int i = 0, count = GEOSGetNumInteriorRings_r(Geos(), geometry); i < count; ++i) {
      AddSequence(GEOSGetInteriorRingN_r(Geos(), geometry, i), PartKind::hole, shape);
    }
  }
}

}  // namespace

GEOSContextHandle_t Geos() {
  // Every call begins by asking for the handle.
  GeosThreadContext& context = Context();
  if (context.joinedCalls == 0) context.timer = {};
  return context.handle;
}

OneCall::OneCall() {
  // Called before the count rises, so that the outermost OneCall resets the timer and nested ones
  // share its time.
  Geos();
  ++Context().joinedCalls;
}

OneCall::~OneCall() { --Context().joinedCalls; }

// Noding takes a few microseconds for a vertex.
Patience::Patience(size_t vertices)
    : m_before(std::exchange(Context().secondsOfCall,
                             CallTimer::kSecondsOfCall + static_cast<double>(vertices) / kVerticesOfSecond)) {}

// Puts back the former allowance, so nested objects must end in reverse order.
Patience::~Patience() { Context().secondsOfCall = m_before; }

Geom Own(GEOSGeometry* result) {
  if (!result) GiveUp();
  return Geom(result);
}

bool IsTrue(char answer) {
  // GEOS predicates answer 0 or 1, and 2 after an exception.
  if (answer == 2) GiveUp();
  return answer == 1;
}

Prepared Prepare(const Geom& geometry) {
  // GEOS keeps a pointer to the geometry, which must outlive the prepared one.
  Prepared prepared(GEOSPrepare_r(Geos(), geometry.get()));
  if (!prepared) GiveUp();
  return prepared;
}

Geom ToGeos(const Shape& shape) {
  // Checked first, since the conversion indexes vertices by the part ends without further tests.
  if (const char* flaw = FindLayoutFlaw(shape)) Fail(E_INVALIDARG, flaw);
  Shape storage;
  if (!shape.HasArcs()) return ChordsToGeos(WithoutEnvelope(shape, &storage));
  // The 0 sets no limit on the length of chords; only their deviation counts.
  ToChords(shape, 0, ChordDeviation(shape.reference), &storage);
  return ChordsToGeos(storage);
}

Geom PointToGeos(const Vertex& point) { return Own(GEOSGeom_createPointFromXY_r(Geos(), point.x, point.y)); }

Geom Collect(int geosType, std::vector<Geom> members) {
  auto released = Release(members);
  return Own(GEOSGeom_createCollection_r(Geos(), geosType, released.data(), static_cast<unsigned>(released.size())));
}

Shape FromGeos(const GEOSGeometry* geometry, GeometryType type) {
  Shape shape{.type = type};
  AddMembers(geometry, &shape);
  if (type == GeometryType::Polygon) OrientRings(&shape);
  return shape;
}

Geom Mended(Geom geometry, bool keepCollapsed) {
  if (IsTrue(GEOSisValid_r(Geos(), geometry.get()))) return geometry;
  GEOSMakeValidParams* parameters = GEOSMakeValidParams_create_r(Geos());
  GEOSMakeValidParams_setMethod_r(Geos(), parameters, GEOS_MAKE_VALID_STRUCTURE);
  GEOSMakeValidParams_setKeepCollapsed_r(Geos(), parameters, keepCollapsed);
  // Held raw until the parameters are destroyed: Own may throw, and they would leak.
  GEOSGeometry* mended = GEOSMakeValidWithParams_r(Geos(), geometry.get(), parameters);
  GEOSMakeValidParams_destroy_r(Geos(), parameters);
  return Own(mended);
}

}  // namespace kelvo::geo
