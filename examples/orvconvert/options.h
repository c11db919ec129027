// The command line.
#pragma once

#include <string>

struct Size {
    int width = 0;
    int height = 0;
    explicit operator bool() const { return width > 0; }
    bool operator==(const Size&) const = default;
};

struct Options {
    std::string input;
    std::string output;
    Size size;                 // of the output; for .yuv input also of the pictures in the file
    Size maxSize{1920, 1088};  // the largest compressed picture that is accepted
    double rate = 0;           // pictures a second; 0: as the input says, else 25
    int bitRate = 0;           // kbit/s
    int qp = 0;
    int keyInterval = 50;
    int tools = 0;
    int quality = 90;  // of JPEG pictures
    int threads = 0;
    long frames = 0;   // stop after so many pictures
    long picture = 1;  // the one that a .jpg output holds
    bool sums = false;
    bool null = false;
    bool help = false;
};

extern const char kUsage[];

// Throws std::runtime_error with a text for the user.
Options ParseOptions(int count, char** arguments);
