/*
 * Writes small H.265 streams with valid syntax but random content, so that tests can choose sizes,
 * tiles, slices and references freely. ParameterSets turns the tools into a VPS, SPS and PPS, and
 * Segments codes one picture as NAL units, which Picture joins, with the sets in front for order
 * count 0. The block data comes from H265SliceDataWriter and is made before its header, which has
 * to tell the sizes of the substreams. The random engine and the list of earlier pictures live on
 * between calls, so pictures must be requested in decoding order, and each request counts as a new
 * picture.
 */
#include "h265dec/stream_writer.h"

#include <algorithm>
#include <span>
#include <utility>

#include "common/nal/nal_escape.h"
#include "h265dec/slice_data_writer.h"

namespace orv::test {
namespace {

constexpr u32 kPocBits = 5;

// The function writes the payload up to its stop bit; slice data goes behind that.
template <class Write>
Bytes NalUnit(u32 type, Write write, const Bytes& data = {}) {
    // Room for the payload without slice data, which is appended once the unit is cut to its real
    // length.
    Bytes unit(256);
    BitWriter bits(unit.data(), std::ssize(unit));
    // The type stands above six zero bits of layer number and a temporal number of 0 plus 1, so
    // type 32 gives 0x4001.
    bits.Bits(type << 9 | 1, 16);
    write(bits);
    bits.TrailingBits();
    unit.resize(static_cast<size_t>(bits.Flush()));
    unit.insert(unit.end(), data.begin(), data.end());
    Bytes escaped = {0, 0, 0, 1};
    // Escaping inserts bytes, so twice the size is set aside first and the rest cut off
    // afterwards.
    escaped.resize(4 + 2 * unit.size());
    escaped.resize(
        4 + static_cast<size_t>(EscapeNalUnit(unit.data(), std::ssize(unit), &escaped[4], 2 * std::ssize(unit))));
    return escaped;
}

void Flags(BitWriter& bits, std::initializer_list<bool> flags) {
    for (const bool flag : flags)
        bits.Flag(flag);
}

void Codes(BitWriter& bits, std::initializer_list<s32> values) {
    for (const s32 value : values)
        bits.Ue(static_cast<u32>(value));
}

void WriteMainProfile(BitWriter& bits) {
    for (const u32 word : {0x01600000u, 0x00900000u, 0x0000005Du})
        bits.Bits(word, 32);
}

void WriteOrdering(BitWriter& bits, const H265Tools& tools) {
    bits.Flag(true);
    Codes(bits, {5, tools.reorder, 0});
}

void WriteVps(BitWriter& bits, const H265Tools& tools) {
    bits.Bits(0x0C01FFFF, 32);  // one layer, one sub-layer
    WriteMainProfile(bits);
    WriteOrdering(bits, tools);
    bits.Bits(0b000000'1'00, 9);  // no further layer sets, timing or extension
}

void WriteSps(BitWriter& bits, const H265Tools& tools) {
    bits.Bits(1, 8);
    WriteMainProfile(bits);
    Codes(bits, {0, 1, tools.width, tools.height});
    bits.Flag(true);
    Codes(bits, {0, tools.cropRight, 0, 0, 0, 0, kPocBits - 4});  // window, bit depths
    WriteOrdering(bits, tools);
    // The differences add up to CTUs and largest transforms of 16 whatever the smallest sizes are.
    // The rest of the code counts on that 16.
    Codes(bits, {tools.log2MinCb - 3, 4 - tools.log2MinCb, tools.log2MinTb - 2, 4 - tools.log2MinTb, 1, 1});
    Flags(bits, {false, false, true, true});  // scaling lists, AMP, SAO, PCM
    // Two fields of four bits, for luma and chroma, each holding the depth less one: 0x11 * 5 =
    // 0x55.
    bits.Bits(0x11 * (H265SliceDataWriter::kPcmBits - 1), 8);
    Codes(bits, {tools.log2MinCb - 3, 4 - tools.log2MinCb});
    bits.Flag(tools.pcmUnfiltered);
    bits.Ue(0);  // short-term sets
    bits.Flag(tools.longTerm);
    if (tools.longTerm) bits.Ue(0);
    Flags(bits, {true, false, false, false});  // temporal prediction; strong smoothing, VUI, extension
}

bool HasTiles(const H265Tools& tools) {
    return tools.firstTileWidth > 0 || tools.firstTileHeight > 0;
}

void WritePps(BitWriter& bits, const H265Tools& tools) {
    Codes(bits, {0, 0});
    bits.Flag(tools.dependentSegments);
    bits.Bits(0, 6);  // output flag, extra bits, sign hiding, cabac_init_flag
    Codes(bits, {H265SliceDataWriter::kActiveReferences - 1, H265SliceDataWriter::kActiveReferences - 1});
    // Slices add a difference of 0, so they run at kQp, the value from which BeginRegion sets up
    // the context models.
    bits.Se(H265SliceDataWriter::kQp - 26);
    bits.Bits(0b000'11'0000, 9);  // no constrained intra, transform skip, QP deltas or offsets, weights or bypass
    Flags(bits, {HasTiles(tools), false});
    if (HasTiles(tools)) {
        // Each code is the number of columns or rows less one, so there are at most two of either.
        Codes(bits, {tools.firstTileWidth > 0, tools.firstTileHeight > 0});
        bits.Flag(false);
        for (const s32 size : {tools.firstTileWidth, tools.firstTileHeight})
            if (size > 0) Codes(bits, {size - 1});
        bits.Flag(tools.filterAcrossTiles);
    }
    Flags(bits, {true, false, false, tools.listModification});  // across slices; deblocking control, scaling lists
    Codes(bits, {tools.log2MergeLevel - 2});
    Flags(bits, {false, false});
}

struct Ctu {
    s32 x, y;
    bool startsTile;
};

std::vector<Ctu> CtusInTileOrder(const H265Tools& tools) {
    // Without a first tile width the columns are 0, 0 and the full width. The left tiles are then
    // empty and add no CTUs, so one loop serves pictures with and without tiles.
    const s32 columns[] = {0, 16 * tools.firstTileWidth, tools.width},
              rows[] = {0, 16 * tools.firstTileHeight, tools.height};
    std::vector<Ctu> ctus;
    for (s32 tile = 0; tile < 4; ++tile)
        for (s32 y = rows[tile / 2]; y < rows[tile / 2 + 1]; y += 16)
            for (s32 x = columns[tile % 2]; x < columns[tile % 2 + 1]; x += 16)
                ctus.push_back({x, y, x == columns[tile % 2] && y == rows[tile / 2]});
    return ctus;
}

struct SegmentData {
    Bytes bytes;
    std::vector<s64> substreamEnds;  // of all but the last
};

// After each CTU but the last, Continue says that the segment goes on. Where a tile begins, the
// running substream is closed as well and its end noted. The contexts are set anew at the start of
// a tile even if the segment begins there.
SegmentData WriteSegmentData(H265SliceDataWriter& writer, std::span<const Ctu> ctus, s32 lists) {
    SegmentData data;
    for (const Ctu& ctu : ctus) {
        if (&ctu != &ctus[0]) writer.Continue();
        if (&ctu != &ctus[0] && ctu.startsTile) {
            writer.EndCode();
            data.substreamEnds.push_back(writer.BytesSoFar());
        }
        if (ctu.startsTile) writer.BeginRegion(lists);
        writer.Ctu(ctu.x, ctu.y);
    }
    data.bytes = writer.EndSegment();
    return data;
}

void WriteEntryPoints(BitWriter& bits, const SegmentData& data) {
    bits.Ue(static_cast<u32>(data.substreamEnds.size()));
    if (!data.substreamEnds.empty()) bits.Ue(15);
    s64 start = 0;
    // Ends of 100 and 250 give the sizes 100 and 150, coded less one as 99 and 149. The field is
    // 16 bits wide, as announced by the 15 above.
    for (const s64 end : data.substreamEnds)
        bits.Bits(static_cast<u32>(end - std::exchange(start, end) - 1), 16);
}

}  // namespace

Bytes H265StreamWriter::ParameterSets() const {
    Bytes sets;
    u32 type = 32;
    for (const auto write : {WriteVps, WriteSps, WritePps}) {
        const Bytes unit = NalUnit(type++, [&](BitWriter& bits) { write(bits, tools_); });
        sets.insert(sets.end(), unit.begin(), unit.end());
    }
    return sets;
}

// Returns how many there are.
s32 H265StreamWriter::WriteReferences(BitWriter& bits, s32 poc, bool withMsb) const {
    std::vector<s32> distances[2];  // before and after
    // At most the last two pictures are short-term references. With long-term references the first
    // entry is left out, because it is sent separately below.
    for (s32 i = std::max<s32>(static_cast<s32>(earlier_.size()) - 2, tools_.longTerm); i < std::ssize(earlier_); ++i)
        distances[earlier_[i] > poc].push_back(std::abs(earlier_[i] - poc));
    bits.Bits(static_cast<u32>(poc) % (1 << kPocBits), kPocBits);
    bits.Flag(false);
    for (const std::vector<s32>& side : distances)
        bits.Ue(static_cast<u32>(side.size()));
    for (std::vector<s32>& side : distances) {
        std::ranges::sort(side);
        for (s32 previous = 0; const s32 distance : side) {
            // Each distance is coded from the one before it, less one: distances of 1 and 3 become
            // 0 and 1.
            Codes(bits, {distance - std::exchange(previous, distance) - 1});
            bits.Flag(true);
        }
    }
    if (tools_.longTerm) {
        bits.Ue(1);
        // The long-term reference has order count 0. For picture 33, the upper part sent with it
        // is 33 >> 5 = 1.
        bits.Bits(0, kPocBits);
        Flags(bits, {true, withMsb});
        if (withMsb) Codes(bits, {poc >> kPocBits});
    }
    bits.Flag(true);  // temporal prediction
    return static_cast<s32>(distances[0].size() + distances[1].size()) + tools_.longTerm;
}

// The first entry of list 0 is the collocated picture, so it is the same in all slices.
void H265StreamWriter::WriteLists(BitWriter& bits, s32 lists, s32 references) {
    bits.Flag(false);
    // Order changes are sent just when there is more than one reference to choose from, as the
    // decoder reads no flag otherwise.
    for (s32 list = 0; list < lists && tools_.listModification && references > 1; ++list) {
        bits.Flag(true);
        for (s32 i = 0; i < H265SliceDataWriter::kActiveReferences; ++i)
            bits.Bits(static_cast<u32>((list + i == 0 ? earlier_.size() / 3 : random_()) % references),
                      std::bit_width(static_cast<u32>(references - 1)));
    }
    if (lists == 2) Flags(bits, {false, true});  // mvd_l1_zero_flag, collocated_from_l0_flag
    Codes(bits, {0, 0});                         // collocated_ref_idx; five merge candidates
}

std::vector<Bytes> H265StreamWriter::Segments(s32 poc) {
    // Drawn once per picture, so all its slices describe the same references. From order count 32
    // on the upper part is always sent, since low bits of 0 would no longer name one picture.
    const bool idr = poc == 0, key = idr || poc == tools_.craPoc, withMsb = poc >> kPocBits || random_() % 2;
    if (key) earlier_.clear();
    const std::vector<Ctu> ctus = CtusInTileOrder(tools_);
    // One writer serves the whole picture, so a dependent segment finds the contexts and
    // neighbours of the segment before it.
    H265SliceDataWriter writer(tools_, random_);
    std::vector<Bytes> segments;
    s32 lists = key ? 0 : 1 + poc % 2;
    for (size_t first = 0; first < ctus.size(); first += tools_.segmentCtus) {
        const bool dependent = tools_.dependentSegments && segments.size() % 2 == 1;
        // A dependent segment has no slice type of its own and must keep the lists of the one
        // before.
        if (!dependent && !key && tools_.slicesDiffer) lists = static_cast<s32>(random_() % 3);
        if (!dependent) writer.BeginRegion(lists);
        const SegmentData data = WriteSegmentData(
            writer, std::span(ctus).subspan(first, std::min<size_t>(tools_.segmentCtus, ctus.size() - first)), lists);
        const auto header = [&](BitWriter& bits) {
            bits.Flag(first == 0);
            if (key) bits.Flag(false);
            bits.Ue(0);
            if (first > 0 && tools_.dependentSegments) bits.Flag(dependent);
            if (first > 0)
                bits.Bits((ctus[first].y * tools_.width / 16 + ctus[first].x) / 16, std::bit_width(ctus.size() - 1));
            if (!dependent) {
                // Type 2 is I, 1 is P and 0 is B, the reverse of the number of lists.
                Codes(bits, {2 - lists});
                const s32 references = idr ? 0 : WriteReferences(bits, poc, withMsb);
                Flags(bits, {true, false});  // SAO for luma
                if (lists > 0) WriteLists(bits, lists, references);
                bits.Se(0);
                bits.Flag(!tools_.slicesDiffer || poc % 2 == 0);
            }
            if (HasTiles(tools_)) WriteEntryPoints(bits, data);
        };
        segments.push_back(NalUnit(idr ? 20 : key ? 21 : 1, header, data.bytes));
    }
    // Added after the last segment, so that a picture never refers to itself.
    earlier_.push_back(poc);
    return segments;
}

Bytes H265StreamWriter::Picture(s32 poc) {
    // A CRA picture gets no sets here, so a stream that is joined at one needs ParameterSets in
    // front.
    Bytes unit = poc == 0 ? ParameterSets() : Bytes();
    for (const Bytes& segment : Segments(poc))
        unit.insert(unit.end(), segment.begin(), segment.end());
    return unit;
}

}  // namespace orv::test
