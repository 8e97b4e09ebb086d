#include "geomath/invertmatrix4.h"

#include <cmath>
#include <utility>

// Gauss-Jordan elimination in place. The largest element that is left is the pivot of each step, so that zeros on the
// diagonal do no harm.
CMatrix4 invertMatrix4(const CMatrix4& matrix) {
    CMatrix4 result = matrix;
    auto& m = result.m;
    struct Pivot {
        int row = 0, column = 0;
    };
    Pivot pivots[4];
    bool done[4] = {};
    for (Pivot& pivot : pivots) {
        float largest = -1;
        for (int row = 0; row < 4; ++row) {
            for (int column = 0; column < 4; ++column) {
                if (done[row] || done[column] || !(std::abs(m[row][column]) > largest)) continue;
                largest = std::abs(m[row][column]);
                pivot = {row, column};
            }
        }
        const int diagonal = pivot.column;
        done[diagonal] = true;
        std::swap(m[pivot.row], m[diagonal]);

        const float scale = 1 / std::exchange(m[diagonal][diagonal], 1.0f);
        for (float& element : m[diagonal]) element *= scale;
        for (int row = 0; row < 4; ++row) {
            if (row == diagonal) continue;
            const float factor = std::exchange(m[row][diagonal], 0.0f);
            for (int column = 0; column < 4; ++column) m[row][column] -= factor * m[diagonal][column];
        }
    }
    // The columns of the inverse still stand where the rows of the matrix went.
    for (int i = 3; i >= 0; --i) {
        for (auto& row : m) std::swap(row[pivots[i].row], row[pivots[i].column]);
    }
    return result;
}
