// Items of arrays and images as files hold them: packed, and before that sorted by the places of their bytes.
//
// Neighbouring heights differ in their low bytes only. With the high bytes of many items side by side, zlib
// packs them better and more than twice as fast.
#pragma once

#include "Platform/Deflate.h"

zResult packItems(Packer& packer, const void* items, z64s count, z64s itemSize);
// `count` must be checked against the packed bytes that are left.
zResult unpackItems(ByteReader& packed, void* items, z64s count, z64s itemSize);
