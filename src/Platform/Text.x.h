// Formatting and reading numbers by the C rules, whatever locale the host has set.
#pragma once

#include "Platform/Class.h"
#include "Platform/zBase.h"

#ifndef _WIN32
#include <locale.h>
#endif

// While it lives, the C runtime writes and reads numbers of this thread with a decimal point.
class DecimalPoint {
#ifdef _WIN32
public:
    DecimalPoint() {} // always so inside this library, see Text.cpp
#else
public:
    DecimalPoint() : host_(uselocale(plain())) {}
    ~DecimalPoint() { uselocale(host_); }
    DecimalPoint(const DecimalPoint&) = delete;

private:
    static locale_t plain() {
        static const locale_t locale = newlocale(LC_ALL_MASK, "C", nullptr);
        return locale;
    }
    locale_t host_;
#endif
};

// A formatted text apart from its arguments, so that it can replace one of them. Short ones need no memory.
class Formatted {
public:
    // At most `capacity` bytes are needed of the text, its terminator included.
    Formatted(z64u capacity, const char* format, va_list arguments) Z_PRINTF(3, 0);
    ~Formatted() { zMemFree(long_); }
    Formatted(const Formatted&) = delete;

    zResult status() const { return status_; }
    const char* text() const { return long_ ? long_ : short_; }

private:
    zResult status_ = 1;
    char* long_ = nullptr;
    char short_[512];
};
