#pragma once

#include "norvane/host.h"

namespace host {

// An SQLite database; the file is created when it is missing. Null when it cannot be opened or is no database. One that
// cannot be written to can still be read. The logger, which may be null, hears of every statement that fails.
IDatabase* openDatabase(const WChar* nativePath, ILogger* logger);

// Whether the file can be read, but holds no sound database.
bool isDatabaseDamaged(const WChar* nativePath);

}  // namespace host
