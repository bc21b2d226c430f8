#!/usr/bin/env bash
# Builds the engine and edits a recording with it: ./demo.sh [file.wav]. Without a file it makes one. Needs a Debian 12
# with bash and git; installs the rest.
set -euo pipefail
recording=${1:+$(realpath -e -- "$1")}
cd "$(dirname "$0")"
source .ci/build.sh

install_packages
build check edit
build/check/examples/edit "$PWD/build/demo" ${recording:+"$recording"}
