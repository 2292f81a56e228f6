# What ./run, ./server and ./test have in common. They source this file in the project's folder.
me=$(basename "$0")
cd -P .  # CMake tells folders apart by their names
fail() { echo "$me: $*" >&2; exit 1; }

# step NAME COMMAND...: ends the script where the command fails. The lock stays with the script.
step() {
  echo "== $1"
  "${@:2}" 9>&- && return
  [ $? -ne 3 ] || exit 1  # its last line says what to do
  fail "failed at: $1"
}

# take_build PRESET: nobody else builds there until this script ends or closes file 9.
take_build() {
  local folder=build/$1
  mkdir -p "$folder" 2>/dev/null && [ -z "$(find "$folder" -maxdepth 1 ! -writable 2>&1)" ] ||
    fail "build/ can't be written. After 'sudo ./$me' it belongs to root: sudo chown -R $(id -un) build"
  exec 9<>"$folder/used_by"
  flock -n 9 || { echo "$me: waiting for $(cat "$folder/used_by")"; flock 9; }
  echo "./$me, process $$" > "$folder/used_by"
}

# build_release TARGET...
build_release() {
  step "configure" configure release
  step "build" cmake --build --preset release --target "$@"
  touch build/release/went_well || true
}

# Has nothing changed since the last build that CMake would have to find out anew, for seconds?
went_well() {
  local file
  for file in CMakePresets.json "build/$1/CMakeCache.txt" /var/lib/dpkg/status; do
    [ -e "$file" ] && [ "build/$1/went_well" -nt "$file" ] || return 1
  done
}

configure() {
  # A home that can't be written would stop the compiler cache, and with it the compiler.
  local cache
  cache=$(ccache -k cache_dir)
  mkdir -p "$cache" 2>/dev/null && [ -w "$cache" ] || export CCACHE_DIR=$PWD/build/ccache
  local cached=build/$1/CMakeCache.txt is_done=
  went_well "$1" && is_done=yes
  rm -f "build/$1/went_well"
  if [ -e "$cached" ] && ! grep -qxF "CMAKE_HOME_DIRECTORY:INTERNAL=$PWD" "$cached"; then
    echo "$me: the folder was moved, so the build begins anew"
  elif [ "$is_done" ]; then
    return
  else
    cmake --preset "$1" > /dev/null && return
    echo "$me: once more from the start"
  fi
  cmake --fresh --preset "$1" > /dev/null
}
