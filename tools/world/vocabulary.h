#pragma once

#include "host/description.h"

// Reads a file in which people describe a place or a model. Its `root` tells what can stand in it: a name that nobody
// knows would be left out without a word, so whoever mistypes one is told. Throws std::runtime_error.
host::Description readDescription(IVfs& files, const std::string& path, std::string_view root);
