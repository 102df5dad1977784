// Accessors of a matching state that read or write one field: accessors, where it lies, type, name.
// clang-format off

FIELD(GET, all(), z32s,           HeightMapCount)
FIELD(SET, all(), zPoint3d64f,    ImageScale)             // mm for a column and a row; a height step
FIELD(PUT, all(), z64f,           Threshold)              // above 0: maps with next to no points aren't used

// ---- the fit
FIELD(SET, all(), zBool,          Success)                // the run may go on
FIELD(SET, all(), RvoTransform3D, WorldTransform)         // of all steps: the mesh seen from the template
FIELD(REF, all(), RvoTransform3D, ImproveTransform)       // of the last one
FIELD(SET, all(), z64f,           ImproveRate)            // the share of a step that is taken
FIELD(SET, all(), z32s,           MaxRepeat)
FIELD(GET, all(), z32s,           TestCount)              // small steps that followed each other
FIELD(SET, all(), zPoint3d64f,    ActualCenter)           // of the paired points
FIELD(SET, all(), zPoint3d64f,    TargetCenter)           // of their places on the template
FIELD(GET, all(), z64f,           StdDeviation)

// ---- which pairs count, mm
FIELD(SET, all(), z64f,           Tolerance)
FIELD(PUT, all(), z64f,           ToleranceMinimum)
FIELD(SET, all(), z64f,           ToleranceMaximum)

// ---- the histogram of deviations
FIELD(GET, all(), z32s,           HistogramCount)
FIELD(GET, all(), z64f,           histogramMin)           // the deviation of bin 0
FIELD(GET, all(), z64f,           histogramMax)
FIELD(PUT, all(), z64f,           HistogramExcludeRate)   // percent at either end
FIELD(GET, all(), z64f,           HistogramTolMin)        // the band without them
FIELD(GET, all(), z64f,           HistogramTolMax)
FIELD(GET, all(), z64f,           HistogramTolMin2)       // that from 1 to 99 %
FIELD(GET, all(), z64f,           HistogramTolMax2)
#undef FIELD
