#!/usr/bin/env bash
# Installs the engine from a build folder and builds a program against the copy, once as a CMake project and once with
# pkg-config alone.
set -euo pipefail
build=$1
examples=$(cd "$(dirname "$0")/../examples" && pwd)
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

cmake --install "$build" --prefix "$folder/installed" >/dev/null

cmake -S "$examples" -B "$folder/cmake" -G Ninja -DCMAKE_PREFIX_PATH="$folder/installed"
cmake --build "$folder/cmake"
"$folder/cmake/host"
"$folder/cmake/edit" "$folder/session"
"$folder/cmake/script"

export PKG_CONFIG_PATH=$(dirname "$(find "$folder/installed" -name vtbackend.pc)")
libraries=$(pkg-config --variable=libdir vtbackend)
c++ "$examples/host.cpp" -Wall -Werror $(pkg-config --cflags --libs vtbackend) -o "$folder/host"
LD_LIBRARY_PATH=$libraries "$folder/host"
