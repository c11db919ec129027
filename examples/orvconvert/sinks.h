// Where pictures go: raw files, encoded streams, sums, nowhere.
#pragma once

#include <memory>

#include "files.h"

class PictureSink {
 public:
    virtual ~PictureSink() = default;
    virtual void Put(const Picture& picture) = 0;
    virtual void Finish() {}
};

// Opens the output that the options name; rate is that of the pictures.
std::unique_ptr<PictureSink> OpenSink(const Options& options, double rate);
