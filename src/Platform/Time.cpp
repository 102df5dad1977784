#include "Platform/Class.h"
#include "Platform/Type.x.h"
#include "Platform/zThread.h"

#include <atomic>
#include <chrono>
#include <ctime>

using namespace std::chrono;

namespace {

template <class Clock> z64s microsecondsOf() {
    return duration_cast<microseconds>(Clock::now().time_since_epoch()).count();
}

bool toLocal(std::time_t time, std::tm& local) {
#if defined(_WIN32)
    return localtime_s(&local, &time) == 0;
#else
    return localtime_r(&time, &local) != nullptr;
#endif
}

// The seconds from 1970 to these parts, read as UTC.
z64s secondsOf(const std::tm& parts) {
    const year_month_day date(year(parts.tm_year + 1900), month(unsigned(parts.tm_mon + 1)),
                              day(unsigned(parts.tm_mday)));
    const seconds time = sys_days(date).time_since_epoch() + hours(parts.tm_hour) + minutes(parts.tm_min);
    return time.count() + parts.tm_sec;
}

void set(z32s* part, z64s value) {
    if (part) *part = z32s(value);
}

std::atomic<z64s> lastDateTime = 0;
std::atomic<z32u> randomState = 1;

}

// Calls within one microsecond go on counting. A clock that was set back is followed.
z64s zDateTime_Now() {
    constexpr z64s second = 1'000'000;
    z64s last = lastDateTime, next;
    do {
        next = microsecondsOf<system_clock>();
        if (next <= last && last - next < second) next = last + 1;
    } while (!lastDateTime.compare_exchange_weak(last, next));
    return next;
}

zResult zDateTime_LocalParts(z64s dateTime, z32s* year, z32s* month, z32s* day, z32s* dayOfWeek, z32s* hour,
                             z32s* minute, z32s* second, z32s* microsecond, z32s* utcOffset) {
    const microseconds time(dateTime);
    const seconds wholeSeconds = floor<seconds>(time);
    std::tm local;
    if (!toLocal(wholeSeconds.count(), local)) return zFailure_BadArgument;
    set(year, local.tm_year + 1900);
    set(month, local.tm_mon + 1);
    set(day, local.tm_mday);
    set(dayOfWeek, local.tm_wday);
    set(hour, local.tm_hour);
    set(minute, local.tm_min);
    set(second, local.tm_sec);
    set(microsecond, (time - wholeSeconds).count());
    set(utcOffset, (secondsOf(local) - wholeSeconds.count()) / 60);
    return 1;
}

struct zTimer : zObject {
    z64u start = 0;
};
static constinit zType zTimerRecord = builtInClass<zTimer>("zTimer");
zType* xxzTimer_type = &zTimerRecord;

z64u zTimer_Now() { return z64u(microsecondsOf<steady_clock>()); }

zResult zTimer_Construct(zTimer** timer, zAlloc* allocator) { return construct(timer, allocator); }

zResult zTimer_Start(zTimer* timer) {
    CHECK_BUILT_IN(timer);
    timer->start = zTimer_Now();
    return 1;
}

z64s zTimer_Elapsed(const zTimer* timer) {
    CHECK(timer);
    return z64s(zTimer_Now() - timer->start);
}

z32s zRandom() {
    z32u state = randomState, next;
    do next = state * 214013 + 2531011;
    while (!randomState.compare_exchange_weak(state, next));
    return z32s(next >> 16 & zRandom_Max);
}
