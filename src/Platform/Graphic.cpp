/*
 * Records drawing commands instead of carrying them out, so they can be read back later by index.
 * Pens, brushes and fonts are added first and are named by handles, which the drawing calls test
 * before storing them. A drawing call copies its input into a new Record and then points that
 * record's zDrawing at the copies, so the caller's arrays, text and image may change or go
 * afterwards. The functions at the end give the recorded drawings and tools out again.
 */
#include "Platform/Class.h"
#include "Platform/Pool.h"
#include "Platform/Type.x.h"
#include "Platform/zLink.h"

namespace {

struct Record {
    zDrawing drawing = {}; // points into what follows
    Owned<zImage> image;
    Buffer<zRect32f> rectangles;
    Buffer<zPoint32f> points;
    Buffer<char> text;
};

}

struct zGraphic : zObject {
    Pool<Record> records;
    Buffer<zDrawingTool> tools; // a tool's handle is its place + 1
};
static constinit zType zGraphicRecord = builtInClass<zGraphic>("zGraphic");
zType* xxzGraphic_type = &zGraphicRecord;

namespace {

z32s addTool(zGraphic* graphic, const zDrawingTool& tool) {
    TRY(graphic->tools.append(tool));
    // The size after the append is the tool's place + 1: the first tool gets 1 and lies at
    // tools[0]. No tool has handle 0.
    return z32s(graphic->tools.size());
}

// Pens, brushes and fonts share one numbering, so only the range is tested, not the kind. With two
// tools, 1 and 2 pass, 0 and 3 don't.
bool isTool(const zGraphic* graphic, z32s handle) { return handle > 0 && handle <= graphic->tools.size(); }

template <class T> zResult copyItems(Buffer<T>& copy, const T* items, z64s count) {
    // A null address is accepted with count 0, as zMemCopy does nothing for size 0.
    if (count < 0 || (!items && count > 0)) return zFailure_BadArgument;
    TRY(copy.allocate(count));
    return zMemCopy(copy.data(), items, z64u(count) * sizeof(T));
}

}

zResult zGraphic_Construct(zGraphic** graphic, zAlloc* allocator) {
    return constructBuiltIn(graphic, allocator);
}

z32s zGraphic_AddPen(zGraphic* graphic, z32u colour, z32f width) {
    CHECK(graphic);
    return addTool(graphic, {.colour = colour, .size = width});
}

z32s zGraphic_AddSolidBrush(zGraphic* graphic, z32u colour) {
    CHECK(graphic);
    return addTool(graphic, {.colour = colour});
}

z32s zGraphic_AddFont(zGraphic* graphic, z32s family, z32s style, z32f size) {
    CHECK(graphic);
    return addTool(graphic, {.size = size, .family = family, .style = style});
}

zResult zGraphic_DrawImage32f(zGraphic* graphic, const zImage* image, zRect32f rectangle) {
    CHECK(graphic);
    // A null image counts as success and adds no record.
    if (!image) return 1;
    return graphic->records.add([&](Record& record) -> zResult {
        // xzImage_Assign needs an existing target, so an empty image is made first. The assignment
        // gives it the type, size and pixels of the source.
        TRY(zImage_Construct(record.image.out(), typeOf<z8u>(), 0, 0, nullptr));
        TRY(xzImage_Assign(record.image, image));
        TRY(copyItems(record.rectangles, &rectangle, 1));
        // Filled in last, since the addresses exist only once the copies are made.
        record.drawing = {.kind = zDrawing_Image,
                          .image = record.image,
                          .rectangles = record.rectangles.data(),
                          .count = 1};
        return 1;
    });
}

zResult zGraphic_DrawRects32f(zGraphic* graphic, z32s pen, z32s brush, const zRect32f* rectangles,
                              z64s count) {
    CHECK(graphic);
    // The pen is required, but brush 0 stands for none and passes.
    if (!isTool(graphic, pen) || (brush && !isTool(graphic, brush))) return zFailure_BadArgument;
    return graphic->records.add([&](Record& record) -> zResult {
        TRY(copyItems(record.rectangles, rectangles, count));
        record.drawing = {.kind = zDrawing_Rects,
                          .pen = pen,
                          .brush = brush,
                          .rectangles = record.rectangles.data(),
                          .count = count};
        return 1;
    });
}

zResult zGraphic_DrawPolyline32f(zGraphic* graphic, z32s pen, const zPoint32f* points, z64s count) {
    CHECK(graphic);
    if (!isTool(graphic, pen)) return zFailure_BadArgument;
    return graphic->records.add([&](Record& record) -> zResult {
        TRY(copyItems(record.points, points, count));
        record.drawing = {
            .kind = zDrawing_Polyline, .pen = pen, .points = record.points.data(), .count = count};
        return 1;
    });
}

zResult zGraphic_DrawString32f(zGraphic* graphic, z32s font, z32s brush, zPoint32f point, z32f angle,
                               z32s alignment, const char* text) {
    CHECK(graphic);
    if (!isTool(graphic, font) || !isTool(graphic, brush) || !text) return zFailure_BadArgument;
    return graphic->records.add([&](Record& record) -> zResult {
        TRY(copyItems(record.points, &point, 1));
        // The + 1 takes the terminator along: "ab" needs 3 bytes.
        TRY(copyItems(record.text, text, zStrLength(text) + 1));
        record.drawing = {.kind = zDrawing_String,
                          .brush = brush,
                          .font = font,
                          .points = record.points.data(),
                          .count = 1,
                          .angle = angle,
                          .alignment = alignment,
                          .text = record.text.data()};
        return 1;
    });
}

z64s zGraphic_Count(const zGraphic* graphic) {
    CHECK(graphic);
    return graphic->records.size();
}

// Only the zDrawing itself is copied. Its addresses still lead into the graphic's record, so they
// must not be used after the graphic is gone.
zResult zGraphic_Drawing(const zGraphic* graphic, z64s index, zDrawing* drawing) {
    CHECK(graphic);
    if (!graphic->records.holds(index) || !drawing) return zFailure_BadArgument;
    *drawing = graphic->records[index].drawing;
    return 1;
}

zResult zGraphic_Tool(const zGraphic* graphic, z32s handle, zDrawingTool* tool) {
    CHECK(graphic);
    if (!isTool(graphic, handle) || !tool) return zFailure_BadArgument;
    *tool = graphic->tools[handle - 1];
    return 1;
}
