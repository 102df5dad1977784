// Runs of 32-bit values, packed: a run is replaced by its differences, and these get words of a fixed prefix
// code that is short for small values. Record files, height-map files and parked maps hold this code.
#pragma once

#include "Platform/zBase.h"

constexpr z32s maxDifferenceOrder = 5;

// Replaces the values by their differences of the order, 1 to 5, that gives the shortest code, and returns
// it.
z32s takeDifferences(z32s* values, z64s count);
void undoDifferences(z32s* values, z64s count, z32s order);

// Packs the values and returns the number of bytes, or 0 when one of them has no code word. `bytes` has room
// for 8 bytes a value.
z64s packValues(const z32s* values, z64s count, z8u* bytes);
// Unpacks exactly `count` values; false when the bytes hold fewer, or no code. Reads nothing outside of them.
bool unpackValues(const z8u* bytes, z64s size, z32s* values, z64s count);
// What `size` bytes can hold at most: test a count from a file before anything is allocated for it.
constexpr bool canHoldValues(z64s size, z64s count) { return count <= 4 * size; }

// Reverses every second row, so that neighbours along the rows' end stay neighbours in memory. Done twice, it
// changes nothing.
void turnOddRows(z32s* map, z64s width, z64s height);
