// Finds a font of the system for the on-screen text. Nothing here throws: where memory runs out there is no font.
#define _FILE_OFFSET_BITS 64  // else 32-bit builds don't see every file

#include <dirent.h>
#include <ft2build.h>
#include FT_FREETYPE_H
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "svac2dec/include/osd.h"

namespace orv::svac2dec {
namespace {

constexpr const char* kPreferredFonts[] = {"simhei.ttf", "msyh.ttf",   "msyhbd.ttf", "msyh.ttc",
                                           "msyhbd.ttc", "simsun.ttc", "tahoma.ttf", "tahomabd.ttf"};

// One that this process may read
bool IsFileExist(const char* path) {
    struct stat status;
    return stat(path, &status) == 0 && S_ISREG(status.st_mode) && access(path, R_OK) == 0;
}

bool IsFolder(const char* path) {
    struct stat status;
    return lstat(path, &status) == 0 && S_ISDIR(status.st_mode);
}

int IsVisible(const dirent* entry) {
    return entry->d_name[0] != '.';
}

int CompareNames(const dirent** a, const dirent** b) {
    return std::strcmp((*a)->d_name, (*b)->d_name);
}

// Replaces the folder by the first file below it for which wanted(path, name) holds. Folders are walked through by
// name, so that the choice does not depend on the file system. (The C library's own walk crashes where memory runs
// out.)
template <class Wanted>
bool FindBelow(SystemFont& place, Wanted wanted) {
    dirent** entries;
    const int count = scandir(place.path, &entries, IsVisible, CompareNames);
    if (count < 0) return false;
    const size_t length = std::strlen(place.path), room = sizeof place.path - length;
    bool found = false;
    for (int i = 0; i < count; ++i) {
        const char* const name = entries[i]->d_name;
        if (!found && std::strlen(name) + 2 <= room) {
            std::snprintf(place.path + length, room, "/%s", name);
            found =
                IsFolder(place.path) ? FindBelow(place, wanted) : IsFileExist(place.path) && wanted(place.path, name);
        }
        std::free(entries[i]);
    }
    std::free(entries);
    return found;
}

template <class Wanted>
bool FindFile(std::span<const char* const> folders, SystemFont& found, Wanted wanted) {
    for (const char* folder : folders) {
        std::snprintf(found.path, sizeof found.path, "%s", folder);
        if (FindBelow(found, wanted)) return true;
    }
    found = {};
    return false;
}

bool CanDraw(FT_Library library, const char* path, char32_t character) {
    FT_Face face;
    if (FT_New_Face(library, path, 0, &face) != 0) return false;
    const bool can = FT_IS_SCALABLE(face) && FT_Get_Char_Index(face, character) != 0;
    FT_Done_Face(face);
    return can;
}

SystemFont ChooseFont(FT_Library library, std::span<const char* const> folders) {
    SystemFont font;
    for (const char* preferred : kPreferredFonts)
        if (FindFile(folders, font, [&](const char* path, const char* name) {
                return strcasecmp(name, preferred) == 0 && CanDraw(library, path, U'A');
            }))
            return font;
    for (const char32_t character : {kWideCharacter, U'A'})
        if (FindFile(folders, font, [&](const char* path, const char*) { return CanDraw(library, path, character); }))
            return font;
    return font;
}

}  // namespace

std::span<const char* const> GetSystemFontPath() {
    static constexpr const char* kFolders[] = {"/usr/local/share/fonts", "/usr/share/fonts"};
    return kFolders;
}

SystemFont GetSystemDefaultFont(std::span<const char* const> folders) {
    FT_Library library;
    if (FT_Init_FreeType(&library) != 0) return {};
    const SystemFont font = ChooseFont(library, folders);
    FT_Done_FreeType(library);
    return font;
}

}  // namespace orv::svac2dec
