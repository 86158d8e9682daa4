# Shared by the commands of this project: installs what is missing and builds. Everything it says goes to stderr.

root=$(cd "$(dirname "${BASH_SOURCE[0]}")/../.." && pwd)
python=/usr/bin/python3
call=("$0" "$@")
with_server=($python "$root/tests/support/server.py")
no_cluster=/etc/postgresql-common/createcluster.d/none-for-tests.conf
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

# install_packages PACKAGE...: asks apt-get only when one of them is missing, or when a power failure has left the machine as it is
# while they are installed.
install_packages() {
    are_installed "$@" && [[ ! -e $no_cluster ]] && return
    if ! as_root true; then
        echo "Only root may install what is missing. Run this as root or with sudo, or install: $*" >&2
        return 1
    fi
    # Whatever ends this script, it stays until everything is back in its place.
    trap 'exit 130' INT
    trap 'exit 143' TERM HUP
    as_root bash -c "$(declare -p no_cluster; declare -f install_as_root); install_as_root \"\$@\"" install "$@" >&2
    local status=$?
    trap - INT TERM HUP
    return $status
}

# Debian starts a server of its own with some packages. Nobody asked for one, so it is told not to. One process of root does all
# of this, and another one that comes meanwhile waits: each finds the machine as it was, and leaves it so.
install_as_root() {
    local policy=/usr/sbin/policy-rc.d lock ours
    exec {lock}</var/lib/dpkg
    flock --nonblock $lock || { echo "Waiting for somebody else who installs packages" && flock $lock; }
    ours=$'#!/bin/sh\n# There while the packages of a driver for PostgreSQL are installed.\nexit 101'
    if [[ -e $policy && $(<$policy) != "$ours" ]]; then policy=; fi  # One of ours is left when the power has failed.
    trap "trap '' INT TERM HUP; rm -f $policy $no_cluster" EXIT  # also when somebody is impatient
    trap 'exit 130' INT TERM HUP
    [[ ! $policy ]] || { echo "$ours" >$policy && chmod 755 $policy; }
    mkdir -p ${no_cluster%/*} && echo 'create_main_cluster = false' >$no_cluster
    call_apt() {
        local errors
        until { errors=$(LC_ALL=C DEBIAN_FRONTEND=noninteractive apt-get -qy "$@" 2>&1 >&3); } 3>&1; do
            local status=$?
            echo "$errors"
            [[ $errors == *"Could not get lock"* ]] || return $status
            sleep 10  # A new machine is often busy with its updates.
        done
    }
    call_apt update && call_apt install --no-upgrade --no-install-recommends "$@"
}

# With sudo, only installing needs root. What is built and run belongs to whoever called, who may come without sudo next time.
leave_sudo() {
    ((EUID == 0 && ${SUDO_UID:-0} != 0)) && [[ $(stat -c %u "$root") == "$SUDO_UID" ]] || return 0
    exec setpriv --reuid "$SUDO_UID" --regid "$SUDO_GID" --init-groups \
        env -u SUDO_UID HOME="$(getent passwd "$SUDO_UID" | cut -d: -f6)" USER="$SUDO_USER" LOGNAME="$SUDO_USER" "${call[@]}"
}

# build FOLDER TARGET CMAKE_ARGUMENT...: configures and builds; says nothing when there is nothing to do.
build() {
    leave_sudo
    if [[ $(find "$root/build" ! -type l ! -writable -print -quit 2>/dev/null) ]]; then
        echo "Another user has built here. To make it yours: sudo chown -R $(id -un) '$root/build'" >&2
        return 1
    fi
    (flock 9 && build_alone "$@") 9<"$root"  # one at a time
}

build_alone() {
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
