#include "ProfileGeometry/StandingOut.h"

#include "Utilities/RvoJobQueue.h"

#include <algorithm>

zResult findStandingOut(RvoJobQueue* queue, const Map<z32s>& heights, const Map<z16s>& mask, z32s sign,
                        Reach window, const Map<z32s>& result) {
    return runInBands(queue, window.rows + 1, std::max(heights.rows - window.rows, window.rows + 1),
                      [&](z64s begin, z64s end) -> zResult {
                          Buffer<z64s> sums, counts; // of each column's window
                          TRY(sums.allocate(heights.columns));
                          TRY(counts.allocate(heights.columns));
                          const auto addRow = [&](z64s y, z64s factor) {
                              const z32s* const height = heights.row(y);
                              const z16s* const valid = mask.row(y);
                              for (z64s x = 0; x < heights.columns; ++x) {
                                  const z64s counted = valid[x] > 0 ? factor : 0;
                                  sums[x] += counted * height[x];
                                  counts[x] += counted;
                              }
                          };
                          for (z64s y = begin - window.rows; y < begin + window.rows; ++y) addRow(y, 1);
                          for (z64s y = begin; y < end; ++y) {
                              addRow(y + window.rows, 1);
                              z64s sum = 0, count = 0;
                              for (z64s x = 0; x < heights.columns; ++x) {
                                  sum += sums[x];
                                  count += counts[x];
                                  const z64s middle = x - window.columns;
                                  if (middle <= window.columns) continue;
                                  sum -= sums[middle - window.columns - 1];
                                  count -= counts[middle - window.columns - 1];
                                  if (mask.at(y, middle) > 0)
                                      result.at(y, middle) = z32s(std::clamp<z64s>(
                                          sign * (heights.at(y, middle) - sum / count), 0, 1 << 30));
                              }
                              addRow(y - window.rows, -1);
                          }
                          return 1;
                      });
}
