#!/usr/bin/env bash
# Builds the engine and shows it at work in a small host program. Needs a Debian 12 with bash and git; installs the rest.
set -euo pipefail
cd "$(dirname "$0")"
source .ci/build.sh

install_packages
build check host
build/check/examples/host "$@"
