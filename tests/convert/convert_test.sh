#!/usr/bin/env bash
# convert_test.sh ORVCONVERT STREAMS [EMULATOR...]
set -euo pipefail
program=$1 streams=$2
shift 2
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cd "$work"
convert() { "${emulator[@]}" "$program" "$@"; }
emulator=("$@")
fail() { echo "$1"; exit 1; }

# Whatever cannot be done leaves the files alone, and no others behind.
refuse() {
    cp "$1" before
    if convert "${@:2}" 2>message; then fail "did not refuse: ${*:2}"; fi
    cmp before "$1" || fail "damaged $1: ${*:2}"
    rm before message
}

convert --sums "$streams/jpeg/01-420.jpg" | cmp - "$streams/jpeg/01-420.md5"
convert "$streams/h264/02-p-cavlc.264" moving.y4m
convert --sums moving.y4m | cmp - "$streams/h264/02-p-cavlc.md5"

# The same JPEG picture, told to be 351x287: the chroma planes of a file are rounded up, which encoders don't take.
cp "$streams/jpeg/01-420.jpg" odd.jpg
chmod u+w odd.jpg
header=$(LC_ALL=C grep -obUaP '\xFF\xC0' odd.jpg | head -n 1 | cut -d: -f1)
printf '\x01\x1F\x01\x5F' | dd of=odd.jpg bs=1 seek=$((header + 5)) conv=notrunc status=none
convert odd.jpg odd.yuv
convert "$streams/jpeg/01-420.jpg" even.yuv
[ "$(stat -c %s odd.yuv)" = $((351 * 287 + 2 * 176 * 144)) ] || fail "odd size"
cmp -n 175 -i $((351 * 287 + 176 * 144)):$((352 * 288 * 5 / 4)) odd.yuv even.yuv # first line of V
if convert odd.jpg odd.264 2>message; then fail "an odd size passes"; fi
rm odd.jpg odd.yuv even.yuv message

cp "$streams/h264/02-p-cavlc.264" moving.264
cp "$streams/jpeg/01-420.jpg" still.jpg
refuse moving.264 --quality 5 moving.y4m moving.264  # an option without effect
refuse still.jpg --picture 1000 moving.264 still.jpg # fewer pictures
refuse moving.y4m --size 64x48 moving.y4m moving.y4m # nothing that scales

# With threads the pictures are read ahead: all of them, in order, and a cut one is still told.
convert --qp 30 --threads 2 moving.y4m ahead.264
ln -s /dev/stdin pipe.y4m
cat moving.y4m | convert --qp 30 --threads 2 pipe.y4m piped.264
cmp ahead.264 piped.264
head -c -1 moving.y4m >cut.y4m
refuse ahead.264 --threads 2 cut.y4m ahead.264
rm ahead.264 piped.264 pipe.y4m cut.y4m

# Pipes and devices are written as they are, also behind a link, and whatever cannot be written is told.
mkfifo pipe
ln -s pipe link.yuv
timeout 60 cat pipe >piped.yuv &
convert "$streams/jpeg/01-420.jpg" link.yuv
wait $!
[ -p pipe ] || fail "the pipe is gone"
[ "$(stat -c %s piped.yuv)" = $((352 * 288 * 3 / 2)) ] || fail "not all went into the pipe"
if convert --sums still.jpg >/dev/full 2>message; then fail "a full disk passes"; fi
rm pipe link.yuv piped.yuv message

# Motion-JPEG: one file behind another, with a gap. The last has a thumbnail.
(cat still.jpg; printf '\0\0'; cat still.jpg) >motion.jpg
(head -c 2 still.jpg; printf '\xFF\xE1\0\6\xFF\xD8\xFF\xD9'; tail -c +3 still.jpg) >>motion.jpg
[ "$(convert --sums motion.jpg | sort | uniq -c | wc -l)" = 1 ] || fail "not the same picture"
[ "$(convert --sums motion.jpg | wc -l)" = 3 ] || fail "not every picture"
refuse motion.jpg motion.jpg motion.jpg # all but one would be lost
refuse motion.jpg --picture 3 motion.jpg motion.jpg
rm motion.jpg

# A photo is one picture, though thumbnails lie in front of it and others that it lists ("MPF") behind.
(head -c 2 still.jpg; printf '\xFF\xE1\0\6\xFF\xD9\xFF\xD8\xFF\xE2\0\6MPF\0'; tail -c +3 still.jpg; cat still.jpg) >photo.jpg
convert --sums photo.jpg | cmp - "$streams/jpeg/01-420.md5"
rm photo.jpg

# A damaged file is not replaced by what could be read of it.
dd if=/dev/zero of=moving.264 bs=1 count=300 seek=$(($(stat -c %s moving.264) / 2)) conv=notrunc status=none
refuse moving.264 moving.264 moving.264
cp "$streams/h264/02-p-cavlc.264" moving.264

convert moving.y4m moving.y4m # onto itself
convert --sums moving.y4m | cmp - "$streams/h264/02-p-cavlc.md5"
ln -s still.jpg link.jpg
convert --size 64x48 link.jpg link.jpg
[ -L link.jpg ] || fail "the link is gone"
rm link.jpg
convert still.jpg still.yuv
[ "$(stat -c %s still.yuv)" = $((64 * 48 * 3 / 2)) ] || fail "not scaled"
[ "$(ls | wc -w)" = 4 ] || fail "left behind: $(ls)"
