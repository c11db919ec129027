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

cp "$streams/h264/02-p-cavlc.264" moving.264
cp "$streams/jpeg/01-420.jpg" still.jpg
refuse moving.264 moving.y4m moving.264              # no such encoder
refuse still.jpg --picture 1000 moving.264 still.jpg # fewer pictures
refuse moving.y4m --size 64x48 moving.y4m moving.y4m # nothing that scales

convert moving.y4m moving.y4m # onto itself
convert --sums moving.y4m | cmp - "$streams/h264/02-p-cavlc.md5"
convert --size 64x48 still.jpg still.jpg
convert still.jpg still.yuv
[ "$(stat -c %s still.yuv)" = $((64 * 48 * 3 / 2)) ] || fail "not scaled"
[ "$(ls | wc -w)" = 4 ] || fail "left behind: $(ls)"
