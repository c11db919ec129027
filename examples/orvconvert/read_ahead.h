// Reading beside encoding: else all of an encoder's threads would wait for each picture.
#pragma once

#include "sources.h"

// Gets the next picture in a thread of its own. The source must leave a picture valid while it reads the next one.
std::unique_ptr<PictureSource> ReadAhead(std::unique_ptr<PictureSource> source);
