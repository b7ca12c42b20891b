# Sourced by ./run, ./check and tools/measure: installs what this machine lacks and builds a folder. The caller may name
# more programs to install (programs) and what to build in place of everything (targets).
set -eu
started=$PWD
cd "$(dirname "$0")"
[ -e CMakeLists.txt ] || cd ..
[ -e CMakeLists.txt ] || cd "$started"  # a script from elsewhere, started in the project

say() { echo "$*" >&2; }
give_up() {
  say "$*"
  exit 1
}

as_root() {
  if [ "$(id -u)" = 0 ]; then "$@"; else sudo "$@"; fi
}

install() {
  command -v apt-get >/dev/null || give_up "These packages are missing: $*. Please install them."
  say "installing $*"
  as_root apt-get update -qq || say "the lists of packages may be old"
  as_root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "$@" >/dev/null ||
    give_up "These packages are missing, and can't be installed: $*. Is there a network?"
}

install_missing() {
  missing=""
  command -v cmake >/dev/null || missing="$missing cmake"
  command -v ninja >/dev/null || missing="$missing ninja-build"
  echo 'int main(){}' | g++ -m32 -x c++ - -o /dev/null 2>/dev/null || missing="$missing g++ g++-multilib"
  [ -e /usr/src/googletest/googletest/src/gtest-all.cc ] || missing="$missing googletest"
  [ -e /usr/include/stb/stb_image_write.h ] || missing="$missing libstb-dev"
  [ -e /usr/share/fonts/truetype/dejavu/DejaVuSans.ttf ] || missing="$missing fonts-dejavu-core"
  for program in ${programs:-}; do command -v "$program" >/dev/null || missing="$missing $program"; done
  # shellcheck disable=SC2086
  [ -z "$missing" ] || install $missing
}

# Some kernels run 64-bit programs only. There an emulator takes the others, without anybody having to call it.
emulate_i386() {
  say "this kernel runs 64-bit programs only: an emulator takes the others"
  emulator=$(command -v qemu-i386) && "$emulator" --version | grep -q 'version [1-7]\.' && emulator=""
  [ "$emulator" ] || install_emulator || give_up "The emulator qemu-i386 can't be installed. Is there a network?"
  kinds=/proc/sys/fs/binfmt_misc
  [ -e $kinds/register ] || as_root mount -t binfmt_misc binfmt_misc $kinds
  [ -e $kinds/i386 ] ||
    printf '%s' ':i386:M::\x7fELF\x01\x01\x01\x00\x00\x00\x00\x00\x00\x00\x00\x00\x02\x00\x03\x00:\xff\xff\xff\xff\xff\xfe\xfe\x00\xff\xff\xff\xff\xff\xff\xff\xff\xfe\xff\xff\xff:'"$(command -v qemu-i386):F" |
    as_root tee $kinds/register >/dev/null
}

# Up to version 7 it mixes up the threads of a program. Debian 12 has a later one among its backports.
install_emulator() {
  as_root apt-get update -qq
  packages=$(mktemp -d)
  chmod 755 "$packages"
  mkdir "$packages/lists"
  mirror=$(apt-get indextargets --format '$(REPO_URI)' 'Origin: Debian' 'Label: Debian' | head -n 1)
  release=$(. /etc/os-release && echo "$VERSION_CODENAME")
  [ "$release" = bookworm ] && release=bookworm-backports
  echo "deb [signed-by=/usr/share/keyrings/debian-archive-keyring.gpg] $mirror $release main" >"$packages/sources"
  from="-o Dir::Etc::sourcelist=$packages/sources -o Dir::Etc::sourceparts=/dev/null -o Dir::State::lists=$packages/lists -o APT::Sandbox::User=root"
  # shellcheck disable=SC2086
  (cd "$packages" && apt-get update -qq $from && apt-get download -qq $from -t "$release" qemu-user) &&
    as_root apt-get install -y -qq --no-install-recommends "$packages"/qemu-user*.deb >/dev/null
  isInstalled=$?
  rm -r "$packages"
  return $isInstalled
}

# build FOLDER [cmake options]
build() {
  folder=$1
  shift
  say "building $folder"
  mkdir -p "$folder" && [ -w "$folder" ] || give_up "$PWD/$folder can't be written."
  # What an earlier start has left there may not fit: a folder that was moved, another compiler.
  configure "$@" || { rm -rf "$folder/CMakeCache.txt" "$folder/CMakeFiles" && configure "$@"; } || show_log
  # shellcheck disable=SC2086
  ninja -C "$folder" ${targets:-} >"$folder.log" 2>&1 || show_log
}

configure() { cmake -S . -B "$folder" -G Ninja "$@" >"$folder.log" 2>&1; }

show_log() {
  cat "$folder.log" >&2
  give_up "$folder can't be built: see above"
}

install_missing
mkdir -p build && [ -w build ] || give_up "$PWD/build can't be written."
echo 'int main() {}' | g++ -m32 -x c++ - -o build/machine
build/machine 2>/dev/null || { emulate_i386; build/machine; }
