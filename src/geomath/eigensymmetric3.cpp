#include "geomath/eigensymmetric3.h"

#include <utility>

namespace {

// Zero but for the diagonal and its neighbours, and with the same eigenvalues as the matrix it was made from.
struct Tridiagonal {
    double diagonal[3];
    double beside[3];    // the last is 0
    double basis[3][3];  // its columns turn into the eigenvectors
    bool reflection;     // what the basis is, if no rotation
};

Tridiagonal tridiagonalizeSymmetric3(const CMatrix3& matrix) {
    const double a00 = matrix.rows[0].x, a01 = matrix.rows[0].y, a02 = matrix.rows[0].z;
    const double a11 = matrix.rows[1].y, a12 = matrix.rows[1].z, a22 = matrix.rows[2].z;
    if (a02 == 0) return {{a00, a11, a22}, {a01, a12, 0}, {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, false};

    const double length = std::hypot(a01, a02);
    const double u = a01 / length, v = a02 / length;
    const double q = 2 * u * a12 + v * (a22 - a11);
    return {{a00, a11 + v * q, a22 - v * q}, {length, a12 - u * q, 0}, {{1, 0, 0}, {0, u, v}, {0, v, -u}}, true};
}

// The QL method with implicit shifts: brings `beside[first]` to zero.
void isolateValue(Tridiagonal& t, int first) {
    auto& [d, e, basis, reflection] = t;
    constexpr int maxIterations = 32;
    for (int iteration = 0; iteration < maxIterations; ++iteration) {
        int last = first;
        for (; last < 2; ++last) {
            const double size = std::abs(d[last]) + std::abs(d[last + 1]);
            if (std::abs(e[last]) + size == size) break;
        }
        if (last == first) return;

        double g = (d[first + 1] - d[first]) / (2 * e[first]);
        const double root = std::hypot(g, 1.0);
        g = d[last] - d[first] + e[first] / (g < 0 ? g - root : g + root);
        double s = 1, c = 1, p = 0;
        for (int k = last - 1; k >= first; --k) {
            const double f = s * e[k], b = c * e[k];
            // The larger of the two keeps its sign in the length: that settles which way the eigenvectors point.
            const double length = std::copysign(std::hypot(f, g), std::abs(f) >= std::abs(g) ? f : g);
            e[k + 1] = length;
            s = f / length;
            c = g / length;
            g = d[k + 1] - p;
            const double r = (d[k] - g) * s + 2 * b * c;
            p = s * r;
            d[k + 1] = g + p;
            g = c * r - b;
            for (auto& row : basis) {
                const double old = row[k + 1];
                row[k + 1] = s * row[k] + c * old;
                row[k] = c * row[k] - s * old;
            }
        }
        d[first] -= p;
        e[first] = g;
        e[last] = 0;
    }
}

}  // namespace

EigenSystem3 eigenSymmetric3(const CMatrix3& matrix) {
    Tridiagonal t = tridiagonalizeSymmetric3(matrix);
    for (int i = 0; i < 3; ++i) isolateValue(t, i);

    auto& [d, beside, basis, reflection] = t;
    for (int i = 0; i < 2; ++i) {
        const int largest = static_cast<int>(std::max_element(d + i, d + 3) - d);
        if (largest == i) continue;
        std::swap(d[i], d[largest]);
        for (auto& row : basis) std::swap(row[i], row[largest]);
        reflection = !reflection;
    }
    if (reflection) {
        for (auto& row : basis) row[0] = -row[0];
    }

    EigenSystem3 result;
    for (int i = 0; i < 3; ++i) {
        result.values[i] = static_cast<float>(d[i]);
        for (int j = 0; j < 3; ++j) result.vectors.rows[i][j] = static_cast<float>(basis[j][i]);
    }
    return result;
}
