/*
 * Holds the slow paths of the reader: refilling near 0xFF bytes or the end, and leaving a scan for
 * the marker behind it. Both stop at a marker without consuming it.
 */
#include "jpegdec/include/jpeg_reader.h"

namespace orv::jpegdec {

JpegReader JpegReader::RefillBytewise(JpegReader reader) {
    // Up to 56 valid bits, one more byte still fits.
    while (reader.bits_ <= 56 && !reader.AtEnd() && !reader.AtMarker()) {
        const u64 byte = *reader.ptCur;
        // A 0xFF that is no marker has a stuffed zero behind it, which is skipped.
        reader.ptCur += byte == 0xFF ? 2 : 1;
        reader.window_ |= byte << (56 - reader.bits_);
        reader.bits_ += 8;
    }
    return reader;
}

bool JpegReader::SeekMarker() {
    // Whole bytes of ones are padding, which some cameras put before a restart marker.
    bool unread = false;
    // Goes from the last loaded byte backwards; fewer than 8 remaining bits belong to a byte
    // already begun.
    for (s32 bits = bits_; bits >= 8; bits -= 8)
        unread |= (window_ >> (64 - bits) & 0xFF) != 0xFF;
    while (BytesLeft() >= 2 && ptCur[0] == 0xFF && ptCur[1] == 0)
        ptCur += 2;
    unread |= !AtMarker();
    window_ = 0;
    bits_ = 0;
    while (!AtEnd() && !AtMarker()) {
        // The current byte starts no marker, so the search begins behind it.
        const void* prefix = std::memchr(ptCur + 1, 0xFF, BytesLeft() - 1);
        ptCur = prefix ? static_cast<const u8*>(prefix) : ptEnd;
    }
    return unread;
}

}  // namespace orv::jpegdec
