#!/usr/bin/env bash
# install_test.sh SOURCE_DIR BUILD_DIR COMPILER
set -euo pipefail
source=$1 build=$2 compiler=$3
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT

# A prefix that the build does not know.
cmake --install "$build" --prefix "$work/prefix" >/dev/null
"$work/prefix/bin/orvconvert" --help >/dev/null
library=$(dirname "$(find "$work/prefix" -name 'liborvcodec.so')")
sed -n '/^```c$/,/^```$/p' "$source/README.md" | sed '1d;$d' >"$work/program.c"

expected="50 pictures of 1280 x 720"
export PKG_CONFIG_LIBDIR=$library/pkgconfig LD_LIBRARY_PATH=$library # so no other package is found, FreeType's neither
"$compiler" -std=c99 -Wall -Wextra -Werror -pedantic -o "$work/program" "$work/program.c" $(pkg-config --cflags --libs orvcodec)
"$work/program" | grep -F "$expected"

cat >"$work/CMakeLists.txt" <<END
cmake_minimum_required(VERSION 3.25)
project(host LANGUAGES C)
find_package(orvcodec 1.0 REQUIRED)
add_executable(host program.c)
target_link_libraries(host orvcodec)
END
cmake -S "$work" -B "$work/build" -DCMAKE_PREFIX_PATH="$work/prefix" >/dev/null
cmake --build "$work/build" >/dev/null
"$work/build/host" | grep -F "$expected"

exported=$(nm -D --defined-only "$library/liborvcodec.so" | grep -c ' T VideoUnit')
all=$(nm -D --defined-only "$library/liborvcodec.so" | wc -l)
[ "$exported" = 18 ] && [ "$all" = 18 ] || { echo "exports $all names, $exported of them functions; 18 expected"; exit 1; }
