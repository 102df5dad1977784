#include "Utilities/Files/RvoDateTime.h"

#include "Platform/Class.h"
#include "Platform/zThread.h"

namespace {

struct LocalTime {
    z32s year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
};

zResult split(z64s dateTime, LocalTime& t) {
    return zDateTime_LocalParts(dateTime, &t.year, &t.month, &t.day, nullptr, &t.hour, &t.minute, &t.second,
                                nullptr, nullptr);
}

zResult printDateTime(char* text, z64u capacity, z64s dateTime, const char* gap) {
    LocalTime t;
    TRY(split(dateTime, t));
    return zStrPrintf(text, capacity, "%04d.%02d.%02d%s%02d:%02d:%02d", t.year, t.month, t.day, gap, t.hour,
                      t.minute, t.second);
}

}

zResult RvoGeomCommon_Time(char* text, z64u capacity, z64s dateTime) {
    LocalTime t;
    TRY(split(dateTime, t));
    return zStrPrintf(text, capacity, "%02d:%02d:%02d", t.hour, t.minute, t.second);
}

zResult RvoGeomCommon_DateTime(char* text, z64u capacity, z64s dateTime) {
    return printDateTime(text, capacity, dateTime, "  ");
}

zResult RvoGeomCommon_DateTimeCode(char* text, z64u capacity, z64s dateTime) {
    LocalTime t;
    TRY(split(dateTime, t));
    return zStrPrintf(text, capacity, "%04d%02d%02d_%02d%02d%02d", t.year, t.month, t.day, t.hour, t.minute,
                      t.second);
}

zResult RvoGeomCommon_TimeNow(char* text, z64u capacity) {
    return RvoGeomCommon_Time(text, capacity, zDateTime_Now());
}

zResult RvoGeomCommon_DateTimeNow(char* text, z64u capacity) {
    return printDateTime(text, capacity, zDateTime_Now(), " ");
}

zResult RvoGeomCommon_DateTimeCodeNow(char* text, z64u capacity) {
    return RvoGeomCommon_DateTimeCode(text, capacity, zDateTime_Now());
}
