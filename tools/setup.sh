# Shared by ./run, ./test and ./benchmark: installs what is missing, configures and builds.

top=$(cd "$(dirname "${BASH_SOURCE[0]}")/.." && pwd)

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

# set_up PRESET: afterwards $build is that preset's configured build directory.
set_up() {
  install_packages
  build=$top/build/$1
  # Ninja keeps its own files up to date, but it needs some to begin with.
  if ! ninja -C "$build" --quiet build.ninja &>/dev/null; then
    (cd "$top" && cmake --preset "$1" --log-level=WARNING >/dev/null)
  fi
  [[ $1 != default ]] || ln -sfn build/default/compile_commands.json "$top/compile_commands.json"
}

# build_targets TARGET...: progress goes to standard error.
build_targets() {
  (cd "$build" && ninja "$@") >&2
}

# find_programs KIND [FOLDER]...: sets $programs to the test or benchmark programs in and below the folders, or to all.
find_programs() {
  local kind=$1 folder all found
  shift
  all=$(ninja -C "$build" -t targets all | sed -nE "s|^bin/([a-z0-9_.]+\.$kind): .*|\1|p" | sort -u)
  programs=()
  (($#)) || mapfile -t programs <<<"$all"
  for folder in "$@"; do
    [[ -d $folder ]] || folder=$top/$folder
    folder=$(realpath -m --relative-to="$top" "$folder")
    found=$(awk -v prefix="${folder//\//.}." 'index($0, prefix) == 1' <<<"$all")
    [[ -n $found ]] || die "there is no $kind in $folder"
    mapfile -t -O "${#programs[@]}" programs <<<"$found"
  done
}
