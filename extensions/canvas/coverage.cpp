#include "extensions/canvas/coverage.h"

namespace quillmere::canvas {

Area part_of(const Area& area, Point top_left, Point bottom_right) {
    const auto held = [](double place, int low, int high) {
        return place > low ? static_cast<int>(std::min<double>(place, high)) : low;
    };
    const int end_x = area.x + area.width, x = held(std::floor(top_left.x), area.x, end_x);
    const int end_y = area.y + area.height, y = held(std::floor(top_left.y), area.y, end_y);
    return {x, y, held(std::ceil(bottom_right.x), x, end_x) - x, held(std::ceil(bottom_right.y), y, end_y) - y};
}

void Coverage::begin(const Area& area) {
    area_ = area;
    if (edges_.capacity() > 1 << 20) edges_ = {}, active_ = {};
    edges_.clear();
    active_.clear();
    first_.assign(area.height, 0);
    changes_.assign(area.width + 2, 0);
    marks_.assign(changes_.size() / 64 + 1, 0);
}

void Coverage::add_edge(Point from, Point to) {
    constexpr double far = 1e15;
    const auto held = [far](double place) { return std::max(-far, std::min(far, place)); };  // far for NaN, too
    const auto in_steps = [&](double y) {
        return static_cast<std::int64_t>(std::floor(held(y - area_.y) * steps + 0.5));
    };
    const std::int64_t begin = in_steps(from.y), end = in_steps(to.y);
    const auto on_area = [&](std::int64_t y) {
        return static_cast<int>(std::clamp<std::int64_t>(y, 0, steps * area_.height));
    };
    const int top = on_area(std::min(begin, end)), bottom = on_area(std::max(begin, end));
    if (top >= bottom) return;
    const int sign = begin < end ? 1 : -1;
    const double x = held(from.x - area_.x), slope = (held(to.x - area_.x) - x) / static_cast<double>(end - begin);
    const auto x_at = [&](int y) { return x + static_cast<double>(y - begin) * slope; };
    const auto [left, right] = std::minmax({x_at(top), x_at(bottom)});
    const double width = area_.width;
    if (left >= 0 && right <= width) [[likely]]
        return add(top, bottom, x_at(top), slope, sign);
    if (left >= width) return;
    if (right <= 0) return add(top, bottom, 0, 0, sign);
    // What lies to the left of the area begins at its side.
    const auto y_at = [&](double place) {
        return static_cast<int>(std::clamp<double>(static_cast<double>(begin) + (place - x) / slope, top, bottom));
    };
    const int enter = y_at(slope > 0 ? 0 : width), leave = y_at(slope > 0 ? width : 0);
    if (slope > 0) add(top, enter, 0, 0, sign);
    add(enter, leave, x_at(enter), slope, sign);
    if (slope < 0) add(leave, bottom, 0, 0, sign);
}

void Coverage::add(int top, int bottom, double x, double slope, int sign) {
    if (top >= bottom) return;
    std::uint32_t& first = first_[top / steps];
    edges_.push_back(
        {top, bottom, static_cast<float>(x), static_cast<float>(slope), first, static_cast<std::int16_t>(sign)});
    first = static_cast<std::uint32_t>(edges_.size());
}

std::pair<double, double> Coverage::visible_part(Point from, Point to, double reach) const {
    double enter = 0, leave = 1;
    const auto cut = [&](double start, double way, double low, double high) {
        low -= reach, high += reach;
        if (way == 0) {
            if (start < low || start > high) enter = 1;
            return;
        }
        const auto [first, last] = std::minmax({(low - start) / way, (high - start) / way});
        enter = std::max(enter, first), leave = std::min(leave, last);
    };
    cut(from.x, to.x - from.x, area_.x, area_.x + area_.width);
    cut(from.y, to.y - from.y, area_.y, area_.y + area_.height);
    return {std::min(enter, 1.), std::max(leave, 0.)};
}

/// Sorts the edges by where they lie in a strip. Most keep their order.
void Coverage::sort_edges(int top, int bottom) {
    for (Edge& edge : active_) edge.enter_strip(top, bottom);
    std::size_t moves = 0;
    for (std::size_t i = 1; i < active_.size(); ++i) {
        if (!active_[i].is_left_of(active_[i - 1])) [[likely]]
            continue;
        const Edge edge = active_[i];
        std::size_t place = i;
        for (; place != 0 && edge.is_left_of(active_[place - 1]); --place) active_[place] = active_[place - 1];
        active_[place] = edge;
        moves += i - place;
        if (moves > 32 * active_.size()) std::ranges::sort(active_, &Edge::is_left_of);
    }
}

/// Whether the edges of a row make left and right sides in turns at each height, the same way round, so that nothing lies
/// upon another, and sides don't cross.
bool Coverage::is_simple(int top) {
    if (active_.size() > 8) return false;
    sort_edges(top, top + steps);
    std::uint64_t inside = 0;               // a bit for each 64th of the row's height at which the shape has begun
    const int sign = active_.front().sign;  // of the sides where it begins
    for (const Edge& edge : active_) {
        const int begin = (std::max(edge.top, top) - top) / 4, end = (std::min(edge.bottom, top + steps) - top) / 4;
        const std::uint64_t heights = ~std::uint64_t{0} << begin ^ (end < 64 ? ~std::uint64_t{0} << end : 0);
        if (heights & (edge.sign == sign ? inside : ~inside)) return false;
        // Its neighbour may be another one at each height.
        for (const Edge* left = &edge; left != active_.data();) {
            if ((--left)->sign == edge.sign) continue;
            if (left->crosses(edge, top)) return false;
            if (left->height == steps) break;
        }
        inside ^= heights;
    }
    return inside == 0;
}

/// Notes that a strip as high is covered from an edge on. With a negative height it is no more.
inline void Coverage::cover(const Edge& edge, int height) {
    const auto in_steps = [&](float x) { return static_cast<int>(std::clamp<float>(x, 0, area_.width) * steps); };
    const int from = in_steps(std::min(edge.from, edge.to)), to = in_steps(std::max(edge.from, edge.to));
    const auto change = [&](int x, int height, int middle) {  // the edge's, times two
        changes_[x] += height * (2 * steps - middle);
        changes_[x + 1] += height * middle;
        marks_[x / 64] |= std::uint64_t{3} << x % 64;
        if (x % 64 == 63) marks_[x / 64 + 1] |= 1;
    };
    int x = from / steps;
    first_mark_ = std::min(first_mark_, x / 64), last_mark_ = std::max(last_mark_, (to / steps + 1) / 64);
    if (x == to / steps) return change(x, height, from + to - 2 * steps * x);
    const float rise = static_cast<float>(height) / static_cast<float>(to - from);
    for (int at = from, done = 0; at < to; ++x) {  // pixel by pixel
        const int next = std::min((x + 1) * steps, to);
        const int until = next == to ? height : static_cast<int>(static_cast<float>(next - from) * rise);
        change(x, until - done, at + next - 2 * steps * x);
        done = until, at = next;
    }
}

/// The first row below this one that may look different. Between upright edges all rows are the same.
int Coverage::end_of_same_rows(int row) const {
    int end = area_.height * steps;
    for (const Edge& edge : active_) {
        if (edge.slope != 0 || edge.top > row * steps) return row + 1;
        end = std::min(end, edge.bottom);
    }
    for (++row; (row + 1) * steps <= end && first_[row] == 0;) ++row;
    return row;
}

/// Notes how much of a row is covered, and of those below that look the same. Returns the row behind them.
int Coverage::cover_rows(int row, bool even_odd) {
    const int top = row * steps;
    first_mark_ = static_cast<int>(marks_.size()), last_mark_ = 0;
    std::erase_if(active_, [&](const Edge& edge) { return edge.bottom <= top; });
    const auto old = static_cast<std::ptrdiff_t>(active_.size());
    for (std::uint32_t next = first_[row]; next != 0; next = active_.back().next) active_.push_back(edges_[next - 1]);
    if (active_.empty()) return row + 1;
    if (active_.size() - old > 16) {  // too many to be sorted one by one
        for (Edge& edge : active_) edge.enter_strip(top, top + steps);
        std::sort(active_.begin() + old, active_.end(), std::mem_fn(&Edge::is_left_of));
        std::inplace_merge(active_.begin(), active_.begin() + old, active_.end(), std::mem_fn(&Edge::is_left_of));
    }

    if (is_simple(top)) {
        for (const Edge& edge : active_) cover(edge, edge.sign * edge.height);
        return end_of_same_rows(row);
    }
    constexpr int height = steps / 4;
    const auto covered = [=](std::int64_t wound) {
        const std::int64_t times = std::abs(wound);
        return static_cast<int>(even_odd ? height - std::abs(height - times % (2 * height))
                                         : std::min<std::int64_t>(times, height));
    };
    for (int y = top; y < top + steps; y += height) {
        sort_edges(y, y + height);
        std::int64_t wound = 0;
        int before = 0;
        for (const Edge& edge : active_) {
            wound += edge.sign * edge.height;
            const int now = covered(wound);
            if (now != before) cover(edge, now - before);
            before = now;
        }
    }
    return end_of_same_rows(row);
}

}
