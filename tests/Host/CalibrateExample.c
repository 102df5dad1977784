/* The example in C, as a function. */
#define main runCalibrateExample
#include "../../examples/calibrate.c"
