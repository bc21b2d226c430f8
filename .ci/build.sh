# For test.sh, demo.sh and .ci/run: what a fresh Debian 12 needs to build the engine, and the build.

packages=(g++ cmake ninja-build ccache pkg-config
    libboost1.81-dev libboost-thread1.81-dev nlohmann-json3-dev libpugixml-dev libhwy-dev libkissfft-dev libsoxr-dev libebur128-dev libopenblas-serial-dev libcurl4-openssl-dev portaudio19-dev duktape-dev libgtest-dev libgmock-dev)

install_packages() {
    local package missing=() as_root=()
    for package in "${packages[@]}"; do
        [[ $(dpkg-query -W -f '${db:Status-Status}' "$package" 2>/dev/null) == installed ]] || missing+=("$package")
    done
    ((${#missing[@]})) || return 0
    ((EUID == 0)) || as_root=(sudo)
    "${as_root[@]}" apt-get update
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends "${missing[@]}"
}

# build PRESET [TARGET...]
build() {
    local preset=$1
    shift
    cmake --preset "$preset"
    cmake --build --preset "$preset" ${@:+--target "$@"}
}
