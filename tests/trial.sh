# What the trials have in common: a folder that goes with the trial, with the logs of all that runs as
# "*.log" in it.
set -euo pipefail

trial=$(basename "$0")
folder=$(mktemp -d)
trap 'rm -rf "$folder"' EXIT

fail() {
    echo "$trial: $*"
    tail -n 50 "$folder"/*.log
    exit 1
}

expect() { # TEXT PATTERN
    grep -qE -- "$2" <<<"$1" || fail "expected $2 in: $1"
}

# Waits until the command succeeds, up to $patience seconds.
patience=60  # the machine may be very busy
until_true() {
    for _ in $(seq $((patience * 10))); do
        if "$@" >/dev/null 2>&1; then return; fi
        sleep 0.1
    done
    fail "never came true: $*"
}

# End what the trial has started on the host "box" as $box: as people do, and as a power cut does.
stop() {
    kill "$box"
    wait "$box" || fail "did not stop well"
}
crash() {
    kill -KILL "$box"
    { wait "$box" || true; } 2>/dev/null
}

# Starts the program there, after the words of $wrap, if any.
wrap=()
serve() { # PROGRAM OPTION...
    : >"$folder/box.log" # at once, or what an earlier run said might count
    tests/lan run box "${wrap[@]}" "$1" -dir "$folder/box" "${@:2}" >"$folder/box.log" 2>&1 &
    box=$!
    logged 'ready to pair|paired; serving'
}
hurry() { # PROGRAM: whatever is served from now on has timers that run five times as fast
    wrap=(env "LD_PRELOAD=$(dirname "$(realpath "$1")")/libhurry.so")
}
logged() { # PATTERN: waits until the program has said so since it was started
    until_true grep -qE -- "$1" "$folder/box.log"
}
log_time() { # PATTERN: when it first did, in seconds since 1970
    date -d "$(grep -m1 -E -- "$1" "$folder/box.log" | cut -c1-19)" +%s
}

# A controller (by default for Matter) on a host of its own, which does what it is told line by line.
declare -A told heard controllers
controller() { # HOST [PEER]
    mkfifo "$folder/$1.commands"
    exec {told[$1]}<>"$folder/$1.commands"
    heard[$1]=0
    tests/lan run "$1" tests/peers/run "${2:-matter-controller}" "$folder/$1" \
        <"$folder/$1.commands" >"$folder/$1.log" 2>&1 &
    controllers[$1]=$!
}
restart_controller() { # HOST: it keeps its home, and forgets its sessions
    kill -KILL "${controllers[$1]}"
    { wait "${controllers[$1]}" || true; } 2>/dev/null
    rm "$folder/$1.commands" "$folder/$1.log"
    controller "$1"
}

# Waits until something that the controller has not said before holds the pattern.
hear() { # HOST PATTERN
    local line
    until_true says "$1" "$2"
    line=$(says "$1" "$2")
    heard[$1]=$((heard[$1] + ${line%%:*}))
    said=${line#*:}
}
says() { # the first such line after its number; no pipe, since that fails when grep has read enough
    grep -m 1 -nE -- "$2" < <(tail -n "+$((heard[$1] + 1))" "$folder/$1.log")
}

ask() { # HOST PATTERN COMMAND...
    echo "${*:3}" >&"${told[$1]}"
    hear "$1" "$2"
}
ok='"status":"Success"'

# Adds the program on the host "box" to the phone's home, with the code that it shows people.
pair_phone() { # PROGRAM
    local code
    code=$(tests/lan run box "$1" -dir "$folder/box" -pin | sed -n 's/^Setup code: //p')
    controller phone
    ask phone '"commissioned"' commission "${code//-/}"
}

# Fails if fewer seconds have passed since then ($EPOCHREALTIME): TEXT came too early.
not_before() { # THEN SECONDS TEXT
    [ $((${EPOCHREALTIME/./} - ${1/./})) -ge "${2}000000" ] || fail "$3 came before $2 s"
}
