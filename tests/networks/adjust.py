"""adjust.py FILE: an adjustment that shares nothing with ours: dense, by singular values, with numerical slopes.

Reads lines "point X Y ACCURACY" (0: held) and "direction|distance FROM TO VALUE ACCURACY", in metres and degrees.
Prints the x and y of each point, then the residual of each observation.
"""
import sys

import numpy

rows = [line.split() for line in open(sys.argv[1])]
points = numpy.array([row[1:] for row in rows if row[0] == "point"], float)
observations = [(row[0], int(row[1]), int(row[2]), float(row[3]), float(row[4])) for row in rows if row[0] != "point"]
free = points[:, 2] > 0


def places(shifts):
    result = points[:, :2].copy()
    result[free] += shifts.reshape(-1, 2)
    return result


def residuals(shifts):
    at = places(shifts) @ [1j, 1]
    return numpy.array([
        abs(at[to] - at[start]) - value if kind == "distance"
        else numpy.angle((at[to] - at[start]) / numpy.exp(1j * numpy.radians(value)), deg=True)
        for kind, start, to, value, _ in observations])


def weighted(shifts):
    return numpy.append(residuals(shifts) / [row[4] for row in observations], shifts / points[free, 2].repeat(2))


shifts = numpy.zeros(2 * free.sum())
for _ in range(8):
    slopes = [(weighted(shifts + step) - weighted(shifts - step)) / 2e-3 for step in 1e-3 * numpy.eye(len(shifts))]
    shifts -= numpy.linalg.lstsq(numpy.transpose(slopes), weighted(shifts), rcond=None)[0]
print(*places(shifts).flat, *residuals(shifts))
