// A container engine in a few lines of shell, as the script of a program named "docker" or "podman". A "container" is a
// folder, and its programs run on this computer: in the mounted worktree, with the container's variables, HOME and
// CONTAINER set to its folder, and the engine's PATH.
#pragma once

namespace zelvik::testing {

// Containers are the folders in $HOME/containers. These files in the engine's HOME change how it behaves:
//   no-image     the image has to be pulled
//   unpublished  a pull fails
//   slow         a pull waits until this file is removed
//   broken       no container starts
inline constexpr char fakeContainerEngine[] = R"(
containers=$HOME/containers
case $1 in
version|info) echo 20.10.24;;
image) [ ! -e $HOME/no-image ];;
pull)
    [ ! -e $HOME/unpublished ] || { echo 'no such image in any registry' >&2; exit 1; }
    while [ -e $HOME/slow ]; do sleep 0.02; done
    rm $HOME/no-image;;
run)
    [ "$2" != --rm ] || { echo 'user=agent uid=1000'; exit; }
    [ ! -e $HOME/broken ] || { echo 'no space left' >&2; exit 125; }
    while [ $# -gt 0 ]; do
        case $1 in
        --name) container=$containers/$2; mkdir -p $container; : >$container/variables;;
        -e)
            case $2 in *=*) value=${2#*=};; *) eval "value=\$$2";; esac
            printf '%s\n' "${2%%=*}=$value" >>$container/variables;;
        --mount)
            source=${2#*source=}
            case $2 in *target=/workspace) ln -s "${source%%,*}" $container/worktree;; esac;;
        esac
        shift
    done
    echo 0123abcd;;
exec)
    [ "$2" != -d ] || exit 0 # a relay
    [ "$2" != -i ] || shift
    [ "$2" != -w ] || shift 2
    container=$containers/$2
    [ -d $container ] || { echo "no such container: $2" >&2; exit 1; }
    shift 2
    [ "$1" != sh ] || exit 0 # waits for the relays
    cd $container/worktree
    set -- CONTAINER=$container HOME=$container PATH="$PATH" "$@"
    while IFS= read -r variable; do set -- "$variable" "$@"; done <$container/variables
    echo $$ >$container/process
    exec env -i "$@";;
kill|stop|rm)
    for name; do :; done
    [ ! -e $containers/$name/process ] || kill -9 $(cat $containers/$name/process) 2>/dev/null
    rm -rf $containers/$name;;
esac)";

} // namespace zelvik::testing
