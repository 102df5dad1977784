// The pixels of labelled areas, a run at a time: most of what is asked of an area is known from where its
// runs begin and end.
#pragma once

#include "Platform/Class.h"

// Calls work(label, y, begin, end) for each stretch of a row with one label above 0.
template <class Work> void forEachRun(const Map<z16s>& labels, Work&& work) {
    for (z64s y = 0; y < labels.rows; ++y) {
        const z16s* const row = labels.row(y);
        for (z64s begin = 0, end = 0; begin < labels.columns; begin = end) {
            while (++end < labels.columns && row[end] == row[begin]) {
            }
            if (row[begin] > 0) work(row[begin], y, begin, end);
        }
    }
}
