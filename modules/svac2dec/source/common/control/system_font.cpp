// Finds a font of the system for the on-screen text. Nothing here throws: where memory runs out there is no font.
#define _FILE_OFFSET_BITS 64  // else 32-bit builds don't see every file

#include <ft2build.h>
#include <fts.h>
#include FT_FREETYPE_H
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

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

int CompareNames(const FTSENT** a, const FTSENT** b) {
    return std::strcmp((*a)->fts_name, (*b)->fts_name);
}

// The first file below the folders for which wanted(path, name) holds. They are walked through by name, so that the
// choice does not depend on the file system.
template <class Wanted>
bool FindFile(std::span<const char* const> folders, SystemFont& found, Wanted wanted) {
    found = {};
    for (const char* folder : folders) {
        char* const roots[] = {const_cast<char*>(folder), nullptr};
        FTS* const walk = fts_open(roots, FTS_PHYSICAL | FTS_COMFOLLOW | FTS_NOCHDIR, CompareNames);
        if (!walk) continue;
        while (const FTSENT* entry = fts_read(walk)) {
            if (entry->fts_pathlen >= sizeof found.path || !IsFileExist(entry->fts_path)) continue;
            if (!wanted(entry->fts_path, entry->fts_name)) continue;
            std::memcpy(found.path, entry->fts_path, entry->fts_pathlen + 1u);
            break;
        }
        fts_close(walk);
        if (found) return true;
    }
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
