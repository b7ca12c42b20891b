# Sourced by ./run, ./check and tools/measure: installs what this machine lacks and builds a folder. The caller may name
# more programs to install (programs) and what to build in place of everything (targets).
set -eu
cd "$(dirname "$0")"
[ -e CMakeLists.txt ] || cd ..

install_missing() {
  missing=""
  command -v cmake >/dev/null || missing="$missing cmake"
  command -v ninja >/dev/null || missing="$missing ninja-build"
  echo 'int main(){}' | g++ -m32 -x c++ - -o /dev/null 2>/dev/null || missing="$missing g++ g++-multilib"
  [ -e /usr/src/googletest/googletest/src/gtest-all.cc ] || missing="$missing googletest"
  for program in ${programs:-}; do command -v "$program" >/dev/null || missing="$missing $program"; done
  [ -z "$missing" ] && return
  as_root=""
  [ "$(id -u)" = 0 ] || as_root=sudo
  $as_root apt-get update -qq
  # shellcheck disable=SC2086
  DEBIAN_FRONTEND=noninteractive $as_root apt-get install -y -qq --no-install-recommends $missing >/dev/null
}

# build FOLDER [cmake options]
build() {
  folder=$1
  shift
  cmake -S . -B "$folder" -G Ninja "$@" >"$folder.log" 2>&1 || { cat "$folder.log"; exit 1; }
  # shellcheck disable=SC2086
  ninja -C "$folder" ${targets:-} >"$folder.log" 2>&1 || { cat "$folder.log"; exit 1; }
}

install_missing
mkdir -p build
