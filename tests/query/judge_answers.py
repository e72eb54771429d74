"""Reads the answers of a running service with programs that share no code with it.

Usage: judge_answers.py SERVICE_URL PLATFORM_FOLDER. Ends with a traceback at the first answer that does not hold.
"""

import json
import math
import os
import subprocess
import sys
import tempfile
import urllib.parse
import urllib.request

SERVICE, PLATFORM = sys.argv[1:]
EVERYTHING = {"where": "1=1", "outFields": "*"}


def fetch(path, **parameters):
    with urllib.request.urlopen(f"{SERVICE}/{path}?{urllib.parse.urlencode(parameters)}") as answer:
        return answer.read()


def parse_strictly(body):
    def refuse(constant):
        raise ValueError(f"{constant} is no JSON")

    def without_repeats(members):
        assert len(dict(members)) == len(members), members
        return dict(members)

    return json.loads(body.decode("utf-8"), parse_constant=refuse, object_pairs_hook=without_repeats)


def ask(path, f="json", **parameters):
    document = parse_strictly(fetch(path, f=f, **parameters))
    assert "error" not in document, (path, parameters, document)
    return document


def vertices(coordinates):
    if not isinstance(coordinates[0], list):
        return [coordinates[:2]]
    return [vertex for part in coordinates for vertex in vertices(part)]


def unpack(geometry, transform):
    x = y = 0
    for dx, dy in zip(geometry.coords[0::2], geometry.coords[1::2]):
        x, y = x + dx, y + dy
        yield [x * transform.scale[0] + transform.translate[0], y * transform.scale[1] + transform.translate[1]]


def judge_pbf(query, features, answer_type):
    def decode(**parameters):
        return answer_type.FromString(fetch(query, f="pbf", **EVERYTHING, **parameters))

    packed = decode().features
    assert len(packed.features) == len(features)
    for row, feature in zip(packed.features, features):
        assert [field.name for field in packed.fields] == list(feature["attributes"])
        for value, expected in zip(row.values, feature["attributes"].values()):
            kind = value.WhichOneof("value")
            if kind == "number":
                assert math.isclose(value.number, expected, rel_tol=1e-6), (value, expected)
            elif kind != "date" or not isinstance(expected, str):
                assert (None if kind == "is_null" else getattr(value, kind)) == expected, (value, expected)
        if "geometry" in feature:
            expected = vertices(feature["geometry"]["coordinates"])
            for vertex in unpack(row.geometry, packed.transform):
                assert min(math.dist(vertex, other) for other in expected) < 0.001, (vertex, expected)
            assert len(row.geometry.coords) >= 2 * len(set(map(tuple, expected)))

    assert decode(returnCountOnly="true").count == len(features)
    ids = decode(returnIdsOnly="true").object_ids
    assert list(ids.ids) == [feature["attributes"][ids.field] for feature in features]
    assert decode(resultRecordCount=1).features.exceeded_transfer_limit


def judge_geojson(query, features, reference, folder):
    """SpatiaLite imports the collection and projects it back: the box must be that of the JSON answer."""
    file = os.path.join(folder, "layer.geojson")
    with open(file, "wb") as out:
        out.write(fetch(query, f="geojson", **EVERYTHING))
    sql = f"""SELECT InitSpatialMetadata(1, 'NONE'), InsertEpsgSrid(4326), InsertEpsgSrid({reference});
        SELECT ImportGeoJSON('{file}', 'layer');
        SELECT count(*), sum(IsValid(g)), min(MbrMinX(g)), min(MbrMinY(g)), max(MbrMaxX(g)), max(MbrMaxY(g))
        FROM (SELECT Transform(geometry, {reference}) AS g FROM layer);"""
    output = subprocess.run(["spatialite", "-silent", "-bail", ":memory:"], input=sql, text=True, check=True,
                            capture_output=True, env=dict(os.environ, SPATIALITE_SECURITY="relaxed")).stdout
    count, valid, *box = map(float, output.splitlines()[-1].split("|"))
    assert count == valid == len(features), output
    xs, ys = zip(*(vertex for feature in features for vertex in vertices(feature["geometry"]["coordinates"])))
    assert math.dist(box, [min(xs), min(ys), max(xs), max(ys)]) < 0.05, output


def judge_strict_json(query):
    for f in "json", "geojson":
        for flag in "returnGeometry", "returnIdsOnly", "returnCountOnly":
            for where in "1=1", "1=0":
                ask(query, f, where=where, outFields="*", resultRecordCount=2, **{flag: "true"})


with tempfile.TemporaryDirectory() as folder:
    subprocess.run(["protoc", f"-I{PLATFORM}", f"--python_out={folder}", "geodatabase/features.proto",
                    "geometry/geometry.proto"], check=True)
    sys.path.insert(0, folder)
    from geodatabase.features_pb2 import Answer

    root = ask("")
    for operation in "getEstimates", "queryDomains", "queryDataElements", "queryContingentValues":
        ask(operation)
    ask("query", layerDefs=";".join(f"{entry['id']}:1=1" for entry in root["layers"] + root["tables"]))
    for entry in root["layers"] + root["tables"]:
        query = f"layers/{entry['id']}/query"
        answer = ask(query, **EVERYTHING)
        judge_strict_json(query)
        judge_pbf(query, answer["features"], Answer)
        if entry in root["layers"]:
            judge_geojson(query, answer["features"], answer["spatialReference"]["code"], folder)
            for f in "json", "geojson":
                ask(query, f, where="1=0", returnExtentOnly="true", returnCountOnly="true")
            ask(query, **EVERYTHING, quantizationParameters="{}")
        print(entry["name"], len(answer["features"]))
