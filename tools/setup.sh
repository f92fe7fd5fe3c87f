# Sourced by ./test, ./run and .ci/run: installs what a fresh Debian 12 lacks, and configures builds.

packages="git cmake ninja-build clang-format ccache valgrind libc6-dbg:i386 g++-multilib
  libpugixml-dev:i386 libgtest-dev:i386 libgmock-dev:i386 libbenchmark-dev:i386"

# dpkg names installed packages of the machine's own architecture without a suffix.
missing_packages() {
  local package
  for package in "$@"; do
    dpkg-query -W -f='${Status}\n' "$package" 2>/dev/null | grep -q 'install ok installed' ||
      echo "$package"
  done
}

# shellcheck disable=SC2086
install_packages() {
  local missing as_root=""
  missing=$(missing_packages "$@")
  [ -n "$missing" ] || return 0
  [ "$(id -u)" = 0 ] || as_root=sudo
  if ! $as_root true; then
    echo "Packages are missing that only the administrator can install:" $missing >&2
    exit 1
  fi
  echo "Installing:" $missing
  $as_root dpkg --add-architecture i386
  $as_root apt-get update -qq
  $as_root env DEBIAN_FRONTEND=noninteractive \
    apt-get install -y -qq --no-install-recommends $missing >/dev/null
}

# Each compilation reads the compiled standard headers; ccache need not look at them each time.
export CCACHE_INODECACHE=1

# configure_build FOLDER [CMAKE ARGUMENTS]
configure_build() {
  local folder=$1
  shift
  cmake -S . -B "$folder" -G Ninja "-DCMAKE_CROSSCOMPILING_EMULATOR=${emulator// /;}" "$@" >/dev/null
}

# shellcheck disable=SC2086
install_packages $packages

# What stands in front of a 32-bit program: nothing, or an emulator where the kernel can't start it.
# ROZ_EMULATE=1 takes the emulator on every machine. The sanitizers need its memory to end where
# theirs does, so that little room is left for freed memory that they hold back; their search for
# leaks doesn't end there. Forked programs can't start threads in it.
emulator=""
if [ "${ROZ_EMULATE:-0}" = 1 ] || ! /lib/ld-linux.so.2 --version >/dev/null 2>&1; then
  install_packages qemu-user
  emulator="qemu-i386 -R 0xbffff000"
  export ASAN_OPTIONS=detect_leaks=0:quarantine_size_mb=16 GTEST_FILTER=-*InAForkedProcess
fi
