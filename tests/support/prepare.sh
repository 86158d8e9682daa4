# Shared by the commands of this project: installs what is missing and builds. Everything it says goes to stderr.

root=$(cd "$(dirname "${BASH_SOURCE[0]}")/../.." && pwd)
python=/usr/bin/python3
with_server=($python "$root/tests/support/server.py")
build_packages=(ccache cmake g++ libfmt-dev libgtest-dev ninja-build openssl postgresql python3-dev)

export PATH  # In an empty environment only the shell has one, and cmake does not find itself.
export CCACHE_NOHASHDIR=true  # The build folders differ only in their names and share what they compile.

as_root() {
    if ((EUID == 0)); then "$@"; else sudo "$@"; fi
}

are_installed() {
    local installed
    installed=$(dpkg-query -W -f '${db:Status-Status}\n' "$@" 2>/dev/null | grep -cx installed)
    ((installed >= $#))
}

# install_packages PACKAGE...: asks apt-get only when one of them is missing.
install_packages() {
    are_installed "$@" && return
    if ! as_root true; then
        echo "Only root may install what is missing. Run this as root or with sudo, or install: $*" >&2
        return 1
    fi

    # Debian starts a server of its own with some packages. Nobody asked for one, so it is told not to.
    local policy=/usr/sbin/policy-rc.d
    if [[ -e $policy ]]; then policy=; else printf '#!/bin/sh\nexit 101\n' | as_root install -m 755 /dev/stdin $policy; fi
    local folder=/etc/postgresql-common/createcluster.d
    as_root mkdir -p $folder
    echo 'create_main_cluster = false' | as_root tee $folder/no-cluster.conf >/dev/null
    as_root apt-get update -q >&2 &&
        as_root env DEBIAN_FRONTEND=noninteractive apt-get install -qy --no-upgrade --no-install-recommends "$@" >&2
    local status=$?
    as_root rm $folder/no-cluster.conf $policy
    return $status
}

# build FOLDER TARGET CMAKE_ARGUMENT...: configures and builds; says nothing when there is nothing to do.
build() {
    local folder=$1 target=$2
    local done=$folder/built-$target
    shift 2
    if [[ -f $folder/CMakeCache.txt ]]; then  # CMake refuses the build folder of a clone that was moved or copied.
        [[ $(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$folder/CMakeCache.txt") -ef $root ]] || rm -r "$folder"
    fi
    if [[ -f $done && $(<"$done") == "$*" ]]; then
        ninja -C "$folder" "$target" | grep --line-buffered -v -e '^ninja: [En]' -e 'Re-checking globbed' >&2
        return "${PIPESTATUS[0]}"
    fi
    cmake -S "$root" -B "$folder" -G Ninja -DPython3_EXECUTABLE=$python "$@" >&2 &&
        ninja -C "$folder" "$target" >&2 &&
        echo "$*" >"$done"
}
