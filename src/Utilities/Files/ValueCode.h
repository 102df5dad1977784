// Runs of 32-bit values, packed: a run is replaced by its differences, and these get words of a fixed prefix
// code that is short for small values. Record files, height-map files and parked maps hold this code.
#pragma once

#include "Platform/zBase.h"

constexpr z32s maxDifferenceOrder = 5;

// Replaces the values by their differences of the order, 1 to 5, that gives the shortest code, and returns
// it.
z32s takeDifferences(z32s* values, z64s count);
void undoDifferences(z32s* values, z64s count, z32s order);

// Packs at least one value and returns the number of bytes, or 0 when a value is too large for the code.
// `bytes` has room for 8 bytes a value.
z64s packValues(const z32s* values, z64s count, z8u* bytes);
// Unpacks exactly `count` values; false when the bytes don't hold them. Reads nothing outside of the bytes.
bool unpackValues(const z8u* bytes, z64s size, z32s* values, z64s count);
// A count from a file is tested with this before anything is allocated: no word is shorter than two bits.
constexpr bool canHoldValues(z64s size, z64s count) { return count <= 4 * size; }

// Reverses every second row, so that a run through the map goes from each row's end to the pixel beside it.
// Done twice, it changes nothing.
void turnOddRows(z32s* map, z64s width, z64s height);

// ---- single values, for hosts

// A code word: `extensionLength` one bits, then the low `wordLength` bits of the result. Both lengths are 0
// for a value that is too large.
SXL_API z32u RvoHuffmanCode_EncodeValue(z32s value, z32u* extension, z16s* wordLength, z16s* extensionLength);
// ORs a code word into zeroed bytes and returns the new byte index.
SXL_API z32s RvoHuffmanCode_PackBits(z8u* bytes, z32s byteIndex, z16s* bitIndex, z32u word, z32u extension,
                                     z16s wordLength, z16s extensionLength);
// Reads no byte behind the word's last one. -67108864 for a bit index outside 0 to 7 and for bits that are no
// word.
SXL_API z32s RvoHuffmanCode_DecodeValue(const z8u* bytes, z32s* byteIndex, z16s* bitIndex);
SXL_API z32s RvoHuffmanCode_ValueCodeLength(z32s value); // in bits; 50 for all magnitudes from 2^25
// Integrates a map in place `order` times, along a path that runs back in every second row.
SXL_API zResult RvoHuffmanCode_GetDifferenceMap(z32s* map, z32s width, z32s height, z32s order);
