// Files and raw pictures.
#pragma once

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>

#include "options.h"

[[noreturn]] void Fail(const std::string& text);  // throws std::runtime_error

// ".jpg" of "a/picture.JPG"
std::string Ending(const std::string& path);

// A planar 4:2:0 picture in one piece: Y, U, V. Valid until its source delivers the next one.
struct Picture {
    uint8_t* data;
    Size size;
    size_t Bytes() const { return Bytes(size); }
    static size_t Bytes(Size size) {
        const Size chroma = ChromaSize(size);
        return static_cast<size_t>(size.width) * size.height + 2 * static_cast<size_t>(chroma.width) * chroma.height;
    }
    static Size ChromaSize(Size size) { return {(size.width + 1) / 2, (size.height + 1) / 2}; }
};

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

File OpenFile(const std::string& path, const char* mode);

// A file that takes its name when it is finished. Until then, and after a failure, an older one of that name stays as
// it is: it may well be the input.
class OutputFile {
 public:
    explicit OutputFile(const std::string& path);
    ~OutputFile();
    OutputFile(const OutputFile&) = delete;
    OutputFile& operator=(const OutputFile&) = delete;

    void Write(const void* data, size_t bytes);
    void Write(const std::string& text) { Write(text.data(), text.size()); }
    void Finish();

 private:
    std::string path_;
    std::string unfinished_;  // the same as the path for devices and pipes
    File file_;
};

// A whole file, read through memory.
class MappedFile {
 public:
    explicit MappedFile(const std::string& path);
    ~MappedFile();
    MappedFile(const MappedFile&) = delete;
    MappedFile& operator=(const MappedFile&) = delete;

    const uint8_t* begin() const { return data_; }
    const uint8_t* end() const { return data_ + bytes_; }

 private:
    const uint8_t* data_ = nullptr;
    size_t bytes_ = 0;
};
