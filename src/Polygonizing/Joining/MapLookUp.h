// Joins height maps of sensors that look down nearly upright: every cell of the output looks up what each
// sensor sees there. That takes a tenth of the time that spreading all pixels takes.
#pragma once

#include "Polygonizing/StitchedSensor.h"

// Whether the sensors have maps that are hardly tilted and not much finer than the output, which would leave
// pixels out. None of them has its heights corrected along the motion.
bool canLookUp(Items<StitchedSensor> sensors, const StitchGrid& grid);

// Fills maps of the grid's size: heights in parts of a step, SampleSpreader::noMean where there is none.
zResult lookUpMaps(RvoJobQueue* queue, Items<StitchedSensor> sensors, const StitchGrid& grid,
                   Map<z32s> heights, Map<z8u> intensities, MeanRange& range);
