#pragma once

#include "MeasureMarks/Boards/CentreMark.h"
#include "MeasureMarks/Boards/RvoCheckerBoardLine.h"
#include "MeasureMarks/RvoImageConvert.h"
#include "Platform/Class.h"

struct IndexRange {
    z32s first = 0, last = 0;
};

struct BoardCorner {
    zPoint64f pixel; // of the image as it came, from the centre of the first one
    zPoint64f board; // squares, as the polynomials give them
};

struct RvoCheckerBoardLine : zObject {
    RvoJobQueue* queue = nullptr;
    RVOElementSurfaceData* surface = nullptr;
    Owned<RvoImageConvert> converter;

    zPoint3d64f cameraScale = {0.005165, 0.005165, 12};
    z32s step = 4, order = 5;

    // Of the last run.
    z32s width = 1000, height = 1000, reduction = 1;
    Owned<RvoPolynomial> toBoardX, toBoardY, toImageX, toImageY;
    IndexRange linesX, linesY;
    Buffer<BoardCorner> corners;
    bool hasCentre = false;
    z64f centreDeviation = 0; // squares
    FittedConic centre;       // pixels
    bool isInputValid = false;

    zPoint3d64f scale() const {
        return {cameraScale.x * reduction, cameraScale.y * reduction, cameraScale.z};
    }
    // Between pixels and what the polynomials take and give.
    zPoint64f imagePosition(zPoint64f pixel) const {
        return {(pixel.x - width / 2) * scale().x, (pixel.y - height / 2) * scale().y};
    }
    zPoint64f pixelAt(z64f boardX, z64f boardY) const {
        return {RvoPolynomial_Value(toImageX, boardX, boardY) / scale().x + width / 2,
                RvoPolynomial_Value(toImageY, boardX, boardY) / scale().y + height / 2};
    }
};
