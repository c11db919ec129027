// Which file endings are compressed formats, and what a host must know of each.
#pragma once

#include <string>

#include "access_units.h"

// What the encoder of moving pictures takes; all 0 where there is none.
struct EncoderLimits {
    int minRate, maxRate;  // pictures a second
    int maxQp;
    double goodBitsPerPixel;  // gives a good file
    bool tools;               // reads the tool flags
    bool threads;
};

struct StreamFormat {
    const char* ending;
    uint32_t codecId;
    StreamSyntax (*syntax)();
    bool decodesInParallel = false;
    uint32_t decoderFlags = 0;  // those that give the stream's own pictures
    EncoderLimits encoder = {};
};

// Null for other endings.
const StreamFormat* FindFormat(const std::string& ending);
