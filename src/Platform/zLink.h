// Plots, the drawings in them, and archives.
#pragma once

#include "Platform/zImage.h"

// ---- drawings: a list of what was drawn, for the host to render

struct zGraphic;
SXL_API zType* xxzGraphic_type;
SXL_BASIC_TYPE(zGraphic);

// In the plot's world, where y points up.
struct zRect32f {
    z32f x, y, width, height;
};

SXL_API zResult zGraphic_Construct(zGraphic** graphic, zAlloc* allocator);
// These return a handle above 0, or a failure. Colours are 0xAARRGGBB.
SXL_API z32s zGraphic_AddPen(zGraphic* graphic, z32u colour, z32f width);
SXL_API z32s zGraphic_AddSolidBrush(zGraphic* graphic, z32u colour);
SXL_API z32s zGraphic_AddFont(zGraphic* graphic, z32s family, z32s style, z32f size);

// Images, points and texts are copied. A null image draws nothing and is a success.
SXL_API zResult zGraphic_DrawImage32f(zGraphic* graphic, const zImage* image, zRect32f rectangle);
SXL_API zResult zGraphic_DrawRects32f(zGraphic* graphic, z32s pen, z32s brush, const zRect32f* rectangles,
                                      z64s count); // brush 0: outlines only
SXL_API zResult zGraphic_DrawPolyline32f(zGraphic* graphic, z32s pen, const zPoint32f* points, z64s count);
SXL_API zResult zGraphic_DrawString32f(zGraphic* graphic, z32s font, z32s brush, zPoint32f point, z32f angle,
                                       z32s alignment, const char* text);

enum zDrawingKind : z32s { zDrawing_Image = 1, zDrawing_Rects, zDrawing_Polyline, zDrawing_String };
struct zDrawing { // what doesn't belong to its kind is zero
    zDrawingKind kind;
    z32s pen, brush, font;
    const zImage* image;
    const zRect32f* rectangles; // of an image: one
    const zPoint32f* points;    // of a string: one
    z64s count;                 // of rectangles or points
    z32f angle;
    z32s alignment;
    const char* text;
};
struct zDrawingTool { // a pen, a brush or a font
    z32u colour;
    z32f size; // a pen's width
    z32s family, style;
};
SXL_API z64s zGraphic_Count(const zGraphic* graphic);
SXL_API zResult zGraphic_Drawing(const zGraphic* graphic, z64s index, zDrawing* drawing);
SXL_API zResult zGraphic_Tool(const zGraphic* graphic, z32s handle, zDrawingTool* tool);

// ---- plots

struct zPlot;
SXL_API zType* xxzPlot_type;
SXL_BASIC_TYPE(zPlot);

SXL_API zResult zPlot_Construct(zPlot** plot, zAlloc* allocator);
// The plot owns the graphic when this succeeds; the caller clears its own handle.
SXL_API zResult zPlot_Add(zPlot* plot, const char* name, zGraphic* graphic);
SXL_API zResult zPlot_SetWorld(zPlot* plot, z32f left, z32f bottom, z32f right, z32f top);
SXL_API zResult zPlot_SetTitles(zPlot* plot, const char* title, const char* xTitle, const char* yTitle);

SXL_API z64s zPlot_Count(const zPlot* plot);
SXL_API const char* zPlot_Name(const zPlot* plot, z64s index);
SXL_API zGraphic* zPlot_Graphic(const zPlot* plot, z64s index);
SXL_API zResult zPlot_World(const zPlot* plot, zRect32f* world);
SXL_API const char* zPlot_Title(const zPlot* plot);
SXL_API const char* zPlot_XTitle(const zPlot* plot);
SXL_API const char* zPlot_YTitle(const zPlot* plot);

// ---- archives: ZIP files in memory

struct zArchive;
SXL_API zType* xxzArchive_type;
SXL_BASIC_TYPE(zArchive);

SXL_API zResult zArchive_Construct(zArchive** archive, zAlloc* allocator);
SXL_API zResult zArchive_Attach(zArchive* archive, const void* bytes, z64s length); // the bytes stay in use
SXL_API zResult zArchive_Find(const zArchive* archive, const char* name, z64s* entry);
SXL_API z64s zArchive_Count(const zArchive* archive);
SXL_API const char* zArchive_FileName(const zArchive* archive, z64s entry); // folders end in "/"
SXL_API z64s zArchive_FileSize(const zArchive* archive, z64s entry);        // unpacked; 0 for folders
// Unpacked, valid as long as the archive, without a terminator. Null when the entry is empty or damaged.
SXL_API const char* zArchive_FileData(zArchive* archive, z64s entry);
