/*
 * Turns the GeoPackage bytes of a row into a Shape, or takes just the box or the type from them.
 * ByteReader consumes the bytes from the front and checks how many are left; ShapeReader descends
 * through the nested WKB on top of it and appends vertices, parts and arc middles to one shape.
 * Position and byte order live in the ByteReader, so the header must be read before the first tag,
 * and a tag before its body. Failure travels up as false, which the Try functions pass on and the
 * others turn into an exception.
 */
#include <algorithm>
#include <cmath>
#include <cstring>

#include "geometry/detail/structure.h"
#include "geometry/detail/wkb.h"
#include "geometry/stored.h"

namespace kelvo {
namespace {

using geo::Wkb;

// The outermost geometry has depth 1, and ReadBody enters members only below this depth, so
// collections may lie three deep and a fourth is refused. This bounds the recursion, whatever the
// bytes say.
constexpr int kMaxNesting = 4;
// Byte order, type and a count of 0.
constexpr size_t kSmallestMember = 9;

struct TypeRow {
  const char* name;
  GeometryType type;
};

// The index is the WKB code without its thousands. ReadTag refuses the rows without a name, so a
// type that comes from a tag stays within the table.
constexpr TypeRow kWkbTypes[] = {
    {},
    {"POINT", GeometryType::Point},
    {"LINESTRING", GeometryType::Polyline},
    {"POLYGON", GeometryType::Polygon},
    {"MULTIPOINT", GeometryType::Multipoint},
    {"MULTILINESTRING", GeometryType::Polyline},
    {"MULTIPOLYGON", GeometryType::Polygon},
    {"GEOMETRYCOLLECTION", GeometryType::None},
    {"CIRCULARSTRING", GeometryType::Polyline},
    {"COMPOUNDCURVE", GeometryType::Polyline},
    {"CURVEPOLYGON", GeometryType::Polygon},
    {"MULTICURVE", GeometryType::Polyline},
    {"MULTISURFACE", GeometryType::Polygon},
    {},
    {},
    {"POLYHEDRALSURFACE", GeometryType::MultiPatch},
    {"TIN", GeometryType::MultiPatch},
    {"TRIANGLE", GeometryType::Polygon},
};

GeometryType TypeOfSeveral(Wkb member) {
  const GeometryType type = kWkbTypes[static_cast<size_t>(member)].type;
  return type == GeometryType::Point ? GeometryType::Multipoint : type;
}

int DimensionOf(GeometryType type) { return geo::HasRings(type) ? 2 : type == GeometryType::Polyline ? 1 : 0; }

struct Tag {
  Wkb type;
  bool hasZ, hasM;

  const TypeRow& Row() const { return kWkbTypes[static_cast<size_t>(type)]; }
};

struct Header {
  int32_t srsId = 0;
  bool hasBox = false;
  double box[4];  // x range, then y range
};

class ByteReader {
 public:
  explicit ByteReader(std::string_view bytes) : m_rest(bytes) {}

  bool ReadHeader(Header* header) {
    constexpr size_t kEnvelopeBytes[] = {0, 32, 48, 48, 64};
    if (m_rest.size() < 8 || m_rest[0] != 'G' || m_rest[1] != 'P' || m_rest[2] != 0) return false;
    const uint8_t flags = m_rest[3], envelope = flags >> 1 & 7;
    // 0x20 announces another program's private format.
    if (envelope > 4 || (flags & 0x20)) return false;
    // This order holds for the reference id and the envelope; ReadTag sets it anew for each
    // geometry. Swapping the big-endian values takes a little-endian machine for granted.
    m_swap = !(flags & geo::kLittleEndianFlag);
    m_rest.remove_prefix(4);
    uint32_t srsId = 0;
    if (!ReadWord(&srsId) || m_rest.size() < kEnvelopeBytes[envelope]) return false;
    header->srsId = static_cast<int32_t>(srsId);
    if (envelope == 0) return true;
    ReadDoubles(header->box, 4);
    m_rest.remove_prefix(kEnvelopeBytes[envelope] - 32);
    // An unusable envelope is no error: TryStoredEnvelope then works the box out from the
    // coordinates. A NaN already fails the comparisons.
    header->hasBox = !(flags & geo::kEmptyFlag) && header->box[0] <= header->box[1] &&
                     header->box[2] <= header->box[3] &&
                     std::all_of(header->box, header->box + 4, [](double value) { return std::isfinite(value); });
    return true;
  }

  bool ReadTag(Tag* tag) {
    if (m_rest.empty() || static_cast<uint8_t>(m_rest[0]) > 1) return false;
    m_swap = m_rest[0] == 0;
    m_rest.remove_prefix(1);
    uint32_t word = 0;
    if (!ReadWord(&word)) return false;
    // Older programs flag z and m in the two highest bits instead of adding thousands.
    const uint32_t code = word & 0x3FFFFFFF, thousands = code / 1000, type = code % 1000;
    // Code 3003 gives thousands 3 and type 3, a polygon with z and m; 0x80000003 gives thousands 0
    // and type 3, a polygon with z from its flag.
    if (thousands > 3 || type >= std::size(kWkbTypes) || !kWkbTypes[type].name) return false;
    *tag = {static_cast<Wkb>(type), (thousands & 1) || (word & 0x80000000), (thousands & 2) || (word & 0x40000000)};
    return true;
  }

  // A count is believed only when the bytes left could hold so many elements of the least size.
  // Otherwise a few bytes could ask for the memory of billions of vertices.
  bool ReadCount(size_t bytesEach, uint32_t* count) { return ReadWord(count) && Holds(*count * bytesEach); }
  bool Holds(size_t bytes) const { return bytes <= m_rest.size(); }

  // The caller has asked Holds.
  void ReadDoubles(double* values, size_t count) {
    std::memcpy(values, m_rest.data(), count * sizeof(double));
    m_rest.remove_prefix(count * sizeof(double));
    if (!m_swap) return;
    for (size_t i = 0; i < count; ++i) {
      values[i] = std::bit_cast<double>(__builtin_bswap64(std::bit_cast<uint64_t>(values[i])));
    }
  }

 private:
  bool ReadWord(uint32_t* word) {
    if (!Holds(sizeof *word)) return false;
    std::memcpy(word, m_rest.data(), sizeof *word);
    m_rest.remove_prefix(sizeof *word);
    if (m_swap) *word = __builtin_bswap32(*word);
    return true;
  }

  std::string_view m_rest;
  bool m_swap = false;
};

// Short parts of other programs are read as they are: such a row must still be served and mended. An open ring, which
// GDAL lets pass, is closed.
class ShapeReader {
 public:
  ShapeReader(ByteReader& bytes, Shape& shape) : m_bytes(bytes), m_shape(shape) {}

  bool Read() {
    Tag tag;
    if (!m_bytes.ReadTag(&tag)) return false;
    m_shape.type = tag.Row().type;
    m_shape.hasZ = tag.hasZ;
    m_shape.hasM = tag.hasM;
    // A face of a multipatch may arrive as CURVEPOLYGON, since that has the same dimension, so
    // arcs can be ruled out only after the whole body is read.
    return ReadBody(tag.type, 1) && (m_shape.type != GeometryType::MultiPatch || !m_shape.HasArcs());
  }

 private:
  bool ReadBody(Wkb type, int depth) {
    switch (type) {
      case Wkb::Point:
        return ReadPoint();
      case Wkb::LineString:
      case Wkb::CircularString:
      case Wkb::CompoundCurve:
        return ReadPart(type, PartKind::path);
      case Wkb::Polygon:
      case Wkb::Triangle:
      case Wkb::CurvePolygon:
        return ReadRings(type == Wkb::CurvePolygon);
      default:
        return depth < kMaxNesting && ReadMembers(type == Wkb::Collection, depth);
    }
  }

  bool ReadMemberTag(Wkb* type) {
    Tag tag;
    if (!m_bytes.ReadTag(&tag)) return false;
    *type = tag.type;
    return tag.hasZ == m_shape.hasZ && tag.hasM == m_shape.hasM;
  }

  // A collection takes the type of its members.
  bool ReadMembers(bool mayBeMixed, int depth) {
    uint32_t count = 0;
    if (!m_bytes.ReadCount(kSmallestMember, &count)) return false;
    for (Wkb member; count > 0; --count) {
      if (!ReadMemberTag(&member)) return false;
      const GeometryType type = TypeOfSeveral(member);
      // When the first member is a collection too, the type stays None until a deeper member
      // settles it.
      if (m_shape.type == GeometryType::None) m_shape.type = type;
      // The dimension decides, not the code: LINESTRING and CIRCULARSTRING may stand side by side
      // in a MULTICURVE. There a member of another dimension is malformed, while a collection may
      // hold one.
      const bool agrees = type == GeometryType::None || DimensionOf(type) == DimensionOf(m_shape.type);
      if (!(agrees ? ReadBody(member, depth + 1) : mayBeMixed && ReadOtherKind(member, depth + 1))) return false;
    }
    return true;
  }

  // A shape is of one kind: of a mixed collection the members of the highest dimension remain.
  bool ReadOtherKind(Wkb member, int depth) {
    // The member is read in full even when it is dropped, since the next one begins behind it. Of
    // a point, a line, a polygon and a second point, the line replaces the first point, the
    // polygon replaces the line, and the second point is dropped.
    Shape other;
    other.type = TypeOfSeveral(member);
    other.hasZ = m_shape.hasZ;
    other.hasM = m_shape.hasM;
    other.reference = m_shape.reference;
    if (!ShapeReader(m_bytes, other).ReadBody(member, depth)) return false;
    const bool outranks = m_shape.IsEmpty() || DimensionOf(other.type) > DimensionOf(m_shape.type);
    if (outranks && !other.IsEmpty()) m_shape = std::move(other);
    return true;
  }

  bool ReadPoint() {
    const size_t stride = m_shape.Stride();
    double position[4];
    if (!m_bytes.Holds(stride * sizeof(double))) return false;
    m_bytes.ReadDoubles(position, stride);
    // WKB has no count for a point, so an empty one has NaN for both x and y. It adds nothing; a
    // single NaN is malformed.
    if (std::isnan(position[0]) && std::isnan(position[1])) return true;
    if (!std::isfinite(position[0]) || !std::isfinite(position[1])) return false;
    if (m_shape.parts.empty()) m_shape.parts.emplace_back();
    m_shape.ordinates.insert(m_shape.ordinates.end(), position, position + stride);
    ++m_shape.parts.back().end;
    return true;
  }

  bool ReadRings(bool tagged) {
    uint32_t count = 0;
    if (!m_bytes.ReadCount(sizeof count, &count)) return false;
    // ReadPart leaves no part behind for a ring without vertices, so after an empty first ring the
    // second becomes the outer one. The part count shows this, where a loop index would not.
    for (const size_t first = m_shape.PartCount(); count > 0; --count) {
      Wkb type = Wkb::LineString;
      if (tagged && !ReadMemberTag(&type)) return false;
      if (!ReadPart(type, m_shape.PartCount() == first ? PartKind::outerRing : PartKind::hole)) return false;
    }
    return true;
  }

  bool ReadPart(Wkb type, PartKind kind) {
    const uint32_t begin = static_cast<uint32_t>(m_shape.PartBegin(m_shape.PartCount()));
    m_shape.parts.push_back({begin, kind});
    uint32_t runs = 1;
    const bool compound = type == Wkb::CompoundCurve;
    if (compound && !m_bytes.ReadCount(kSmallestMember, &runs)) return false;
    for (; runs > 0; --runs) {
      if (compound && !ReadMemberTag(&type)) return false;
      if (!ReadRun(type, m_shape.parts.back().end > begin)) return false;
    }
    if (m_shape.parts.back().end == begin) {
      m_shape.parts.pop_back();
    } else if (kind != PartKind::path) {
      CloseRing(begin);
    }
    return true;
  }

  void CloseRing(size_t begin) {
    const size_t stride = m_shape.Stride(), first = begin * stride, last = m_shape.ordinates.size() - stride;
    std::vector<double>& ordinates = m_shape.ordinates;
    // Only x and y decide, so a ring whose ends differ in z counts as closed. The vertex added
    // below makes a straight segment.
    if (ordinates[first] == ordinates[last] && ordinates[first + 1] == ordinates[last + 1]) return;
    for (size_t i = 0; i < stride; ++i) ordinates.push_back(ordinates[first + i]);
    ++m_shape.parts.back().end;
  }

  // A run that goes on from another begins with that one's last vertex.
  bool ReadRun(Wkb type, bool goesOn) {
    const size_t stride = m_shape.Stride();
    uint32_t count = 0;
    if (type != Wkb::LineString && type != Wkb::CircularString) return false;
    if (!m_bytes.ReadCount(stride * sizeof(double), &count)) return false;
    if (count == 0) return true;
    // Arcs share their ends: start, middle, end, middle, end. Five vertices make two arcs with
    // middles at 1 and 3; four would leave the second unfinished.
    if (type == Wkb::CircularString && (count < 3 || count % 2 == 0)) return false;

    // After a run over vertices 0 to 2 the next one begins at 2 and writes its first vertex over
    // the shared one; with three of its own the part ends at 5.
    const uint32_t first = m_shape.parts.back().end - goesOn;
    m_shape.ordinates.resize((size_t{first} + count) * stride);
    double* positions = &m_shape.ordinates[first * stride];
    m_bytes.ReadDoubles(positions, count * stride);
    m_shape.parts.back().end = first + count;
    if (type == Wkb::CircularString) {
      for (uint32_t i = 1; i < count; i += 2) m_shape.arcs.push_back(first + i);
    }
    // An unset z or m may be NaN; x and y must be finite.
    for (size_t i = 0; i < count * stride; i += stride) {
      if (!std::isfinite(positions[i]) || !std::isfinite(positions[i + 1])) return false;
    }
    return true;
  }

  ByteReader& m_bytes;
  Shape& m_shape;
};

// A point as nearly all programs store it: little-endian, x and y, no envelope. A window tests each of its rows.
bool ReadUsualPoint(std::string_view bytes, double (&position)[2]) {
  using namespace std::string_view_literals;
  // The suffix keeps the zero bytes, at which a plain literal would end. The size must be 8 + 5 +
  // 16 = 29 bytes, so a point with z goes the general way. The reference id in between is not
  // compared.
  constexpr std::string_view kHeader = "GP\0\1"sv, kTag = "\1\1\0\0\0"sv;
  constexpr size_t kTagAt = 8, kPositionAt = kTagAt + kTag.size();
  if (bytes.size() != kPositionAt + sizeof position) return false;
  std::memcpy(position, bytes.data() + kPositionAt, sizeof position);
  return bytes.starts_with(kHeader) && bytes.substr(kTagAt).starts_with(kTag) && std::isfinite(position[0]) &&
         std::isfinite(position[1]);
}

[[noreturn]] void RefuseMalformed() { Fail(E_INVALID_GEOMETRY, "The stored geometry is malformed."); }

}  // namespace

bool TryReadStored(std::string_view bytes, ISpatialReference* reference, Shape* shape) {
  shape->Clear();
  if (shape->reference.Get() != reference) shape->reference = reference;
  ByteReader reader(bytes);
  Header header;
  if (reader.ReadHeader(&header) && ShapeReader(reader, *shape).Read()) return true;
  // Drops the vertices read before the failure; type and flags may already be those of the
  // malformed bytes.
  shape->Clear();
  return false;
}

void ReadStored(std::string_view bytes, ISpatialReference* reference, Shape* shape) {
  if (!TryReadStored(bytes, reference, shape)) RefuseMalformed();
}

std::optional<Envelope> TryStoredEnvelope(std::string_view bytes) {
  if (double at[2]; ReadUsualPoint(bytes, at)) return Envelope{at[0], at[1], at[0], at[1]};
  ByteReader reader(bytes);
  Header header;
  if (!reader.ReadHeader(&header)) return std::nullopt;
  if (header.hasBox) return Envelope{header.box[0], header.box[2], header.box[1], header.box[3]};
  // Kept per thread so that a scan reuses its memory. Read sets type and flags anew, so nothing of
  // the previous row remains.
  thread_local Shape shape;
  shape.Clear();
  return ShapeReader(reader, shape).Read() ? std::optional(geo::PlainBounds(shape)) : std::nullopt;
}

Envelope StoredEnvelope(std::string_view bytes) {
  std::optional<Envelope> envelope = TryStoredEnvelope(bytes);
  if (!envelope) RefuseMalformed();
  return *std::move(envelope);
}

std::optional<StoredHeader> TryReadStoredHeader(std::string_view bytes) {
  ByteReader reader(bytes);
  Header read;
  Tag tag;
  if (!reader.ReadHeader(&read) || !reader.ReadTag(&tag)) return std::nullopt;
  // Only the header and the outermost tag were read, so malformed coordinates go unnoticed here.
  // MULTICURVE, code 11, lies beyond the collection, code 7, and needs the extension.
  return StoredHeader{read.srsId, tag.Row().name, tag.type > Wkb::Collection, tag.hasZ, tag.hasM};
}

StoredHeader ReadStoredHeader(std::string_view bytes) {
  const std::optional<StoredHeader> header = TryReadStoredHeader(bytes);
  if (!header) RefuseMalformed();
  return *header;
}

}  // namespace kelvo
