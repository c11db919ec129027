// Sound streams: every decoder gives the pictures that the sums beside them tell, with any number of workers.
#include "decoder_rows.h"
#include "support/codec_instance.h"
#include "support/processor_level.h"
#include "support/stock_decoder.h"
#include "videounit/source/common/registry.h"

namespace orv::test {
namespace {

// 1088 is 1080 rounded up to whole blocks of 16 lines.
constexpr s32 kMaxWidth = 1920, kMaxHeight = 1088;

// A wrong number of pictures does not end the check: the pictures that both sides have are still
// compared, up to the first that differs, which tells where things went wrong.
void ExpectSums(const std::vector<std::string>& sums, const std::vector<HostPicture>& pictures) {
    EXPECT_EQ(sums.size(), pictures.size());
    for (size_t i = 0; i < std::min(sums.size(), pictures.size()); ++i)
        ASSERT_EQ(sums[i], SumOf(pictures[i].samples)) << "picture " << i;
}

// For streams of which some pictures are refused. Each sum must be accounted for by a picture or
// an error, and more than half by pictures: of 5 sums, at least 3.
void ExpectAmongSums(const std::vector<std::string>& sums, const DecoderHost& host) {
    EXPECT_GT(host.pictures.size(), sums.size() / 2);
    EXPECT_EQ(sums.size(), host.pictures.size() + host.errors.size());
    auto next = sums.begin();
    for (const std::string& sum : SumsOf(host.pictures)) {
        // The search goes on behind the last match. With sums a b c d, the pictures a c pass,
        // while c a fail, as no a is left behind c.
        next = std::find(next, sums.end(), sum);
        ASSERT_NE(sums.end(), next++) << sum;
    }
}

// MPEG-2 pictures come in decoding order: each that is no B picture moves behind the B pictures that follow it.
std::vector<HostPicture> InDisplayOrder(std::vector<HostPicture> pictures) {
    // One pass is enough, as a picture keeps moving while B pictures follow: I P B B becomes I B P
    // B and then I B B P.
    for (size_t i = 1; i < pictures.size(); ++i)
        if (pictures[i].type == VID_PICTURE_MPEG2_B) std::swap(pictures[i - 1], pictures[i]);
    return pictures;
}

// Compares with one long run of samples from the stock decoder, in which offset marks where the
// next picture begins. The transforms differ, so closeness is asked for and not equality.
void ExpectNearStockPictures(const StreamCase& stream, const std::vector<HostPicture>& pictures) {
    const auto [stock, complaints] = StockDecode(ReadFile(stream.file), "-f " + std::string(stream.row->stockFormat));
    ASSERT_FALSE(pictures.empty());
    // Such streams come out as 4:2:0: their luma is compared.
    const size_t fullerPlanes = stream.FullerPlanes();
    size_t offset = 0;
    for (const HostPicture& picture : InDisplayOrder(pictures)) {
        const size_t luma = static_cast<size_t>(picture.width * picture.height);
        const size_t compared = fullerPlanes ? luma : picture.samples.size();
        ASSERT_LE(offset + compared, stock.size());
        const double psnr = Psnr(std::span(picture.samples).first(compared), std::span(stock).subspan(offset));
        // Skips the chroma that was not compared: a 4:2:2 picture of 176x144 has 25344 bytes of
        // luma and moves the offset by 50688. From here on the offset is the end of this picture,
        // which the test for the last one below needs.
        offset += fullerPlanes ? fullerPlanes * luma : compared;
        // Where a recording ends within its last picture, the stock decoder shows what some old buffer held.
        const bool cutShort = offset == stock.size() && !complaints.empty();
        EXPECT_TRUE(psnr > 50 || cutShort) << psnr << " dB before byte " << offset;
    }
    // Pictures that only the stock decoder gave would show here as bytes left over; the opposite
    // case already fails in the loop.
    EXPECT_EQ(stock.size(), offset);
}

// Chooses the check by what is known of the stream. Refused and partly refused streams leave
// early, because the exact comparison of errors further down would not fit them.
void Judge(const StreamCase& stream, const DecoderHost& host) {
    const std::vector<std::string> sums = PictureSums(stream.file);
    const SpecialStream special = stream.Special();
    if (special.outcome == Outcome::kRefused) {
        EXPECT_EQ(0u, host.pictures.size());
        ASSERT_FALSE(host.errors.empty());
        // Only the first error is compared; a refused stream may report more after it.
        EXPECT_EQ(special.error, host.errors[0]);
        return;
    }
    if (special.outcome == Outcome::kSomePictures) return ExpectAmongSums(sums, host);
    // A vector of 0 or 1 copies: without a named error the list must be empty, with one it must
    // hold just that. The second condition keeps a null pointer out of the string.
    EXPECT_EQ(std::vector<std::string>(special.error ? 1 : 0, special.error ? special.error : ""), host.errors);
    if (stream.row->stockFormat) return ExpectNearStockPictures(stream, host.pictures);
    std::vector<HostPicture> pictures = host.pictures;
    // The sums have no entry for a picture that was not coded, so its repetition has to go before
    // the two are matched by position.
    if (special.outcome == Outcome::kRepeated)
        std::erase_if(pictures, [](const HostPicture& picture) { return picture.type == VID_PICTURE_SKIPPED; });
    // Here the samples cannot equal the sums, so only the number of pictures counts. Without any
    // sums, one picture is expected.
    if (special.outcome == Outcome::kOtherSamples || (stream.row->portableTransforms && kProcessorLevel == "portable"))
        EXPECT_EQ(std::max<size_t>(sums.size(), 1), pictures.size());
    else
        ExpectSums(sums, pictures);
}

class Streams : public testing::TestWithParam<StreamCase> {};

TEST_P(Streams, GiveTheirPictures) {
    const StreamCase& stream = GetParam();
    const std::vector<Bytes> units = stream.Units();
    // The numbers of workers are tried only when no processor level is set; a run for a certain
    // level decodes once, without workers.
    for (const s32 workers : kProcessorLevel.empty() ? stream.row->WorkerCounts() : std::vector{0}) {
        SCOPED_TRACE(testing::Message() << workers << " workers");
        DecoderHost host(stream.row->Format(), kMaxWidth, kMaxHeight, workers);
        host.Decode(units);
        host.Flush();
        Judge(stream, host);
    }
}

INSTANTIATE_TEST_SUITE_P(, Streams, testing::ValuesIn(StreamCases(StreamFiles)), testing::PrintToStringParamName());

class Decoders : public testing::TestWithParam<DecoderRow> {};

// Sizes, tools and numbers of references change from stream to stream, and nobody flushes in between.
TEST_P(Decoders, LoseNothingWhereStreamsAreJoined) {
    const StreamFormat& format = GetParam().Format();
    std::vector<Path> files = OwnStreamFiles(GetParam().folder);
    ASSERT_FALSE(files.empty());
    // The first stream comes once more at the end, so the decoder must also find its way back to
    // settings it had before.
    files.push_back(files[0]);
    std::vector<Bytes> joined;
    std::vector<std::string> sums;
    for (const Path& file : files) {
        const std::vector<Bytes> units = CutStream(format, ReadFile(file));
        DecoderHost alone(format, kMaxWidth, kMaxHeight);
        alone.Decode(units);
        alone.Flush();
        // What a stream gives on its own is the measure, not the sums in its folder. One that
        // reports errors alone is left out, since the joined run must report none.
        if (!alone.errors.empty()) continue;
        joined.insert(joined.end(), units.begin(), units.end());
        std::ranges::copy(SumsOf(alone.pictures), std::back_inserter(sums));
    }
    for (const s32 workers : GetParam().WorkerCounts()) {
        SCOPED_TRACE(testing::Message() << workers << " workers");
        DecoderHost host(format, kMaxWidth, kMaxHeight, workers);
        host.Decode(joined);
        host.Flush();
        EXPECT_EQ(std::vector<std::string>(), host.errors);
        ExpectSums(sums, host.pictures);
    }
}

TEST_P(Decoders, PassOverWhatCamerasAppendToAPicture) {
    const StreamFormat& format = GetParam().Format();
    std::vector<Bytes> units = CutStream(format, ReadFile(OwnStreamFiles(GetParam().folder).at(0)));
    DecoderHost plain(format, kMaxWidth, kMaxHeight), host(format, kMaxWidth, kMaxHeight);
    plain.Decode(units);
    plain.Flush();
    // The plain decoder has had the units by now, so they can be changed in place. Bytes of 0xA5
    // form no start code, so they belong to the unit before them.
    for (Bytes& unit : units)
        unit.resize(unit.size() + 200, 0xA5);
    host.Decode(units);
    host.Flush();
    EXPECT_EQ(std::vector<std::string>(), host.errors);
    EXPECT_TRUE(plain.pictures == host.pictures);
}

TEST_P(Decoders, WriteNoMoreThanSetParamAllows) {
    const std::vector<Bytes> units = CutStream(GetParam().Format(), ReadFile(OwnStreamFiles(GetParam().folder).at(0)));
    for (const s32 workers : GetParam().WorkerCounts()) {
        SCOPED_TRACE(testing::Message() << workers << " workers");
        DecoderHost host(GetParam().Format(), kMaxWidth, kMaxHeight, workers);
        // Clears what earlier calls left in the host, then flushes, so the result holds this run
        // alone and the decoder keeps nothing for the next.
        const auto decodeAll = [&] {
            host.pictures.clear();
            host.errors.clear();
            host.Decode(units);
            host.Flush();
            return host.pictures;
        };
        const std::vector<HostPicture> pictures = decodeAll();
        const auto [width, height] = std::pair(pictures.at(0).width, pictures[0].height);
        // Both sides too small, then only the width, then only the height.
        for (const auto& [maxWidth, maxHeight] : {std::pair{32, 16}, {32, height}, {width, 16}}) {
            // Without a flush, so that the new limit meets a decoder in the middle of its work.
            host.Decode(units);  // some stay in the decoder
            host.SetLargestPicture(maxWidth, maxHeight);
            // Pictures or an error are both fine under the small limit. The call comes first in
            // the condition, so the errors looked at are those of this run.
            EXPECT_TRUE(!decodeAll().empty() || !host.errors.empty()) << "pictures vanish without a word";
            host.SetLargestPicture(kMaxWidth, kMaxHeight);
            // Once the old limit is back, nothing of the small one may remain: the pictures must
            // equal those of the first run.
            EXPECT_TRUE(pictures == decodeAll()) << "after " << maxWidth << "x" << maxHeight;
        }
    }
}

TEST_P(Decoders, OpenInExactlyTheAnsweredBytes) {
    const u32 codecId = GetParam().Format().codecId;
    const VidDecoderDesc codec = {codecId, VideoUnitFindDecoder(codecId), ""};
    VidDecThreadItem threads = {VID_ITEM_DEC_THREADS, 1, 7};
    // Each size is opened without and with an item for threads. A decoder that does not work in
    // parallel gets null both times.
    void* const extensions[] = {nullptr, GetParam().Format().decodesInParallel ? &threads : nullptr};
    for (const auto& [width, height] : {std::pair{16, 16}, {176, 144}, {720, 576}, {1280, 720}, {1920, 1080}}) {
        for (void* extension : extensions) {
            VidDecParam param = {};
            param.tCodec = {codecId, 0, width, height, extension};
            const CodecInstance decoder(codec, param);
            EXPECT_EQ(0u, decoder.opened) << width << "x" << height;
            // Not every decoder has this function; for those without it, opening is all that is
            // checked.
            if (!codec.operations->GetStatus) continue;
            VidDecParam status = {};
            // The two results are joined by or, so the sum is 0 only if both calls succeed.
            EXPECT_EQ(0u, codec.operations->GetStatus(decoder.handle, &status) |
                              codec.operations->Debug(decoder.handle, "h=vid/dec"));
            EXPECT_EQ(codecId, status.tCodec.u32CodecId);
            // MPEG-2 tells the size of its frames, and has none yet.
            EXPECT_EQ(codecId == VID_CODEC_MPEG2 ? 0 : height, status.tCodec.l32MaxHeight);
        }
    }
}

INSTANTIATE_TEST_SUITE_P(, Decoders, testing::ValuesIn(kDecoderRows), testing::PrintToStringParamName());

}  // namespace
}  // namespace orv::test
