/* orvcodec: encodes H.264, H.265, MPEG-4 Part 2, H.263, MPEG-2 and JPEG, decodes these and SVAC,
 * and converts, filters and overlays the pictures around each codec.
 *
 * An instance is opened from a parameter record, fed one picture or one access unit a call, and closed.
 * Every function returns 0 for success, else an error code; VideoUnit..AnalyzeErrorCode names it.
 * Calls on one instance must not overlap; different instances may run in different threads.
 * Clear every record (memset or = {0}) before filling it: a zero field means "not used".
 * Records are read during the call alone. What stays in use until Close, or until SetParam has accepted something else:
 * the pixels, alpha bytes, text layouts and items of overlays, the result byte of motion detection, and the extension
 * items of a decoder. Between two calls a host may redraw the pixels of an overlay, as those of a clock. */
#ifndef ORVCODEC_ORVCODEC_H
#define ORVCODEC_ORVCODEC_H

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

#if defined(__GNUC__)
#define ORV_API __attribute__((visibility("default")))
#else
#define ORV_API
#endif

/* ---- Numbers ------------------------------------------------------------------------------- */

/* VidCodecId */
enum {
    VID_CODEC_H263 = 2,
    VID_CODEC_H264 = 3,
    VID_CODEC_MPEG2 = 4,
    VID_CODEC_MPEG4 = 5,
    VID_CODEC_VIDEOUNIT = 6, /* the library itself; for GetVersion only */
    VID_CODEC_JPEG = 7,
    VID_CODEC_JPEG_ALT = 9, /* no codec carries this id */
    VID_CODEC_H265 = 11,
    VID_CODEC_SVAC = 12, /* decoder only; turns into SVAC2 by itself when the stream asks for it */
    VID_CODEC_SVAC2 = 14 /* decoder only */
};

/* VidYuvType: how the samples of a picture lie in memory. Encoders refuse NV12 and NV21, decoders YV12. YUYV, NV12 and
 * NV21 are converted, but not scaled: a decoder's largest size, its output and the stream must have the same size, else
 * an error names the layout. SetParam refuses YV12, NV12 and NV21. */
enum {
    VID_YUV_420 = 420,    /* Y plane, U plane, V plane, chroma halved both ways */
    VID_YUV_YV12 = 4202,  /* the same with V before U */
    VID_YUV_NV12 = 42012, /* Y plane, then a plane of U, V pairs */
    VID_YUV_NV21 = 42021, /* Y plane, then a plane of V, U pairs */
    VID_YUV_422P = 4221,  /* Y plane, U plane, V plane, chroma halved horizontally */
    VID_YUV_YUYV = 4201,  /* packed, bytes Y0 U Y1 V */
    VID_YUV_422 = 422     /* packed, bytes U Y0 V Y1 */
};

/* VidImageType: how the lines of two fields lie in a picture */
enum {
    VID_IMAGE_FRAME = 1, /* progressive */
    VID_IMAGE_FIELD = 2, /* the top field's lines, then the bottom field's */
    VID_IMAGE_FRM_I = 3  /* the fields' lines in turn */
};

/* Picture types that Process reports; the JPEG encoder leaves 0 */
enum { VID_PICTURE_I = 1, VID_PICTURE_P = 2, VID_PICTURE_SKIPPED = 3, VID_PICTURE_NONE = 4, VID_PICTURE_B = 5 };
enum { VID_PICTURE_MPEG2_B = 3 }; /* the MPEG-2 decoder reports the stream's own type */

/* VideoUnitDecoderProcess: no error, but no picture came out of this call. */
#define VID_NO_PICTURE 1u

/* Answers of the AnalyzeErrorCode functions of single modules */
#define VID_ERR_CODE_UNKNOWN 0xE0000001u
#define VID_ERR_BUFFER_SHORT 0xE0000002u

/* ---- Extension items ----------------------------------------------------------------------- */

/* An extension pointer is null, one item, or a VidParamList of several. Of items of equal type the last counts. The
 * library may write into the items of a decoder, so these are no constants, and no list takes any. */
typedef struct VidParamItem {
    uint32_t u32Type; /* the values of the type follow */
} VidParamItem;

#define VID_PARAM_LIST_MAGIC 0xFEDCBA98u
typedef struct VidParamList {
    uint32_t u32Magic; /* VID_PARAM_LIST_MAGIC */
    int32_t l32Count;
    VidParamItem* const* ptItems;
} VidParamList;

/* Items for decoders */
enum {
    VID_ITEM_DEC_VALID_MAP = 100,      /* VidSwitchItem: track which samples are valid (H.264, SVAC) */
    VID_ITEM_DEC_IMAGE_TYPE = 101,     /* VidSwitchItem: VidImageType of the decoded pictures */
    VID_ITEM_DEC_DEINTERLACE = 102,    /* VidDeinterlaceItem (H.264, SVAC) */
    VID_ITEM_DEC_STRUCT_HINT = 103,    /* VidStructHintItem (H.264, SVAC) */
    VID_ITEM_DEC_DIGEST_CHECK = 104,   /* VidSwitchItem: check the digest in the stream (H.264, SVAC) */
    VID_ITEM_DEC_THREADS = 105,        /* VidDecThreadItem (H.264, H.265, SVAC, SVAC2) */
    VID_ITEM_DEC_OUT_VALID_AREA = 402, /* VidDecOutItem, in VidDecOutput: share of the picture that is valid */
    VID_ITEM_DEC_OUT_DIGEST = 403,     /* VidDecOutItem, in VidDecOutput: 0 when a digest did not match */
    VID_ITEM_DEC_CROP = 501            /* VidDecCropParam */
};

/* Items for encoders */
enum {
    VID_ITEM_ENC_ERROR_RESILIENCE = 101, /* VidSwitchItem: preset 0, 1 or 2 (H.264) */
    VID_ITEM_ENC_INTRA_REFRESH = 102,    /* VidIntraRefreshItem (H.264 SetParam) */
    VID_ITEM_ENC_REGIONS = 201,
    VID_ITEM_ENC_MD5_SEI = 202,         /* VidSwitchItem (H.264) */
    VID_ITEM_H265_ENC_PARAM = 265,      /* H265EncExtParam, in place of a list */
    VID_ITEM_ENC_THREADS = 303,         /* VidEncThreadItem (H.264, H.265) */
    VID_ITEM_ENC_BS_SIZE = 404,         /* VidSwitchItem: bytes (H.264, H.265) */
    VID_ITEM_ENC_LARGE_OUTPUT = 405,    /* VidSwitchItem (H.264) */
    VID_ITEM_ENC_DYNAMIC_KEY = 406,     /* VidSwitchItem (H.264) */
    VID_ITEM_ENC_NAL_PAD4 = 407,        /* VidSwitchItem (H.264) */
    VID_ITEM_ENC_NO_USER_DATA = 409,    /* VidSwitchItem (MPEG-4) */
    VID_ITEM_ENC_RAW_OUTPUT = 410,      /* VidSwitchItem, as a single item only (H.263) */
    VID_ITEM_ENC_THREAD_PRIORITY = 412, /* VidSwitchItem (H.264) */
    VID_ITEM_ENC_INIT_QP = 413,         /* VidSwitchItem: 0 to 51 (H.264) */
    VID_ITEM_LOGO_STEP = 601            /* VidLogoStepItem, in ImgBannerLogoEntry */
};

typedef struct VidSwitchItem { /* every item with one value */
    uint32_t u32Type;
    int32_t l32Value;
} VidSwitchItem;

typedef struct VidDeinterlaceItem {
    uint32_t u32Type;
    int32_t l32On;
    int32_t l32Mode; /* 0 median, 1 line doubling, 2 motion-adaptive, 3 motion-adaptive with edge directions */
} VidDeinterlaceItem;

typedef struct VidStructHintItem {
    uint32_t u32Type;
    int32_t l32ValueA;
    int32_t l32ValueB;
    int32_t l32Structure; /* VidImageType */
} VidStructHintItem;

typedef struct VidDecThreadItem {
    uint32_t u32Type;
    int32_t l32On;
    int32_t l32Count; /* 2 to 7; H.264 and SVAC2 have 2 without this item. Open writes 7 into an item that asks for
                       * more, and so does a SetParam that brings another codec or larger pictures */
} VidDecThreadItem;

typedef struct VidIntraRefreshItem {
    uint32_t u32Type;
    int32_t l32RefreshMbs; /* macroblocks refreshed a picture; 0: none, negative: as before */
    int32_t l32Slices;     /* a picture; below 1: as before */
} VidIntraRefreshItem;

typedef struct VidEncThreadItem {
    uint32_t u32Type;
    int32_t l32Count;   /* 1 to 8 */
    int32_t l32CpuFlag; /* 1: bind thread i to processor al32Cpu[i] */
    int32_t al32Cpu[8]; /* -1: not bound; processors are counted modulo 32, as in H265EncExtParam */
} VidEncThreadItem;

/* The coding tools of the H.265 encoder; the values in brackets hold without this record. It takes the place of all
 * other items, so slices end after 1200 bytes. */
typedef struct H265EncExtParam {
    uint32_t u32Type;         /* VID_ITEM_H265_ENC_PARAM */
    uint32_t u32CtuSize;      /* 16, 32 or 64 [64] */
    uint32_t u32MaxCuDepth;   /* how many CU sizes there are, down to 8x8 at most [3] */
    uint32_t u32Log2MaxTu;    /* up to 5 and the CTU's size [5] */
    uint32_t u32Log2MinTu;    /* from 2, and smaller than the smallest CU [2] */
    uint32_t u32InterTuDepth; /* how many TU sizes a CU may have, from 1 [2] */
    uint32_t u32IntraTuDepth; /* [2] */
    uint32_t u32Deblocking;   /* [1] */
    uint32_t u32Reserved1;
    uint32_t u32Amp; /* asymmetric motion partitions [0] */
    uint32_t u32Reserved2;
    uint32_t u32FilterAcrossTiles;  /* [0]; takes effect together with the next, as every tile starts a slice */
    uint32_t u32FilterAcrossSlices; /* [0] */
    uint32_t u32TileColumns;        /* [1]; up to 8 tiles, each with a thread and at least one CTU */
    uint32_t u32TileRows;           /* [1] */
    int32_t l32CpuFlag;             /* not 0: bind the thread of tile i to processor al32Cpu[i] [0] */
    int32_t al32Cpu[8];             /* -1: not bound. Tile 0 is the caller's: Open binds its thread for good */
    uint32_t au32Reserved3[66];
    uint32_t u32CuFlags;    /* H265_ENC_..., or any other bit. With 0 and no AMP, P pictures of CTU size 64 and depth 3,
                             * or 32 and 2, have CUs of 16x16 alone, which is much faster [0] */
    int32_t l32KeySizeMode; /* 1 or 2: the QP of key pictures rises by at most 1 or 0 from row to row, and their bits
                             * are not charged to the pictures that follow [0] */
    uint32_t au32Reserved4[2];
} H265EncExtParam;

enum { H265_ENC_INTRA_NXN = 1, H265_ENC_RECTANGULAR = 2 };

typedef struct VidLogoStepItem {
    uint32_t u32Type;
    int32_t l32Apply;  /* 0: SetParam leaves the logo on its way, with the pixels that it has. One that was added, or
                        * changed while moving logos were off, stays hidden until applied; the first record with
                        * l32BannerLogoOn 1 applies all */
    int32_t l32Enable; /* 0 hides the logo and its banner */
} VidLogoStepItem;

/* Clear it before the call. 402 speaks of the picture that comes out, 403 of the input, whose picture may come later.
 * An input without a digest counts as a match. A digest covers both fields of a frame: give them in one call. With
 * VID_ITEM_DEC_DIGEST_CHECK every call needs 403, but for a flush, which leaves it alone. */
typedef struct VidDecOutItem {
    uint32_t u32Type;
    int32_t l32Value; /* 403: 0 when a digest did not match, else 1 */
    int32_t al32Reserved[10];
    int32_t l32ValidArea; /* 402: 0 to 100 per cent */
} VidDecOutItem;

/* ---- Parts of the parameter records ------------------------------------------------------------ */

/* A raw picture of the host, one plane right behind the other: width * height * 3 / 2 bytes with 4:2:0 chroma, else
 * width * height * 2. Sizes are even, the height of VID_IMAGE_FIELD a multiple of 4. From a width of some 4,400 samples
 * on, scaling may be refused. */
typedef struct VidPictureDesc {
    uint32_t u32YuvType;
    int32_t l32ImageType;
    int32_t l32Width;
    int32_t l32Height;
    int32_t l32YStride;      /* planar 4:2:0 may have longer lines: this many bytes, even; 0: the width */
    int32_t l32ChromaStride; /* always taken as half of l32YStride */
} VidPictureDesc;

/* A logo or text laid over the pictures. These and the reference size have a width that is a multiple of 8 and a height
 * that is one of 4; the logo's own sides are even. It is made for pictures of the reference size and scaled with them;
 * a text only to a half or a quarter (for other sizes it is given with the stream's own size). On VID_YUV_422 texts are
 * not scaled, and VID_YUV_YUYV takes none. Top and left are even and count pixels of the real picture. So do the cuts,
 * but those of texts and of packed layouts count the logo's own.
 */
typedef struct VidLogoPart {
    const uint8_t* pu8Logo; /* pixels in the layout of the pictures: an encoder's VID_YUV_420, a decoder's tOutput */
    uint32_t u32Reserved1;
    const uint8_t* pu8Alpha; /* laid out like the logo, but U and V of planar layouts and NV12 share one plane;
                              * 255 keeps the background, smaller values show more of the logo. Never null */
    int32_t l32Opaque;       /* 255: copy the logo, ignore the alpha bytes */
    int32_t l32LogoWidth;
    int32_t l32LogoHeight;
    int32_t l32LogoYuvType;
    int32_t l32Top;
    int32_t l32Left;
    int32_t l32CutTop;
    int32_t l32CutBottom;
    int32_t l32CutLeft;
    int32_t l32CutRight;
    uint32_t u32Reserved2;
    int32_t l32RefWidth;
    int32_t l32RefHeight;
    int32_t l32TextMode;          /* 1: the alpha bytes are a text, drawn light or dark to stand out; of the pixels
                                   * only the chroma counts, 128 for grey; a text drawn at a quarter of
                                   * its size has their luma, too */
    int32_t l32LineHeight;        /* text: logo rows a line */
    int32_t l32CharNum;           /* text: the characters of all lines, at most 1000 */
    const uint8_t* pu8TextLayout; /* text: for each line one byte a character, its width, and a 0 */
} VidLogoPart;

/* A coloured rectangle, in units of the reference size. For smaller pictures these are divided by the whole part of the
 * ratio, for larger ones not scaled; the banners of ImgBannerLogoParam are scaled exactly. */
typedef struct VidBannerPart {
    int32_t l32Width;
    int32_t l32Height;
    int32_t l32Top;
    int32_t l32Left;
    int32_t l32RefWidth;
    int32_t l32RefHeight;
    uint8_t u8R, u8G, u8B;
    uint8_t u8Alpha; /* 0 nothing, 255 opaque */
} VidBannerPart;

/* The picture an overlay is drawn on; the library fills it in. */
typedef struct VidOverlayPicture {
    int32_t l32Width;
    int32_t l32Height;
    int32_t l32ImageType;
    int32_t l32PicMode;
    int32_t l32YuvType;
} VidOverlayPicture;

/* A logo that may move through a window; one that rests has steps of 0 and negative passes. Lengths count units of the
 * reference size. SetParam lets an unchanged logo go on, or starts it again when it has made its passes. GetStatus
 * tells the entry as it was given, but with the place that a moving logo has reached; it leaves ptItem alone. */
typedef struct ImgBannerLogoEntry {
    const uint8_t* pu8Logo;
    uint32_t u32Reserved1;
    const uint8_t* pu8Alpha;
    int32_t l32LogoWidth;
    int32_t l32LogoHeight;
    int32_t l32LogoYuvType;
    uint32_t u32UserWord; /* SetParam starts the logo anew when this or anything but a moving one's start has changed */
    int32_t l32RefWidth;
    int32_t l32RefHeight;
    uint8_t u8Opaque; /* 255: copy, ignore the alpha bytes */
    uint8_t au8Reserved[3];
    int32_t l32StartY; /* from the window's top and left edges */
    int32_t l32StartX;
    int16_t s16StepX;          /* a picture; positive moves right */
    int16_t s16StepY;          /* positive moves up */
    int32_t l32Passes;         /* 0 never drawn, negative endless */
    int32_t l32PauseDistanceX; /* the library writes -1 when it is no multiple of the step */
    int32_t l32PauseDistanceY;
    int32_t l32PauseLength; /* pictures */
    int32_t l32WindowTop;
    int32_t l32WindowLeft;
    int32_t l32WindowWidth;
    int32_t l32WindowHeight;
    int32_t l32TextMode; /* as in VidLogoPart */
    int32_t l32LineHeight;
    int32_t l32CharNum;
    const uint8_t* pu8TextLayout;
    const void* ptItem; /* a VidLogoStepItem or null */
    uint32_t au32Reserved[2];
} ImgBannerLogoEntry;

#define IMG_BANNERLOGO_MAX 36

/* Up to 36 moving logos, each with a banner behind it. The library writes into the record, so it serves one call at a
 * time. */
typedef struct ImgBannerLogoParam {
    ImgBannerLogoEntry atLogo[IMG_BANNERLOGO_MAX];
    VidBannerPart atBanner[IMG_BANNERLOGO_MAX];
    VidOverlayPicture tPicture;
    int32_t l32LogoCount;
    int32_t l32BannerCount;
} ImgBannerLogoParam;

/* What is drawn over the pictures; each part counts when its switch is 1. VID_YUV_NV21 and VID_YUV_422P take none. */
typedef struct VidOverlayPart {
    int32_t l32LogoOn;
    VidLogoPart tLogo;
    int32_t l32BannerOn;
    VidBannerPart tBanner;
    int32_t l32BannerLogoOn;
    ImgBannerLogoParam tBannerLogo;
} VidOverlayPart;

typedef struct ImgMotionArea {
    int16_t s16Top, s16Left, s16Width, s16Height;
} ImgMotionArea;

#define IMG_MOTION_AREAS_MAX 16

/* Where and how finely motion is looked for, in pictures whose width is a multiple of 8. The library fills in the first
 * four words, so a record serves one call at a time. The areas count pixels and must lie within the codec's pictures: a
 * decoder fails those that are too small for them. Without an area nothing is looked for. */
typedef struct ImgMotionParam {
    int32_t l32Width;
    int32_t l32Height;
    uint32_t u32YuvType;
    int32_t l32ImageType;
    int32_t l32FineTune;    /* -10 to 10; more finds more */
    int16_t s16Sensitivity; /* 1 (finest) to 5 */
    int16_t s16AreaCount;   /* 0 to 16 */
    ImgMotionArea atArea[IMG_MOTION_AREAS_MAX];
} ImgMotionParam;

typedef struct VidMotionPart {
    int32_t l32Mode; /* 0 off, 1 on, 2 off until SetParam switches it on */
    uint32_t u32Reserved;
    uint8_t* pu8Result; /* written for every picture: 1 when something moved */
    int32_t l32UserWord;
    uint8_t u8UserByte;
    uint8_t au8Reserved[3];
    ImgMotionParam* ptParam; /* required in mode 1, not looked at in the others; but an encoder's GetStatus fills it
                              * in whatever the mode */
} VidMotionPart;

/* ---- Encoder records ----------------------------------------------------------------------------- */

/* What the codec itself reads. JPEG needs the size and the quality, the others also all rates, the largest quantiser
 * and the key interval. */
typedef struct VidEncCodecPart {
    uint32_t u32CodecId;
    int32_t l32PacketMode;
    int32_t l32Width;
    int32_t l32Height;
    int32_t l32FrameRate; /* pictures a second, upper and lower limit */
    int32_t l32FrameRateMin;
    int32_t l32BitRate; /* bits a second; equal limits ask for a constant bit rate */
    int32_t l32BitRateMin;
    int32_t l32QpMax; /* the coarsest quantiser; 0 is none but the finest */
    int32_t l32QpMin; /* during a black or still scene the quantiser sinks to it, and the first new picture is enormous;
                       * from about 20 on (H.264, H.265) or 3 it is not */
    int32_t l32KeyInterval;   /* pictures from one key picture to the next */
    int32_t l32ToolFlags;     /* JPEG: quality, 1 to 100 */
    int32_t l32CaptureRate;   /* how many pictures the host brings a second */
    int32_t l32InterlaceType; /* VidImageType; JPEG: VID_YUV_422P codes 4:2:2, anything else 4:2:0 */
    int32_t l32Interlaced;    /* 1: l32InterlaceType is valid */
    const void* ptExtension;
} VidEncCodecPart;

enum { VID_PREPROC_DIRECT = 1, VID_PREPROC_NOISE = 2, VID_PREPROC_DEINTERLACE = 3 };

/* Chooses the stages in front of the codec. Without it, pictures up to 720x576 pass the noise filter, except for JPEG.
 * Open decides that. Unless the record is direct or names the deinterlacer, pictures of 352, 704 or 720 by 480 or 576
 * are deinterlaced when the frame rate is below a capture rate of 25 or 30. */
typedef struct VidEncPreProcParam {
    int32_t l32Type;  /* direct: the picture goes to the codec as it is, of its size and without overlays; leave the
                       * words 0 */
    int32_t l32WordA; /* deinterlace: 1 on */
    int32_t l32WordB; /* noise: 1 on; deinterlace: mode 0 to 3 */
    int32_t l32WordC; /* deinterlace: VidImageType */
} VidEncPreProcParam;

typedef struct VidEncParam {
    VidEncCodecPart tCodec;
    uint32_t au32Reserved1[2];
    VidPictureDesc tInput;   /* the host's pictures */
    VidPictureDesc tPicture; /* what the codec is given: VID_YUV_420, of the codec's size */
    uint32_t au32Reserved2[2];
    VidOverlayPart tOverlay;
    uint32_t u32Reserved3;
    VidMotionPart tMotion;
    uint32_t au32Reserved4[2];
    const VidEncPreProcParam* ptPreProc;
} VidEncParam;

typedef struct VidEncInput {
    uint8_t* pu8Picture; /* planes contiguous. Filters and overlays write into it, unless it is scaled or converted: of
                          * several streams from one picture, code the scaled ones first */
    int32_t l32ForceKey; /* not 0: code a key picture, now or, when they run a second ahead of the frame rate, at the
                          * next picture's time */
    int32_t l32CodecWord;
} VidEncInput;

typedef struct VidEncOutput {
    uint8_t* pu8Stream; /* the host's buffer, large enough for the largest picture */
    int32_t l32Bytes;
    int32_t l32PictureType;
} VidEncOutput;

/* The largest JPEG file that a picture of even width and height can become: its 8x8 blocks take 210 bytes each
 * at most. The encoder stops there with an error. */
#define VID_JPEG_MAX_BYTES(width, height) \
    (1024 + (((int64_t)(width) + 15) / 16) * (((int64_t)(height) + 15) / 16) * 8 * 210)

/* The H.264 encoder writes I and P pictures, with parameter sets before every key picture and no frame rate.
 *
 * Record: up to 4080 rows; QP 0 to 51; bit rates above 1000, frame rates 1 to 30, capture rate 1 to 60. Pictures above
 * the frame rate are dropped (VID_PICTURE_NONE, no bytes). A lower bit rate of the upper one less 1 asks for an average
 * rate, any other lower one for a variable rate. Bits spent above the rate are saved later, up to eight seconds' worth.
 * Bits left over are not spent later, and key pictures start at QP 24 or above, so calm scenes stay below a constant
 * rate. An average rate that is overspent by more than a second's worth is told on standard output, once for an
 * instance. H.265 deals with its rates in the same way.
 *
 * l32ToolFlags: 0        0x800 up to 792 macroblocks, else 0x200
 *               0x100    Baseline, quickest search, no intra refresh
 *               0x200    Baseline, full search (0x400: the same)
 *               0x800    also intra 4x4 (0x1000: the same)
 *               0x8000   Main: also CABAC
 *               0x10000  High: also the 8x8 transform
 *               0x20000  also flat scaling lists; 0x40000: and two threads
 *               below 0x100: single tools, 0x08 partitions, 0x10 deblocking, 0x40 intra 4x4, 0x80 full search
 * Streams say level 3.0 with Baseline and else 4.1, at every size. SetParam with other tools brings a key picture.
 * GetStatus reports single tools, also those that no host can name so.
 *
 * Fields: l32Interlaced 1 with VID_IMAGE_FIELD codes two field pictures a call. The codec takes every other line as a
 * field, so give it VID_IMAGE_FRM_I pictures, of a height that is a multiple of 32. Decoders weave them back.
 *
 * l32PacketMode 0 writes a byte stream. With 1 a picture is a table of 128 little-endian 32-bit sizes, zeros behind the
 * last, followed by that many NAL units without start codes. A picture of more units fails.
 *
 * Items: THREADS splits the picture into bands, a slice each; the last also takes the macroblock rows left over. Their
 * bytes differ from run to run unless the QP is fixed, and at the same bit rate key pictures are finer and two to three
 * times as large. BS_SIZE, 4096 to 2000000, bounds a slice, which ends as soon as it is within 2048 bytes of that.
 * ERROR_RESILIENCE and INTRA_REFRESH count only outside a list; the first also keeps intra from predicting from inter,
 * from the next key picture on. MD5_SEI adds 48 bytes to each picture. DYNAMIC_KEY adds key pictures when motion has
 * ended, and charges no key picture to the rate. INIT_QP is the QP of key pictures, unless they would take more than
 * half of the stream buffer.
 *
 * The stream buffer has the first of these sizes, with VID_ITEM_ENC_LARGE_OUTPUT 1 the second. A picture that does not
 * fit fails without bytes; the stream goes on as if it had not been there. A key picture that failed is tried again at
 * once with a larger QP, but only once a second when the largest does not make it fit either. */
#define VID_H264_MAX_BYTES(width, height) ((width) > 720 || (height) > 576 ? 1024000 : 512000)
#define VID_H264_LARGE_MAX_BYTES(width, height) ((((int64_t)(width) + 15) / 16) * (((int64_t)(height) + 15) / 16) * 384)

/* The room that the H.265 encoder takes the host's buffer to have. A picture that would be larger fails and leaves no
 * bytes; the stream goes on without it.
 * Pictures have even sides; rounded up to whole CTUs these are at most 8184. Those of exactly 1280x720 are always
 * deblocked, pass SAO and have one slice a tile. Fields (VID_IMAGE_FIELD) are not coded: VID_PICTURE_NONE.
 * VID_ITEM_ENC_THREADS makes rows of tiles, at most one for every 64 lines; their bytes differ from run to run unless
 * the QP is fixed. A slice ends with the CTU that takes it beyond VID_ITEM_ENC_BS_SIZE, 1200 bytes by default. A
 * picture has at most 1024 slices, up to 720x576 half as many; each tile has an equal share, of which the last slice
 * runs on to the tile's end. SetParam changes rates and QP limits alone, unless it brings another size: that starts a
 * new stream from the whole record.
 * At other sizes than 1280x720 the QP follows the rate from row to row. With one thread at a constant rate, key
 * pictures then look 2 to 5 dB worse than those before them, and large pictures take some ten to recover.
 * l32KeySizeMode 1 or VID_ITEM_ENC_THREADS avoids most of that. */
#define VID_H265_MAX_BYTES(width, height) ((width) <= 704 && (height) <= 576 ? 5120000 : 10240000)

/* MPEG-4, H.263 and MPEG-2 code I and P pictures with quantisers from 1 to 31 and write no more than these bytes. A
 * picture that needs more is refused with an error and 0 bytes; the stream stays whole, and the next picture gets a
 * coarser quantiser if the limits allow it. A refused key picture is tried again at once, or once a second when the
 * coarsest does not make it fit. SetParam leaves the rates alone, and answers 0, when the upper bit rate is 0 or a
 * quantiser limit out of range, in MPEG-4 and H.263 also when the upper frame rate is 0. Bits spent above the bit rate
 * are paid back, up to eight seconds' worth; bits that were saved are not spent later, so a scene with quiet spells
 * stays below the rate.
 *
 * MPEG-4: sizes up to 4080, frame rates up to 30, capture rates up to 31, bit rates above 1000. Tool flags 0x100: whole
 * samples; 0x200: half samples; 0x400: also four vectors; 0x800: these in half samples too; 0: by the picture's size.
 * Pictures up to 16 samples wide predict their vectors as the standard says; a widespread decoder does not.
 * H.263: sizes up to 2048x1152, announced rounded up to a multiple of 4, or to the standard format with the same
 * macroblocks. Tool flags 0x100: whole samples; 0: half samples. A capture rate other than 25 or 30 sets the least
 * quantiser to 5 and aims 20 to 40 % below the bit rate; the calls are taken to come at the upper frame rate then, and
 * no picture is dropped to get there.
 * Both drop pictures (VID_PICTURE_NONE) to get from the capture rate down to the frame rate. With a lower bit
 * rate below the upper one they aim 10 to 15 % below the upper, and sink to the lower while the quantiser is 5 or less.
 * MPEG-2: multiples of 16 up to 4080, of which Open refuses those where even flat grey takes too many bytes: from some
 * 33,000 macroblocks on (3840x2160 has 32,400). Detailed scenes need a size well below that. It aims at 90 % of the
 * upper bit rate, for 30 pictures a second at that capture rate and else for 25, which the stream also tells, and
 * reports P pictures as type 0. Tool flags 0x200: whole samples; 0: half samples. */
#define VID_MPEG4_MAX_BYTES(width, height) ((width) > 720 || (height) > 576 ? 256000 : 128000)
#define VID_MPEG2_MAX_BYTES 128000
#define VID_H263_MAX_BYTES 186000 /* and, unless VID_ITEM_ENC_RAW_OUTPUT is set, a VidH263Packets in front of them */

enum { VID_H263_PACKET_MODE_A = 0, VID_H263_PACKET_MODE_B = 1, VID_H263_PACKET_PIECE = 3 };

/* Packet mode 0 cuts an H.263 picture for RFC 2190, into payloads of about 1,240 bytes at most, of which neighbours may
 * share a byte. Packet mode 1 cuts it into plain pieces of that size. */
typedef struct H263EncPacketDesc {
    uint32_t u32Kind;
    uint32_t au32Header[2]; /* first bit highest; mode A has one word; pieces: 0x400 in the first word of the first */
    uint32_t u32Offset;     /* from the start of the stream */
    uint32_t u32Length;
} H263EncPacketDesc;

#define VID_H263_PACKETS_MAX 153

typedef struct VidH263Packets { /* 3,076 bytes, which count in l32Bytes */
    uint32_t u32Count;
    H263EncPacketDesc atPacket[VID_H263_PACKETS_MAX];
    uint32_t au32Reserved[3];
} VidH263Packets;

typedef struct VidEncStatis {
    uint32_t au32Words[8];
} VidEncStatis;

/* ---- Decoder records ----------------------------------------------------------------------------- */

typedef struct VidDecCodecPart {
    uint32_t u32CodecId;
    int32_t l32UserWord;
    int32_t l32MaxWidth; /* the largest picture that may come */
    int32_t l32MaxHeight;
    void* ptExtension;
} VidDecCodecPart;

/* Cuts the decoded picture and fills margins of the output picture. */
typedef struct VidDecCropParam {
    uint32_t u32Type; /* VID_ITEM_DEC_CROP */
    int32_t l32CutTop, l32CutBottom, l32CutLeft, l32CutRight;
    int32_t l32FillTop, l32FillBottom, l32FillLeft, l32FillRight;
    int32_t l32FillY, l32FillU, l32FillV;
} VidDecCropParam;

enum { VID_DECMODE_DIRECT = 1, VID_DECMODE_FILTER = 2 };

/* In direct mode the codec itself writes planar 4:2:0 of the stream's size into the host's buffer, which must have
 * room for the largest picture with both sides rounded up to a multiple of 16. JPEG and MPEG-4 pictures of odd sizes
 * can be had in this mode only: their chroma planes have half the size, rounded down, and V begins behind 5/4 of
 * width * height. */
typedef struct VidDecModeParam {
    int32_t l32Type;
    int32_t l32Value; /* filter: 3 deblocks the decoded pictures, if Open asked for it with VID_YUV_420 output */
} VidDecModeParam;

/* Outside direct mode, an instance that is opened for exactly 640x480 or 800x600 with VID_YUV_420 output softens
 * pictures of these sizes, except those of JPEG. */
typedef struct VidDecParam {
    VidDecCodecPart tCodec;
    uint32_t au32Reserved1[3];
    VidPictureDesc tOutput; /* what the host wants */
    uint32_t u32Reserved2;
    VidDecCropParam* ptCrop;
    uint32_t au32Reserved3[2];
    VidOverlayPart tOverlay;
    uint32_t u32Reserved4;
    VidMotionPart tMotion;
    uint32_t au32Reserved5[2];
    const VidDecModeParam* ptMode;
    uint32_t au32Reserved6[3];
} VidDecParam;

enum {
    VID_DECFLAG_NO_OUTPUT = 0x10,         /* decode, but deliver no picture */
    VID_DECFLAG_DEINTERLACE = 0x20,       /* deinterlace the picture that comes out of this call */
    VID_DECFLAG_FORGET_PARAM_SETS = 0x100 /* the stream starts anew and brings its own; waiting pictures are dropped */
};

/* SVAC: an input is one picture or field, of at most 1 MB (4 MB for sizes above 1920x1088); pictures come out one call
 * late, cut to the size of Open or the latest SetParam. Workers are used only with VID_ITEM_DEC_THREADS. A picture
 * whose last slice is damaged is answered by its error; decoding goes on at once. Pictures, slices and ends of slices
 * that were lost are no error: what they leave open is filled from the picture before. With VID_ITEM_DEC_VALID_MAP,
 * item 402 tells how much of a picture is sound, also of those that were predicted from something lost. Inputs of
 * several pictures make a backlog, since a call answers one; beyond 20 the oldest are dropped, and a call answers
 * ERR_VID_SVACDEC_ALLOC_RECPIC; so it does when an input has more than 128, of which the rest is not decoded. A frame
 * that lacks a field is answered by ERR_VID_SVACDEC_LOST_FIELD, but by 0 when a flush ends it. Workers delay the
 * answers but keep their order; only an input that is too long or does not begin like SVAC is answered ahead of them.
 * With VID_DECFLAG_NO_OUTPUT the picture of the input does not come, but older ones that are due still do if there is a
 * buffer; without one, errors go ahead of them. B pictures are refused. An input of the second generation makes the
 * instance an SVAC2 decoder, for good once that has given a picture; SVAC pictures that were not flushed are lost then,
 * with workers more of them. */

/* H.265: 8-bit 4:2:0. An input is one access unit with start codes, of at most 1 MB (4 MB for sizes above 1920x1088),
 * or parameter sets alone. Each access unit is answered by one picture or one error, the same ones in the same order
 * with any number of workers, but later with more; workers are used only with VID_ITEM_DEC_THREADS. With
 * VID_DECFLAG_NO_OUTPUT it gets no picture, but older ones that are due still come if there is a buffer. A stream may
 * start at any IDR or CRA picture. A picture with missing slices is an error. What refers to it, or to a lost picture,
 * still comes, with a VID_ITEM_DEC_OUT_VALID_AREA of 0 in place of 100; only a loss that leaves no gap in the order
 * counts, as that of a whole group of pictures, goes unnoticed. After a damaged slice, or a picture with nothing to
 * predict from, all are refused up to the next IDR or CRA picture; a stream that is only refreshed little by little
 * does not come back. VID_DECFLAG_FORGET_PARAM_SETS drops the references and what is held back for its order; pictures
 * that are due still come, and the parameter sets stay. Refused by name are RASL, RADL, TSA, STSA and BLA pictures,
 * no_output_of_prior_pics_flag, scaling lists, lossless blocks, PPS extensions, output_flag_present_flag, extra slice
 * header bits, layer sets, more than 20 short-term reference sets, and at Open items 100 and 102 to 104. Slices and
 * parameter sets that follow a whole picture in the same input are passed over without an error. */

/* H.264: an input has at most 1 MB (4 MB for sizes above 1920x1088). A call answers one picture or one error, the same
 * ones in the same order with any number of workers, but later with more; a flush hands out the rest. After a failed
 * picture all are refused with its error up to the next key picture, or an input with VID_DECFLAG_FORGET_PARAM_SETS;
 * one that is shown before the latest key picture fails alone. Key pictures are IDR and I pictures, and the one that
 * ends a gradual refresh. A stream starts at such a picture, too; what comes or is shown before it is passed over. Lost
 * slices and pictures are no error, but filled or left out. With VID_ITEM_DEC_VALID_MAP item 402 tells how much of a
 * picture is sound, also of those predicted from something lost; only a loss that leaves no gap in the frame numbers,
 * as that of a key picture may, goes unnoticed. A frame that lacks a field is answered by ERR_VID_H264DEC_LOST_FIELD,
 * or by 0 when a flush ends it; with the error, only the buffer of direct mode holds it. When a field is lost that
 * nobody refers to, the other one may be joined with one of the next such frame. A picture that is shown before more
 * than two of those that came earlier comes out too late. Parameter sets and messages may be inputs of their own, the
 * slices of a picture may not. Of several pictures in an input one is decoded, rather an IDR picture. Streams with
 * fields may have up to 128, but as a call answers one, those beyond 12 that wait are lost, the oldest first, and
 * ERR_VID_H264DEC_ALLOC_RECPIC tells so now and then. VID_DECFLAG_NO_OUTPUT means the picture of its input: older ones
 * that are due still come if there is a buffer. A flush with it drops all pictures. Those that SetParam has made too
 * large are passed over. Three warnings about missing references go to standard output, each at most once for an
 * instance. */
typedef struct VidDecInput {
    const uint8_t* pu8Stream; /* one access unit; STREAMS.md tells where one begins */
    int32_t l32Length;        /* the H.263 decoder writes back how much it used; behind the last picture a byte may be
                               * left. An input that is empty, or too long (but not in H.264), is answered ahead of
                               * older pictures */
    int32_t l32NoPostProc;    /* not 0: return right after the codec */
    uint32_t u32UserValue;    /* comes back with the picture, but not with an error; give both fields the same */
    uint8_t u8Flush;  /* 1: no data, hand out the next picture still held back; behind the last come errors that are
                       * still owed, then VID_NO_PICTURE */
    uint8_t u8MbInfo; /* 1: fill in ptMbInfo of the output (direct mode, H.264) */
    uint8_t au8Reserved[2];
    uint32_t u32Flags;
} VidDecInput;

typedef struct VidMbInfo { /* a macroblock, in raster order */
    uint8_t u8SliceType;   /* 0 P, 1 B, 2 I */
    uint8_t u8L0Only;      /* 1: predicted from list 0 alone; in B slices only as one 16x16 block */
    int16_t s16MvX;        /* mean motion in whole samples */
    int16_t s16MvY;
} VidMbInfo;

typedef struct VidDecOutput {
    uint8_t* pu8Picture; /* the host's buffer */
    int32_t l32Width;    /* of the decoded picture */
    int32_t l32Height;
    int32_t l32PictureType;
    int32_t l32ImageType; /* VID_IMAGE_FRAME, also for woven fields; 0 from H.263 and MPEG-2 */
    int32_t l32NoPicture; /* not for hosts */
    uint32_t u32UserValue;
    uint8_t u8LastPicture; /* flush: not 0 when nothing is left behind this answer, neither a picture nor an error */
    uint8_t au8Reserved[3];
    VidMbInfo* ptMbInfo; /* one for each macroblock of the coded size, but no more than the largest picture has */
    void* ptItems;       /* output items: VidDecOutItem or VidParamList */
    uint32_t u32Reserved;
} VidDecOutput;

/* MPEG-4, H.263 and MPEG-2 hold no picture back: each comes out of the call that decodes it, and a flush finds none. At
 * Open l32MaxWidth is a multiple of 16 and l32MaxHeight one of 8. Pictures that SetParam has made too large fail. After
 * an error, and where a host joins a stream, pictures are sound again from VID_PICTURE_I on, in MPEG-2 but for the B
 * pictures right behind it; until then they are predicted from what is there, and where a host joins an MPEG-2 stream
 * they do not come. A picture that is lost as a whole is not noticed: the host has to know of it.
 *
 * MPEG-4: an input is one I or P VOP, of any size up to 1920x1088, with the headers in front of it. Headers alone are
 * taken, but answered with ERR_VID_MPEG4DEC_BITSTREAM; a layer that is refused fails every call until the next good
 * layer header. A VOP that is not coded repeats the last picture as VID_PICTURE_SKIPPED. Lost video packets are no
 * error, but for the last of a VOP: their macroblocks stay as they were. Block edges are smoothed where the quantiser
 * is above 10, or above 30 when the low four bits of u32Flags make 3 or more. With VID_DECFLAG_NO_OUTPUT a P VOP
 * answers 0 as well, but what is in the buffer then is not its picture. Nothing is deinterlaced.
 *
 * H.263: I and P pictures up to 1920x1088, baseline or with PLUSPTYPE, and of the optional modes Annex T alone. An
 * input may hold several pictures: the next call goes on behind the l32Length that a good one writes back. 800x608
 * comes out as 800x600. In both formats a damaged picture fails, may be written in part, and is not predicted from.
 *
 * MPEG-2: an input is a frame, or one or both of its fields; headers alone and a first field answer VID_NO_PICTURE, and
 * so do P and B pictures whose references have not come, such as the first B pictures after a seek. A flush announces
 * one. Streams without I pictures, which are refreshed little by little, are shown once every place has been refreshed
 * twice; a flush starts that anew. Pictures come in decoding order: a host shows those of the type VID_PICTURE_MPEG2_B
 * at once, and every other when the next I or P picture has come. What a picture has lost is filled from the last one,
 * or from its other field, and the call answers ERR_VID_MPEG2DEC_INVALID_MACADDRESS_INCREMENT. In direct mode the
 * host's buffer then holds the filled picture, and the record its size and type, so that a host may show it. A lost
 * second field is noticed when the next picture comes, also behind a seek, but not by a flush. MPEG-1, scalable streams
 * and sizes that are no multiple of 16 are refused: streams of 1080 lines must announce 1088. 4:2:2 and 4:4:4 come out
 * as 4:2:0, but need a largest picture of 4/3 and of twice their own area.
 *
 * H.263 and MPEG-2 read no flags. */

/* JPEG: an input is one baseline file of three components, 4:2:0 or 4:2:2 (luma sampled 2x1); both come out as 4:2:0.
 * Progressive, grey and 4:4:4 files are refused. The first field of a Motion-JPEG picture answers VID_NO_PICTURE; the
 * second completes it, in direct mode in the same buffer, and without the first one answers VID_NO_PICTURE too. A
 * damaged picture fails and may be written in part. */

/* SVAC2: an input is one access unit with start codes, of at most 1 MB (2 MB when the largest picture, rounded up to
 * 128, exceeds 1920 x 1088). Pictures and errors come in decoding order, one a call, with workers some calls late; the
 * flush brings the rest. A picture whose data is damaged is an error, or still comes where it could be read, and so do
 * those that refer to it, or that follow a lost picture to which none refers: item 402 says 0 for all of these and 100
 * for sound pictures. After an error in a header or a missing reference every input fails until the next key picture,
 * or one with VID_DECFLAG_FORGET_PARAM_SETS. That flag forgets only the references: waiting pictures still come.
 * VID_DECFLAG_NO_OUTPUT works as with SVAC. On-screen text is drawn into the pictures, with a font from
 * /usr/share/fonts or /usr/local/share/fonts; without one there is no text. Where files or memory had run out, it comes
 * back at a later key picture. Nothing is decrypted or authenticated. Of several pictures in one input only the last is
 * decoded; it is an error when it needs the others. */

typedef struct VidDecStatis {
    uint32_t au32Words[6];
} VidDecStatis;

/* ---- The eighteen functions ------------------------------------------------------------------------ */

/* SetParam takes a whole record, with sizes up to those of Open: a host keeps its own, and passes a changed copy. After
 * a refusal the instance goes on as before, but when another codec or size could not be opened it has no codec until
 * the next SetParam that succeeds: a decoder then answers a flush with VID_NO_PICTURE and all else with an error.
 * GetStatus is for looking. It fills in what the codec works with, such as padded sizes and no capture rate, which most
 * encoders refuse from SetParam. The MPEG-2 encoder leaves its part as it is; H.265 and SVAC2 answer an error. In
 * direct mode a decoder tells about the codec alone and answers an error. What the record points to is the host's; only
 * ptCrop and an encoder's ptParam of motion detection are filled in. GetStatis answers zeros. Debug passes text
 * commands to a codec or an image module. */
typedef struct VideoUnitEncoder VideoUnitEncoder;
typedef struct VideoUnitDecoder VideoUnitDecoder;

ORV_API uint32_t VideoUnitEncoderOpen(VideoUnitEncoder** handle, VidEncParam* param);
ORV_API uint32_t VideoUnitEncoderProcess(VideoUnitEncoder* handle, const VidEncInput* input, VidEncOutput* output);
ORV_API uint32_t VideoUnitEncoderSetParam(VideoUnitEncoder* handle, VidEncParam* param);
ORV_API uint32_t VideoUnitEncoderGetStatus(VideoUnitEncoder* handle, VidEncParam* param);
ORV_API uint32_t VideoUnitEncoderGetStatis(VideoUnitEncoder* handle, VidEncStatis* statis);
ORV_API uint32_t VideoUnitEncoderDebug(VideoUnitEncoder* handle, const char* command);
ORV_API uint32_t VideoUnitEncoderClose(VideoUnitEncoder* handle);
/* The handle is not read and may be null; the buffer of a version text must hold at least 100 bytes. */
ORV_API uint32_t VideoUnitEncoderAnalyzeErrorCode(const VideoUnitEncoder* handle, uint32_t code, int32_t length,
                                                  char* buffer);
ORV_API uint32_t VideoUnitEncoderGetVersion(char* buffer, int32_t length, int32_t* textLength, uint32_t codecId);

ORV_API uint32_t VideoUnitDecoderOpen(VideoUnitDecoder** handle, VidDecParam* param);
ORV_API uint32_t VideoUnitDecoderProcess(VideoUnitDecoder* handle, VidDecInput* input, VidDecOutput* output);
ORV_API uint32_t VideoUnitDecoderSetParam(VideoUnitDecoder* handle, VidDecParam* param);
ORV_API uint32_t VideoUnitDecoderGetStatus(VideoUnitDecoder* handle, VidDecParam* param);
ORV_API uint32_t VideoUnitDecoderGetStatis(VideoUnitDecoder* handle, VidDecStatis* statis);
ORV_API uint32_t VideoUnitDecoderDebug(VideoUnitDecoder* handle, const char* command);
ORV_API uint32_t VideoUnitDecoderClose(VideoUnitDecoder* handle);
ORV_API uint32_t VideoUnitDecoderAnalyzeErrorCode(const VideoUnitDecoder* handle, uint32_t code, int32_t length,
                                                  char* buffer);
ORV_API uint32_t VideoUnitDecoderGetVersion(char* buffer, int32_t length, int32_t* textLength, uint32_t codecId);

#ifdef __cplusplus
}
#endif

#endif
