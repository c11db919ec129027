// Tells the host where to cut a picture for the network.
#include "h263enc/include/encoder.h"

namespace orv::h263enc {
namespace {

static_assert(sizeof(H263EncPacketDesc) == 20 && sizeof(VidH263Packets) == 3076);

constexpr s32 kPieceBytes = 1240, kPacketBits = 8 * kPieceBytes;
// At most VID_H263_MAX_BYTES cut into fixed pieces fit the packet array, so AddPieces can fill it
// from a count of zero without testing for room.
static_assert(VID_H263_MAX_BYTES <= VID_H263_PACKETS_MAX * kPieceBytes);

// The lowest bit of each field of the payload headers of RFC 2190.
constexpr u32 kStartBitAt = 27, kEndBitAt = 24, kSourceFormatAt = 21;  // both modes
constexpr u32 kModeAInterAt = 20;
constexpr u32 kModeBAt = 31, kQuantAt = 16, kGobAt = 11, kAddressAt = 2;  // mode B, first word
constexpr u32 kModeBInterAt = 31, kPredictorAt = 14;                      // mode B, second word

// Gathers packets of whole macroblocks, which it knows by their raster index.
class PacketList {
 public:
    PacketList(const H263EncHandle& encoder, VidH263Packets& packets) : encoder_(encoder), packets_(packets) {}

    // The size of the open packet if it took the macroblocks before `end`.
    s32 BitsUpTo(s32 end) const { return StartBit(end) - StartBit(first_); }

    // The inter flag is set for every picture that is not a key picture. A mode A header is a
    // single word, so the second stays zero.
    void CloseModeA(s32 end) { Close(end, VID_H263_PACKET_MODE_A, u32{!encoder_.key} << kModeAInterAt, 0); }

    // Mode B starts in the middle of a GOB, so its header must say where decoding resumes:
    // quantiser, GOB, address and vector predictor of the first macroblock. With 11 macroblocks in
    // a GOB, index 25 becomes GOB 2, address 3. The predictor components are cut to seven bits of
    // two's complement, so -1 is stored as 127.
    void CloseModeB(s32 end, s32 gobMacroblocks) {
        const H263EncRtpInfo& first = encoder_.rtpInfo[first_];
        const u32 gob = static_cast<u32>(first_ / gobMacroblocks), address = static_cast<u32>(first_ % gobMacroblocks);
        const u32 predictor = static_cast<u32>((first.predictorX & 127) << 7 | (first.predictorY & 127));
        Close(end, VID_H263_PACKET_MODE_B,
              1u << kModeBAt | u32{first.qp} << kQuantAt | gob << kGobAt | address << kAddressAt,
              u32{!encoder_.key} << kModeBInterAt | predictor << kPredictorAt);
    }

    bool Overflow() const { return overflow_; }

 private:
    // A macroblock starts where the one before it ended. Bits written between the two, such as a
    // GOB header, therefore go into the packet of the macroblock that follows them, and the
    // picture header into the first packet.
    s32 StartBit(s32 macroblock) const { return macroblock == 0 ? 0 : encoder_.rtpInfo[macroblock - 1].endBit; }

    void Close(s32 end, u32 kind, u32 firstWord, u32 secondWord) {
        const u32 from = static_cast<u32>(StartBit(first_)), to = static_cast<u32>(StartBit(end));
        // Packets can share a byte, and these count the bits to ignore at each end. From bit 1003
        // to bit 2005, sbit is 3, ebit is 3, the offset is 125 and the size 126 bytes. The outer
        // remainder turns 8 into 0 when the end is aligned. The last packet claims its whole final
        // byte.
        const u32 sbit = from % 8, ebit = end == encoder_.geometry.Macroblocks() ? 0 : (8 - to % 8) % 8;
        firstWord |= sbit << kStartBitAt | ebit << kEndBitAt | encoder_.header.sourceFormat << kSourceFormatAt;
        // The start moves on even when the array is full, so that the caller's loop still ends
        // normally and learns of it from Overflow().
        first_ = end;
        if (packets_.u32Count == VID_H263_PACKETS_MAX)
            overflow_ = true;
        else
            packets_.atPacket[packets_.u32Count++] = {kind, {firstWord, secondWord}, from / 8, (to + 7) / 8 - from / 8};
    }

    const H263EncHandle& encoder_;
    VidH263Packets& packets_;
    s32 first_ = 0;
    bool overflow_ = false;
};

}  // namespace

bool AddH263RTPHeader(const H263EncHandle& encoder, VidH263Packets& packets) {
    const s32 all = encoder.geometry.Macroblocks(), gobMacroblocks = encoder.geometry.MbColumns() * encoder.gobRows;
    PacketList list(encoder, packets);
    for (s32 start = 0; start < all; start += gobMacroblocks) {
        const s32 end = std::min(start + gobMacroblocks, all);  // the last GOB may have fewer rows
        // Packets are filled greedily with whole GOBs. The look-ahead below closes a packet before
        // the next GOB would bring it to the limit, so this test can hold only for a GOB that is
        // alone in its packet. GOBs of 4000 bits each go out in pairs, as three would make 12000
        // against 9920.
        if (list.BitsUpTo(end) >= kPacketBits) {
            // Testing for the end first keeps BitsUpTo from reading past the last macroblock. Each
            // packet takes at least one macroblock, however large.
            for (s32 next = start + 1; next <= end; ++next)
                if (next == end || list.BitsUpTo(next + 1) > kPacketBits) list.CloseModeB(next, gobMacroblocks);
        } else if (end == all || list.BitsUpTo(std::min(end + gobMacroblocks, all)) >= kPacketBits) {
            list.CloseModeA(end);
        }
    }
    return !list.Overflow();
}

// Cuts by bytes alone, without regard to macroblocks: 3000 bytes become pieces of 1240, 1240 and
// 520. Just the piece at offset 0 carries the mark.
void AddPieces(s32 bytes, VidH263Packets& packets) {
    constexpr u32 kFirstPiece = 0x400;
    for (s32 offset = 0; offset < bytes; offset += kPieceBytes)
        packets.atPacket[packets.u32Count++] = {VID_H263_PACKET_PIECE,
                                                {offset == 0 ? kFirstPiece : 0, 0},
                                                static_cast<u32>(offset),
                                                static_cast<u32>(std::min(kPieceBytes, bytes - offset))};
}

}  // namespace orv::h263enc
