#!/usr/bin/env bash
# Installs the engine from a build folder, and builds and runs programs against the copy: the examples as a CMake project,
# and the one in the README with pkg-config alone.
set -euo pipefail
build=$1
examples=$(cd "$(dirname "$0")/../examples" && pwd)
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

cmake --install "$build" --prefix "$folder/installed" >/dev/null

# Whatever an installed header includes is installed too.
cd "$folder/installed/include"
grep -rhoE '^#include "vtbackend/[^"]+' vtbackend | cut -d'"' -f2 | sort -u | xargs ls >/dev/null

# Who derives from an operation includes its header and no other, and may compile as strictly as he likes.
for header in vtbackend/AsyncOperations/{,*/,*/*/}*Operation.h; do
  name=$(basename "$header" .h)
  printf '#include "%s"\nstruct Own : vtb::%s { ~Own() override; };\nOwn::~Own() {}\n' "$header" "$name" >"$folder/$name.cpp"
done
find "$folder" -maxdepth 1 -name '*.cpp' -print0 | xargs -0 -n1 -P4 c++ -std=c++20 -Wall -Wextra -Werror -fsyntax-only -I.

cmake -S "$examples" -B "$folder/cmake" -G Ninja -DCMAKE_PREFIX_PATH="$folder/installed"
cmake --build "$folder/cmake"
cd "$folder"
cmake/demo .
cmake/open-and-save take.wav cut.wav
cmake/mixdown cut.wav song.wav mix.wav
cmake/podcast take.wav song.wav episode.wav
cmake/duck song.wav take.wav ducked.wav
cmake/analysis mix.wav
cmake/script

# The program in the README
sed -n '/^```cpp/,/^```/{//!p}' "$examples/../README.md" >readme.cpp
export PKG_CONFIG_PATH=$(dirname "$(find installed -name vtbackend.pc)")
c++ readme.cpp -Wall -Werror $(pkg-config --cflags --libs vtbackend) -o readme
LD_LIBRARY_PATH=$(pkg-config --variable=libdir vtbackend) ./readme take.wav

# A program with a copy of its own of what the library uses inside would take its place.
library=$(find installed -name libvtbackend.so)
if nm -DC --defined-only "$library" | grep -E ' (kissfft|nlohmann|pugi)'; then exit 1; fi
