// Which file endings are compressed formats, and how their streams are cut.
#pragma once

#include <string>

#include "access_units.h"

struct StreamFormat {
    const char* ending;
    uint32_t codecId;
    UnitRoleOf unitRole;  // null: a file is one picture
};

// Null for other endings.
const StreamFormat* FindFormat(const std::string& ending);
