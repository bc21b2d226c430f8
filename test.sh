#!/usr/bin/env bash
# Builds the engine and runs all its tests. Needs a Debian 12 with bash and git; installs the rest.
set -euo pipefail
cd "$(dirname "$0")"
source .ci/build.sh

install_packages
build check
ctest --preset check "$@"
