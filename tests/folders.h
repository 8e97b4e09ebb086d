#pragma once

// Where tests find their files, and leave theirs. Only the file behind this header knows the folders: all others are
// the same in every checkout, and are compiled once for all of them.

extern const char* const testDataFolder;
extern const char* const sampleDataFolder;
extern const char* const testOutputFolder;
