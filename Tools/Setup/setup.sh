# Sourced by ./run and ./test: installs what is missing and builds. Expects $root to be the repository's folder.

deps=$root/.deps
build=$root/build

say() { printf '%s\n' "$*" >&2; }
die() { say "Error: $*"; exit 1; }

install_packages() {
    local wanted missing as_root=()
    wanted=$(sed 's/#.*//' "$root/Tools/Setup/packages.txt" | xargs -n1 | sort -u)
    missing=$(comm -23 <(echo "$wanted") <(dpkg-query -Wf '${db:Status-Status} ${Package}\n' |
        sed -n 's/^installed //p' | sort -u) | xargs)
    [ -n "$missing" ] || return 0

    if [ "$(id -u)" = 0 ]; then
        say "Installing: $missing"
    else
        say "Installing with sudo, which may ask for your password: $missing"
        as_root=(sudo)
    fi
    "${as_root[@]}" apt-get update -qq >&2
    # shellcheck disable=SC2086
    "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing >&2
}

debian_mirror() {
    apt-get indextargets --format '$(REPO_URI) $(LABEL)' | awk '$2 == "Debian" && NF == 2 { print $1; exit }'
}

# unpack_from_suite SUITE PACKAGE: unpacks a package of another Debian suite into .deps/. apt gets a source list and
# state of its own for this, so the machine's sources and installed packages stay as they are.
unpack_from_suite() {
    local suite=$1 package=$2 state=$deps/apt/$1 mirror
    [ -e "$deps/unpacked/$package" ] && return 0
    say "Unpacking $package from Debian $suite into .deps/"

    mirror=$(debian_mirror)
    [ -n "$mirror" ] || die "No Debian mirror is known. Run 'apt-get update' as root and try again."
    mkdir -p "$state/lists/partial" "$state/cache" "$state/download" "$deps/unpacked"
    echo "deb [signed-by=/usr/share/keyrings/debian-archive-keyring.gpg] $mirror $suite main" >"$state/sources.list"
    # Signatures are checked, but not the index's date: that of a rolling suite expires within days on a lagging mirror.
    local apt=(apt-get -qq -o "Dir::Etc::SourceList=$state/sources.list" -o Dir::Etc::SourceParts=/dev/null
        -o "Dir::State::Lists=$state/lists" -o "Dir::Cache=$state/cache" -o Dir::State::status=/dev/null
        -o Acquire::Languages=none -o "APT::Sandbox::User=$(id -un)" -o APT::Update::Error-Mode=any
        -o Acquire::Check-Valid-Until=false)
    "${apt[@]}" update >&2
    (cd "$state/download" && "${apt[@]}" download "$package" >&2 && dpkg -x "$package"_*.deb "$deps")
    touch "$deps/unpacked/$package"
}

# Debian 12's own software Vulkan driver is too old for the renderer.
find_software_driver() {
    [ -e "$deps/lavapipe.json" ] && return 0
    local library=libvulkan_lvp.so
    if dpkg --compare-versions "$(dpkg-query -Wf '${Version}' mesa-vulkan-drivers)" lt 25; then
        unpack_from_suite bookworm-backports mesa-vulkan-drivers
        library=./usr/lib/x86_64-linux-gnu/$library
    fi
    mkdir -p "$deps"
    printf '{"file_format_version": "1.0.0", "ICD": {"library_path": "%s", "api_version": "1.3.0"}}\n' \
        "$library" >"$deps/lavapipe.json"
}

set_up() {
    command -v dpkg-query >/dev/null || die "Set-up needs Debian. Elsewhere, see Tools/Setup/packages.txt."
    install_packages
    [ -e /usr/include/sol/sol.hpp ] || unpack_from_suite forky sol2-dev
    [ -e /usr/include/vk_mem_alloc.h ] || unpack_from_suite trixie libvulkan-memory-allocator-dev
    [ -e /usr/include/nanosvg/nanosvg.h ] || unpack_from_suite trixie libnanosvg-dev
    find_software_driver
    rm -rf "$deps/apt"
}

# build_targets [TARGET...]: builds the release preset. Silent when there is nothing to do. A build that came with a copied
# or renamed checkout knows the sources by their old path, so it is made anew.
build_targets() {
    local home
    home=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$build/CMakeCache.txt" 2>/dev/null) || true
    [ -z "$home" ] || [ "$home" -ef "$root" ] || rm -rf "$build"
    [ -e "$build/build.ninja" ] || (cd "$root" && cmake --preset release >&2)
    ninja -C "$build" "$@" | { grep --line-buffered -vE '^ninja: (Entering|no work)|Re-checking globbed' || true; } >&2
}
