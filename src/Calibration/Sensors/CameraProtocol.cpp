#include "Calibration/Sensors/CameraProtocol.h"

void CameraProtocol::print(const CalibrationReport& report) const {
    const struct {
        const char* title;
        z32s decimals;
        z64f value;
    } columns[] = {
        {"   Dev[pix]", 4, deviation}, {"     C [mm]", 4, lens.constant}, {"     X [mm]", 4, pose.X},
        {"     Y [mm]", 4, pose.Y},    {"     Z [mm]", 3, pose.Z},        {" AngleX [deg]", 3, pose.A},
        {" AngleY [deg]", 3, pose.B},  {" AngleZ [deg]", 4, pose.C},      {"    Xo [mm]", 5, lens.x0},
        {"    Yo [mm]", 5, lens.y0},   {"         A1", 6, lens.a1},       {"         A2", 8, lens.a2},
        {"         A3", 9, lens.a3},   {"         B1", 6, lens.b1},       {"         B2", 8, lens.b2},
        {"   Residue", 5, residue},
    };
    char titles[256] = "No.", values[512]; // they are wider than 11 when a camera is far off
    const auto append = [&](z64f value, z32s decimals) {
        zText64 text;
        zStrPrintf(text, sizeof text, "\t%11.*f", decimals, value);
        zStrCat(values, sizeof values, text);
    };
    zStrPrintf(values, sizeof values, "%d", number);
    for (const auto& [title, decimals, value] : columns) {
        zStrCat(titles, sizeof titles, "\t");
        zStrCat(titles, sizeof titles, title);
        append(value, decimals);
    }
    if (sensorTilt) append(*sensorTilt, 5);
    report.print("%s\n%s\n", titles, values);
}
