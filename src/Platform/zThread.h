// Threads and what they share, time, and random numbers. Only the job queue starts threads.
#pragma once

#include "Platform/Declare.h"

struct zThread;
struct zLock;
struct zSemaphore;
struct zMsgQueue;
struct zTimer;
SXL_API zType *xxzThread_type, *xxzLock_type, *xxzSemaphore_type, *xxzMsgQueue_type, *xxzTimer_type;
SXL_BASIC_TYPE(zThread);
SXL_BASIC_TYPE(zLock);
SXL_BASIC_TYPE(zSemaphore);
SXL_BASIC_TYPE(zMsgQueue);
SXL_BASIC_TYPE(zTimer);

// Waiting times are microseconds. 0 doesn't wait; what isn't there in time is zFailure_TimeOut.
enum : z64s { zTimeout_Infinite = -1 };

// ---- threads

using zThreadFunction = zResult (*)(void* argument);

SXL_API z32s zThread_ProcessorCount(); // at least 1, and always the same
SXL_API zResult zThread_Construct(zThread** thread, zAlloc* allocator);
// Priority and name are set before the start. They succeed also when the system doesn't take them.
SXL_API zResult xzThread_ConvertLegacyPriorty(z32s legacyPriority, z32s* priorityClass, z32s* offset);
SXL_API zResult zThread_SetPriority(zThread* thread, z32s priorityClass, z32s offset);
SXL_API zResult zThread_SetName(zThread* thread, const char* name);
// Destroying a started thread waits until its function has returned.
SXL_API zResult zThread_Start(zThread* thread, zThreadFunction function, void* argument);

// ---- what threads share

SXL_API zResult zLock_Construct(zLock** lock, zAlloc* allocator);
SXL_API zResult zLock_Enter(zLock* lock); // not twice by the same thread
SXL_API zResult zLock_Leave(zLock* lock);

SXL_API zResult zSemaphore_Construct(zSemaphore** semaphore, z64s count, zAlloc* allocator);
SXL_API zResult zSemaphore_Post(zSemaphore* semaphore);
SXL_API zResult zSemaphore_Wait(zSemaphore* semaphore, z64s timeout);

// Items go in and out by value, the oldest first, each to one reader.
SXL_API zResult zMsgQueue_Construct(zMsgQueue** queue, zType* itemType, zAlloc* allocator);
SXL_API zResult zMsgQueue_Add(zMsgQueue* queue, const void* item);
SXL_API zResult zMsgQueue_Remove(zMsgQueue* queue, void* item, z64s timeout);

// ---- time

// Microseconds since 1970-01-01 UTC. No two calls of a process give the same value.
SXL_API z64s zDateTime_Now();
// Month and day count from 1, the days of the week from 0 for Sunday, the offset from UTC is in minutes. Null
// for what isn't wanted.
SXL_API zResult zDateTime_LocalParts(z64s dateTime, z32s* year, z32s* month, z32s* day, z32s* dayOfWeek,
                                     z32s* hour, z32s* minute, z32s* second, z32s* microsecond,
                                     z32s* utcOffset);

// Microseconds of a steady clock that started with the system. Only differences mean anything.
SXL_API z64u zTimer_Now();
SXL_API zResult zTimer_Construct(zTimer** timer, zAlloc* allocator);
SXL_API zResult zTimer_Start(zTimer* timer);
SXL_API z64s zTimer_Elapsed(const zTimer* timer); // microseconds since the start

// ---- random numbers

// 0 to 32767, in the same order in every process.
enum : z32s { zRandom_Max = 32767 };
SXL_API z32s zRandom();
