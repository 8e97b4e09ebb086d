#pragma once

#include "norvane/host.h"

namespace host {

// An SQLite database; the file is created when it is missing. Null when it cannot be opened or is no database. The
// logger, which may be null, hears of every statement that fails.
IDatabase* openDatabase(const WChar* nativePath, ILogger* logger);

}  // namespace host
