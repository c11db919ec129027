// Where pictures come from: raw files and decoded streams.
#pragma once

#include <memory>
#include <optional>

#include "files.h"

class PictureSource {
 public:
    virtual ~PictureSource() = default;
    virtual std::optional<Picture> Next() = 0;  // nothing at the end
    virtual double Rate() const { return 0; }   // pictures a second; 0 when the file does not tell
    virtual void Finish() {}                    // throws when something went wrong on the way
};

std::unique_ptr<PictureSource> OpenSource(const Options& options);
