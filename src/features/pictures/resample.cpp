#include "features/pictures/resample.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <vector>

namespace kq {
namespace {

// How much each of the old pixels contributes to one new pixel, along one side.
struct Share {
    int first = 0;
    std::vector<float> weights;
};

std::vector<Share> shares_of(int old_size, int new_size, const ResampleFilter& filter) {
    std::vector<Share> shares;
    const double ratio = double(old_size) / new_size, stretch = std::max(ratio, 1.0);
    for (int i = 0; i < new_size; ++i) {
        const double centre = (i + 0.5) * ratio, reach = filter.reach * stretch;
        const int first = std::clamp(int(std::floor(centre - reach)), 0, old_size - 1);
        const int end = std::clamp(int(std::ceil(centre + reach)), first + 1, old_size);
        Share share{first, {}};
        double sum = 0;
        for (int j = first; j < end; ++j) {
            double weight = filter.weight(std::abs(j + 0.5 - centre) / stretch);
            share.weights.push_back(float(weight));
            sum += weight;
        }
        for (float& weight : share.weights) weight /= float(sum);
        shares.push_back(std::move(share));
    }
    return shares;
}

double lanczos(double x) {
    if (x >= 3) return 0;
    const double angle = std::numbers::pi * x;
    return x < 1e-9 ? 1 : 3 * std::sin(angle) * std::sin(angle / 3) / (angle * angle);
}

double cubic(double x) {
    if (x < 1) return (1.5 * x - 2.5) * x * x + 1;
    return x < 2 ? ((-0.5 * x + 2.5) * x - 4) * x + 2 : 0;
}

}  // namespace

const ResampleFilter catmull_rom{2, cubic}, lanczos3{3, lanczos};

QImage resample(const QImage& image, QSize size, const ResampleFilter& filter) {
    QImage result(size, image.format());
    const auto down = shares_of(image.height(), size.height(), filter);
    const auto across = shares_of(image.width(), size.width(), filter);
    // Each row of the result is made in two steps. First, the old rows that contribute to it are added up in
    // `row`, which still has the old width. Then `row` is scaled to the new width.
    std::vector<float> row(std::size_t(image.width()) * 4);
    for (int y = 0; y < size.height(); ++y) {
        std::ranges::fill(row, 0.0f);
        const Share& rows = down[std::size_t(y)];
        for (std::size_t i = 0; i < rows.weights.size(); ++i) {
            const uchar* source = image.constScanLine(rows.first + int(i));
            const float weight = rows.weights[i];
            for (std::size_t x = 0; x < row.size(); ++x) row[x] += weight * source[x];
        }
        uchar* target = result.scanLine(y);
        for (const Share& columns : across) {
            std::array<float, 4> sum{};
            const float* point = &row[std::size_t(columns.first) * 4];
            for (float weight : columns.weights)
                for (float& part : sum) part += weight * *point++;
            for (float part : sum) *target++ = uchar(std::clamp(part + 0.5f, 0.0f, 255.0f));
        }
    }
    return result;
}

}  // namespace kq
