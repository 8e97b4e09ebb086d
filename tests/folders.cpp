/*
 * Takes the folders from macros that the build defines.
 */
#include "folders.h"

const char* const testDataFolder = TEST_DATA;
const char* const sampleDataFolder = SAMPLE_DATA;
const char* const testOutputFolder = TEST_OUTPUT;
