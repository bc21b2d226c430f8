#!/usr/bin/env bash
# includes-go-down.sh ROOM...: the folders of vtbackend/ from the bottom up. A file includes what its own room has, or one
# below it, so that whoever opens it knows where to look for what it uses, and where for those who use it. Tests are free.
set -euo pipefail
cd "$(dirname "$0")/.."
grep -rE '^#include "vtbackend/' vtbackend --include='*.h' --include='*.cpp' --exclude='*.test.cpp' |
    awk -F'[:"]' -v rooms="$*" '
        function get_floor(path,    i) {
            for (i = 1; i <= count; ++i)
                if (index(path, "vtbackend/" name[i] "/") == 1) return i
            return count + 1
        }
        BEGIN { count = split(rooms, name, " ") }
        get_floor($3) > get_floor($1) { print $1 " includes " $3 ", which is above it"; status = 1 }
        END { exit status }'
