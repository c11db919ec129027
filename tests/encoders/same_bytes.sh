#!/usr/bin/env bash
# same_bytes.sh COMMAND...: every command runs a build of encoders_test, at every processor level.
# All must write the same streams.
set -euo pipefail
sums=$(for command in "$@"; do
    for level in portable sse2 ssse3 ""; do
        ORV_TEST_CPU=$level $command --gtest_filter='*RepeatThemselves*' | grep '^sum of ' || exit 1
    done
done | sort -u)
echo "$sums"
different=$(cut -d: -f1 <<<"$sums" | uniq -d)
[ -z "$different" ] || { echo "differs: $different"; exit 1; }
