// How threads wait for a number to change, where a lock for it would take too long.
#pragma once

#include "Platform/Declare.h"

#include <atomic>

// Sleeps while `value` is `old`. Who changes it calls wakeAll.
void sleepWhile(const std::atomic<z32s>& value, z32s old);
void wakeAll(const std::atomic<z32s>& value);
