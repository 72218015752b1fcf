# Shared by ./run, ./test and ./benchmark: installs what is missing, configures and builds.

top=$(realpath "$(dirname "${BASH_SOURCE[0]}")/..")

die() {
  echo "${0##*/}: $*" >&2
  exit 2
}

install_packages() {
  local packages package missing=()
  mapfile -t packages < <(sed -E '/^(#|$)/d' "$top/packages.txt")
  if ! grep -qsx 'VERSION_CODENAME=bookworm' /etc/os-release; then
    echo "This is not Debian 12. Going on; the build needs the equivalents of: ${packages[*]}" >&2
    return
  fi
  local installed
  installed=$(dpkg-query -W -f '${db:Status-Status} ${Package}\n' "${packages[@]}" 2>/dev/null || true)
  for package in "${packages[@]}"; do
    grep -qxF "installed $package" <<<"$installed" || missing+=("$package")
  done
  ((${#missing[@]})) || return 0

  echo "Installing ${missing[*]}" >&2
  local as_root=(env DEBIAN_FRONTEND=noninteractive)
  ((EUID == 0)) || as_root=(sudo "${as_root[@]}")
  "${as_root[@]}" apt-get update -qq >&2
  "${as_root[@]}" apt-get install -y -qq --no-install-recommends "${missing[@]}" >&2
}

# One process at a time installs, configures and builds here, from set_up to the end of build_targets.
take_turn() {
  mkdir -p "$top/build"
  exec {turn}>"$top/build/turn"
  flock --nonblock "$turn" && return
  echo "Waiting for another build of this checkout" >&2
  flock "$turn"
}

# set_up PRESET: afterwards $build is that preset's configured build directory.
set_up() {
  take_turn
  install_packages
  build=$top/build/$1
  # Where the compilers see this checkout: a copied or moved one brings build files that name the old place.
  source_dir=$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "$build/CMakeCache.txt" 2>/dev/null || true)
  if [[ ! $source_dir -ef $top ]] || ! is_plain "$source_dir"; then
    source_dir=$top
    # CMake, Ninja and ccache each take other letters of a path amiss, so they get a link with a plain name.
    if ! is_plain "$top"; then
      source_dir=$(mktemp -d /var/tmp/rezaz.XXXXXX)/checkout
      ln -s "$top" "$source_dir"
    fi
    configure "$1" --fresh
  # Ninja keeps its own files up to date, but it needs some to begin with.
  elif ! ninja -C "$build" --quiet build.ninja &>/dev/null; then
    configure "$1"
  fi
  [[ $1 != default ]] || ln -sfn build/default/compile_commands.json "$top/compile_commands.json"
}

is_plain() {
  ! LC_ALL=C grep -q '[^a-zA-Z0-9/._+-]' <<<"$1"
}

configure() {
  echo "Configuring the build" >&2
  cmake -S "$source_dir" --preset "$@" --log-level=WARNING >/dev/null
}

# count_jobs: how many compilers or tests the processors and the memory, of the computer or the container, bear at once.
count_jobs() {
  local jobs limit
  jobs=$(nproc)
  for limit in $(list_memory_limits); do
    [[ $limit == max ]] || ((limit / 500000000 >= jobs)) || jobs=$((limit / 500000000))
  done
  echo $((jobs > 0 ? jobs : 1))
}

# In bytes: the computer's memory, and what this process's group and those around it may use, in either version of groups.
list_memory_limits() {
  local controllers group file
  sed -n 's/^MemTotal: *\([0-9]*\) kB/\1000/p' /proc/meminfo
  while IFS=: read -r _ controllers group; do
    case $controllers in
      '') file=/sys/fs/cgroup%s/memory.max ;;
      *memory*) file=/sys/fs/cgroup/memory%s/memory.limit_in_bytes ;;
      *) continue ;;
    esac
    group=${group%/}
    while cat "${file/\%s/"$group"}" 2>/dev/null || true; [[ -n $group ]]; do group=${group%/*}; done
  done </proc/self/cgroup
}

# build_targets TARGET...: progress goes to standard error.
build_targets() {
  (
    cd "$source_dir/build/${build##*/}" || exit
    is_built "$@" || ninja -j "$(count_jobs)" "$@"
  ) >&2
  exec {turn}>&-
}

# Ninja only answers this when its file is none that it would have to bring up to date first, hence the copy.
is_built() {
  [[ $(ninja -n -f <(cat build.ninja) "$@" 2>/dev/null) == *"no work to do."* ]]
}

# find_programs KIND [FOLDER]...: sets $programs to the test or benchmark programs in and below the folders, or to all.
find_programs() {
  local kind=$1 folder all found prefix
  shift
  all=$(ninja -C "$build" -t targets all | sed -nE "s|^bin/([a-z0-9_.]+\.$kind): .*|\1|p" | sort -u)
  programs=()
  (($#)) || mapfile -t programs <<<"$all"
  for folder in "$@"; do
    [[ -d $folder ]] || folder=$top/$folder
    folder=$(realpath -m --relative-to="$top" "$folder")
    [[ $folder == . ]] && prefix= || prefix=${folder//\//.}.
    found=$(awk -v prefix="$prefix" 'substr($0, 1, length(prefix)) == prefix' <<<"$all")
    [[ -n $found ]] || die "there is no $kind in $folder"
    mapfile -t -O "${#programs[@]}" programs <<<"$found"
  done
}
