/*
 * Adjusts a network of measured lines by least squares and writes the outcome as rows of the
 * adjustment classes. AnalyzeByLeastSquares gathers current lines that have a direction or a
 * distance and hands them to a Survey, whose constructor turns the points at their ends into
 * stations and the measurements into observations. Adjust must come next, because WritePoints and
 * WriteLines read the places that it fills in. Stations, points and places share one index, and
 * the observations lie in the order of the lines. The measured lines and their points are only
 * read here.
 */
#include <cmath>
#include <numbers>
#include <set>

#include "networks/parcel_operations.h"
#include "networks/parcels/boundaries.h"
#include "networks/parcels/least_squares.h"
#include "networks/parcels/survey_plane.h"

namespace kelvo::parcels {
namespace {

// A second is about 4.85e-6 radians, so the usual direction accuracy of 30 seconds enters the
// adjustment as about 0.000145.
constexpr double kRadiansOfDegree = std::numbers::pi / 180, kRadiansOfSecond = kRadiansOfDegree / 3600;
// Where a row says none: seconds, metres, metres.
constexpr double kUsualDirectionAccuracy = 30, kUsualDistanceAccuracy = 0.05, kUsualPlaceAccuracy = 100;
// With the usual accuracies a distance is an outlier once it is off by more than 0.15 metres, a
// direction by more than 90 seconds.
constexpr double kAccuraciesOfOutlier = 3;

// A line may be named itself and also bound a named parcel, or lie between two of them. It must
// come out once, since a second copy would count its measurements twice.
Features NamedLines(const Ledger& ledger, const Parcels& named) {
  Features lines, parcels;
  for (Feature& feature :
       ledger.Find(named, {ClassRole::ParcelPolygons, ClassRole::ParcelLines, ClassRole::Connections})) {
    if (IsRetired(feature)) FailRequest(E_INVALIDARG, "%s is retired.", feature.Name());
    (feature.of->role == ClassRole::ParcelPolygons ? parcels : lines).push_back(std::move(feature));
  }
  Append(LinesOf(ledger, parcels), &lines);
  // The class belongs to the key because rows of different classes can have the same id.
  std::set<std::pair<const FabricClass*, int64_t>> seen;
  std::erase_if(lines, [&](const Feature& line) { return !seen.emplace(line.of, line.row->Id()).second; });
  return lines;
}

Features MeasuredLines(const Ledger& ledger, const Parcels& named) {
  Features lines;
  if (!named.empty()) {
    lines = NamedLines(ledger, named);
  } else {
    for (const FabricClass* of : ledger.Classes({ClassRole::ParcelLines, ClassRole::Connections})) {
      Append(ledger.Search(*of, {}, IsCurrent), &lines);
    }
  }
  // WriteLines relies on this: it reads the first observation of each line without asking whether
  // there is one.
  std::erase_if(lines, [](const Feature& line) { return !line.Number(kDirection) && !line.Number(kDistance); });
  if (lines.empty()) FailRequest(E_FAIL, "No line has a direction or a distance.");
  return lines;
}

double AccuracyOf(const Feature& feature, std::string_view column, double usual) {
  const double accuracy = feature.Number(column).value_or(usual);
  // Put as a negation so that a value that is not a number fails as well.
  if (!(accuracy > 0)) FailRequest(E_FAIL, "The %s of %s is not above 0.", column, feature.Name());
  return accuracy;
}

Envelope BoundsOf(const Features& features) {
  Envelope bounds;
  for (const Feature& feature : features) bounds.Union(feature.shape.Bounds());
  return bounds;
}

// The measured lines and the points at their ends as a network, and what comes of it.
class Survey {
 public:
  // Members are initialized in the order of their declaration. The candidates are found from the
  // ends of m_lines, so m_lines has to stay declared before them.
  Survey(const Ledger& ledger, Features lines, bool isWeighted)
      : m_ledger(ledger),
        m_lines(std::move(lines)),
        m_isWeighted(isWeighted),
        m_candidates(PointsAt(ledger, EndsOf(m_lines), IsCurrent)),
        m_index(ledger.Tolerance()) {
    // The index answers with positions in m_candidates, so each candidate is added, in the same
    // order.
    for (const Feature& point : m_candidates) m_index.Add(point.shape.VertexAt(0));
    for (const Feature& line : m_lines) {
      if (line.shape.IsEmpty()) FailRequest(E_FAIL, "The line %s has no shape.", line.Name());
    }
    // AddLine projects points and converts distances with the plane, so it has to exist before the
    // first line is added.
    m_plane.emplace(ledger.Reference(), BoundsOf(m_lines));
    for (const Feature& line : m_lines) AddLine(line);
  }

  // To be called once, as it appends to m_places. The result is in the plane; Moved carries each
  // point from there to its new place in the fabric's reference.
  void Adjust(double convergence) {
    std::optional<std::vector<Vertex>> adjusted = parcels::Adjust(m_stations, m_observations, convergence);
    if (!adjusted) FailRequest(E_FAIL, "The adjustment does not converge. Look for a measurement that is far off.");
    m_inPlane = std::move(*adjusted);
    for (size_t i = 0; i < m_points.size(); ++i) m_places.push_back(m_plane->Moved(PlaceOf(i), m_inPlane[i]));
  }

  // Each station gets a point row. A vector is written only by a weighted adjustment, for a
  // station that was free to move and did.
  void WritePoints() const {
    for (size_t i = 0; i < m_points.size(); ++i) {
      const Guid id = m_points[i]->GlobalId();
      Result(ClassRole::AdjustmentPoints, PointShape(m_places[i], m_ledger.Reference()), kPointId, id).Store();
      // A line without length is refused when a copy sends it.
      if (!m_isWeighted || m_stations[i].isHeld || Distance(PlaceOf(i), m_places[i]) == 0) continue;
      Result(ClassRole::AdjustmentVectors, Between(PlaceOf(i), m_places[i]), kPointId, id).Store();
    }
  }

  void WriteLines() const {
    for (size_t i = 0, next = 0; i < m_lines.size(); ++i) {
      const Observation& first = m_observations[next];
      const Feature line = Result(ClassRole::AdjustmentLines, Between(m_places[first.from], m_places[first.to]),
                                  kLineId, m_lines[i].GlobalId());
      bool isOutlier = false;
      for (; next < m_observationEnds[i]; ++next) {
        const Observation& observation = m_observations[next];
        // Residual and accuracy are both in radians or both in metres, so they compare directly.
        // The columns get seconds and the fabric's own unit instead.
        const double residual = observation.Residual(m_inPlane);
        observation.kind == Observation::Kind::Direction
            ? line.Put(kDirectionResidual, residual / kRadiansOfSecond)
            : line.Put(kDistanceResidual, residual / m_plane->MetresOfUnit());
        isOutlier = isOutlier || std::abs(residual) > kAccuraciesOfOutlier * observation.accuracy;
      }
      line.Put(kIsOutlier, isOutlier ? 1 : 0);
      line.Store();
    }
  }

 private:
  Vertex PlaceOf(size_t station) const { return m_points[station]->shape.VertexAt(0); }

  // The first line that reaches a point makes its station, and later lines get the same one. A
  // point that no measured line reaches has none. m_points keeps addresses into m_candidates,
  // which must therefore not change after construction.
  size_t StationAt(const Feature& line, size_t vertex) {
    const std::optional<size_t> found = m_index.Nearest(line.shape.VertexAt(vertex));
    if (!found) FailRequest(E_FAIL, "The line %s has no point at its end.", line.Name());
    const auto [entry, isNew] = m_stationOfCandidate.emplace(*found, m_stations.size());
    if (!isNew) return entry->second;
    const Feature& point = m_candidates[*found];
    const bool isHeld = m_isWeighted && point.IsSet(kIsFixed);
    // A free adjustment gives each station the same accuracy and holds none. The accuracy of a
    // held point is not read, so a bad value there does not fail the call.
    const double accuracy =
        m_isWeighted && !isHeld ? AccuracyOf(point, kXYAccuracy, kUsualPlaceAccuracy) : kUsualPlaceAccuracy;
    m_points.push_back(&point);
    m_stations.push_back({m_plane->ToPlane(point.shape.VertexAt(0)), accuracy, isHeld});
    return entry->second;
  }

  void AddLine(const Feature& line) {
    const size_t from = StationAt(line, 0), to = StationAt(line, line.shape.VertexCount() - 1);
    // This happens to a closed line, and to a short one whose two ends find the same point.
    // Neither measurement would say anything between two stations.
    if (from == to) FailRequest(E_FAIL, "The line %s has a measurement but ends where it starts.", line.Name());
    if (const std::optional<double> direction = line.Number(kDirection)) {
      m_observations.push_back({Observation::Kind::Direction, from, to, *direction * kRadiansOfDegree,
                                AccuracyOf(line, kDirectionAccuracy, kUsualDirectionAccuracy) * kRadiansOfSecond});
    }
    if (const std::optional<double> distance = line.Number(kDistance)) {
      m_observations.push_back({Observation::Kind::Distance, from, to, *distance * m_plane->MetresOfUnit(),
                                AccuracyOf(line, kDistanceAccuracy, kUsualDistanceAccuracy)});
    }
    m_observationEnds.push_back(m_observations.size());
  }

  Shape Between(const Vertex& from, const Vertex& to) const {
    Shape line{.type = GeometryType::Polyline, .reference = m_ledger.Reference()};
    line.AddVertex(from);
    line.AddVertex(to);
    return line;
  }

  // The row is not stored yet, so that WriteLines can add the residuals and store it once.
  Feature Result(ClassRole role, Shape shape, std::string_view column, const Guid& id) const {
    const Feature result = Draft(m_ledger.Class(role), std::move(shape), kNullGuid);
    result.PutGuid(column, id);
    return result;
  }

  const Ledger& m_ledger;
  const Features m_lines;
  const bool m_isWeighted;
  const Features m_candidates;
  PlaceIndex m_index;
  std::optional<SurveyPlane> m_plane;
  std::map<size_t, size_t> m_stationOfCandidate;
  std::vector<Observation> m_observations;
  std::vector<size_t> m_observationEnds;  // by line
  // By station.
  std::vector<const Feature*> m_points;
  std::vector<Station> m_stations;
  std::vector<Vertex> m_inPlane, m_places;
};

}  // namespace

void AnalyzeByLeastSquares(const Ledger& ledger, const Parcels& named, int32_t type, double convergence) {
  if (type != kFreeAdjustment && type != kWeightedAdjustment)
    FailRequest(E_INVALIDARG, "There is no analysis type %d.", type);
  if (!(convergence > 0)) FailRequest(E_INVALIDARG, "The convergence tolerance must be above 0.");
  Survey survey(ledger, MeasuredLines(ledger, named), type == kWeightedAdjustment);
  survey.Adjust(convergence);
  // The old results go only after the new adjustment has converged. The vectors go too, even for a
  // free analysis that writes none, so that those of an earlier weighted one do not remain beside
  // the new points.
  for (const FabricClass* of :
       ledger.Classes({ClassRole::AdjustmentPoints, ClassRole::AdjustmentLines, ClassRole::AdjustmentVectors})) {
    of->table->DeleteRows({.where = "1 = 1"});
  }
  survey.WritePoints();
  survey.WriteLines();
}

}  // namespace kelvo::parcels
