// What a host makes of the lines and arcs that it is given: a bitmap to look at.
#pragma once

#include "Library.h"

#include "Display/ContourView/RvoContourDrawing.h"

#include <cmath>
#include <vector>

class Picture {
public:
    Picture(z32s width, z32s height)
        : width_(width), height_(height), pixels_(size_t(width) * size_t(height)) {}

    void line(zPoint32f a, zPoint32f b) {
        const z32f length = std::hypot(b.x - a.x, b.y - a.y);
        for (z32f t = 0; t <= length; t += 0.5f)
            set(a.x + (b.x - a.x) * t / std::max(length, 1.f), a.y + (b.y - a.y) * t / std::max(length, 1.f));
    }
    // The one that the drawing shows at the moment.
    void drawing(RvoContourDrawing* drawing) {
        if (!RvoContourDrawing_Display(drawing, 0)) return;
        for (z32s i = 0; i < RvoContourDrawing_LineCount(drawing); ++i)
            line(*RvoContourDrawing_Line(drawing, i));
        for (z32s i = 0; i < RvoContourDrawing_ReferenceLineCount(drawing); ++i)
            line(*RvoContourDrawing_ReferenceLine(drawing, i));
        shape(*RvoContourDrawing_Arrow(drawing));
        if (RvoContourDrawing_HasReference(drawing)) shape(*RvoContourDrawing_RefArrow(drawing));
    }
    bool has(z32f x, z32f y) const { // within a pixel
        for (z32s dy : {-1, 0, 1})
            for (z32s dx : {-1, 0, 1}) {
                const z32s column = z32s(std::lround(x)) + dx, row = z32s(std::lround(y)) + dy;
                if (isInside(column, row) && pixels_[indexOf(column, row)]) return true;
            }
        return false;
    }
    bool isSet(z32s x, z32s y) const { return pixels_[indexOf(x, y)]; }
    z64s count() const { return std::count(pixels_.begin(), pixels_.end(), true); }

private:
    void line(const RvoDrawingLine& given) { line(given.start, given.end); }
    void shape(const RvoDrawingShape& s) {
        const auto* p = s.points;
        switch (s.style) {
        case RvoDrawingStyle_ArrowsInside:
        case RvoDrawingStyle_Leader:
        case RvoDrawingStyle_DatumTick:
            return line(p[1], p[4]);
        case RvoDrawingStyle_ArrowsOutside:
            line(p[1], p[2]);
            return line(p[3], p[4]);
        case RvoDrawingStyle_ArcArrowsOutside:
            line(p[1], p[2]);
            line(p[3], p[4]);
            [[fallthrough]];
        case RvoDrawingStyle_ArcArrowsInside: {
            constexpr z32f radians = 0.01745329f;
            const z32f radius = s.arcWidth / 2, x = p[7].x + radius, y = p[7].y + radius;
            for (z32f t = 0; t <= 1; t += 0.001f) {
                const z32f angle = (s.startAngle + t * s.sweepAngle) * radians;
                set(x + radius * std::cos(angle), y + radius * std::sin(angle));
            }
        }
        }
    }
    bool isInside(z32s x, z32s y) const { return x >= 0 && x < width_ && y >= 0 && y < height_; }
    size_t indexOf(z32s x, z32s y) const { return size_t(y) * size_t(width_) + size_t(x); }
    void set(z32f x, z32f y) {
        if (!(std::abs(x) < 1e6f && std::abs(y) < 1e6f)) return;
        const z32s column = z32s(std::lround(x)), row = z32s(std::lround(y));
        if (isInside(column, row)) pixels_[indexOf(column, row)] = true;
    }

    z32s width_, height_;
    std::vector<bool> pixels_;
};
