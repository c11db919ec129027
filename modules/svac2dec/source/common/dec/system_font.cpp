// Finds a font of the system for the on-screen text.
#include <ft2build.h>
#include FT_FREETYPE_H
#include <strings.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <vector>

#include "svac2dec/include/osd.h"

namespace orv::svac2dec {
namespace {

namespace fs = std::filesystem;

// Collects the readable files below some folders and returns the path of a font that FreeType can
// open and that has a wanted character, or an empty string. The names here are tried first, in
// this order; after that, any file will do. GetSystemDefaultFont keeps the FreeType library open
// while ChooseFont probes the files one by one.
constexpr const char* kPreferredFonts[] = {"simhei.ttf", "msyh.ttf",   "msyhbd.ttf", "msyh.ttc",
                                           "msyhbd.ttc", "simsun.ttc", "tahoma.ttf", "tahomabd.ttf"};

// One that this process may read
bool IsFileExist(const fs::directory_entry& entry) {
    std::error_code error;
    return entry.is_regular_file(error) && access(entry.path().c_str(), R_OK) == 0;
}

// Sorted, so that the choice does not depend on the file system.
std::vector<fs::path> FilesBelow(std::span<const char* const> folders) {
    std::vector<fs::path> files;
    for (const char* folder : folders) {
        std::error_code error;
        // With an error code instead of exceptions, a folder that does not exist is simply
        // skipped, and a failure on the way ends just that folder.
        fs::recursive_directory_iterator entry(folder, fs::directory_options::skip_permission_denied, error);
        for (; !error && entry != fs::recursive_directory_iterator(); entry.increment(error))
            if (IsFileExist(*entry)) files.push_back(entry->path());
    }
    std::sort(files.begin(), files.end());
    return files;
}

bool CanDraw(FT_Library library, const fs::path& file, char32_t character) {
    FT_Face face;
    if (FT_New_Face(library, file.c_str(), 0, &face) != 0) return false;
    // Index 0 stands for a missing glyph. Fonts made of bitmaps alone are refused, since they
    // cannot be scaled to a size.
    const bool can = FT_IS_SCALABLE(face) && FT_Get_Char_Index(face, character) != 0;
    FT_Done_Face(face);
    return can;
}

std::string ChooseFont(FT_Library library, const std::vector<fs::path>& files) {
    // The names are the outer loop, so a preferred name wins over the sorted order of paths.
    for (const char* name : kPreferredFonts)
        for (const fs::path& file : files)
            if (strcasecmp(file.filename().c_str(), name) == 0 && CanDraw(library, file, U'A')) return file;
    // A font with the wide character beats one that has just the letter A, wherever the two are in
    // the list.
    for (const char32_t character : {kWideCharacter, U'A'})
        for (const fs::path& file : files)
            if (CanDraw(library, file, character)) return file;
    return {};
}

}  // namespace

std::span<const char* const> GetSystemFontPath() {
    static constexpr const char* kFolders[] = {"/usr/local/share/fonts", "/usr/share/fonts"};
    return kFolders;
}

std::string GetSystemDefaultFont(std::span<const char* const> folders) {
    FT_Library library;
    if (FT_Init_FreeType(&library) != 0) return {};
    const std::string path = ChooseFont(library, FilesBelow(folders));
    FT_Done_FreeType(library);
    return path;
}

}  // namespace orv::svac2dec
