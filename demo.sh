#!/usr/bin/env bash
# Builds the engine and makes a song with it: from a recording to a mixdown, with a picture of how it came about. Plays it
# where there is a sound device. Needs a Debian 12 with bash and git; installs the rest.
set -euo pipefail
cd "$(dirname "$0")"
source .ci/build.sh

install_packages
build check demo play
build/check/examples/demo "$PWD/build/demo"
# Sound systems write pages about devices that they don't find.
build/check/examples/play build/demo/song.wav 2>/dev/null || echo "It can't be played here: is there a sound device?"
