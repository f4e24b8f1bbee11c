# Shared by the trials in shell: a temporary folder, which also holds the logs of all processes as "*.log".
set -euo pipefail

trial=$(basename "$0")
folder=$(mktemp -d)
cleanup() {
    { kill -KILL $(jobs -p); wait; } 2>/dev/null || true # a controller would go on writing to the folder
    rm -rf "$folder"
}
trap cleanup EXIT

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

# Both end the program on the host "box", whose process is $box: as a person does, and like a power cut.
stop() {
    kill "$box"
    wait "$box" || fail "did not stop well"
}
crash() {
    kill -KILL "$box"
    { wait "$box" || true; } 2>/dev/null
}

# Starts the program there. $wrap may hold words to put before the command.
wrap=()
serve() { # PROGRAM OPTION...
    : >"$folder/box.log" # now, so that lines of an earlier run don't count
    tests/lan run box "${wrap[@]}" "$1" -dir "$folder/box" "${@:2}" >"$folder/box.log" 2>&1 &
    box=$!
    logged 'ready to pair|paired; serving'
}
hurry() { # PROGRAM: from now on, `serve` starts this program with timers that run five times as fast
    wrap=(env "LD_PRELOAD=$(dirname "$(realpath "$1")")/libhurry.so")
}
logged() { # PATTERN: waits until the program has logged this since its start
    until_true grep -qE -- "$1" "$folder/box.log"
}
log_time() { # PATTERN: when it was first logged, in seconds since 1970
    date -d "$(grep -m1 -E -- "$1" "$folder/box.log" | cut -c1-19)" +%s
}

# Starts a controller (for Matter by default) on a host of its own. It takes one command per line.
declare -A told heard controllers
controller() { # HOST [PEER]
    mkfifo "$folder/$1.commands"
    exec {told[$1]}<>"$folder/$1.commands"
    heard[$1]=0
    tests/lan run "$1" tests/peers/run "${2:-matter-controller}" "$folder/$1" \
        <"$folder/$1.commands" >"$folder/$1.log" 2>&1 &
    controllers[$1]=$!
}
restart_controller() { # HOST: it keeps its home, but not its sessions
    kill -KILL "${controllers[$1]}"
    { wait "${controllers[$1]}" || true; } 2>/dev/null
    rm "$folder/$1.commands" "$folder/$1.log"
    controller "$1"
}

# Waits until a new line of the controller matches the pattern.
hear() { # HOST PATTERN
    local line
    until_true says "$1" "$2"
    line=$(says "$1" "$2")
    heard[$1]=$((heard[$1] + ${line%%:*}))
    said=${line#*:}
}
says() { # the first matching line after its number; without a pipe, which would fail when grep stops reading early
    grep -m 1 -nE -- "$2" < <(tail -n "+$((heard[$1] + 1))" "$folder/$1.log")
}

ask() { # HOST PATTERN COMMAND...
    echo "${*:3}" >&"${told[$1]}"
    hear "$1" "$2"
}
ok='"status":"Success"'

# Adds the program on the host "box" to the phone's home, with the code that it prints for people.
pair_phone() { # PROGRAM
    local code
    code=$(tests/lan run box "$1" -dir "$folder/box" -pin | sed -n 's/^Setup code: //p')
    controller phone
    ask phone '"commissioned"' commission "${code//-/}"
}

# Fails if fewer seconds than that have passed since THEN ($EPOCHREALTIME): TEXT came too early.
not_before() { # THEN SECONDS TEXT
    [ $((${EPOCHREALTIME/./} - ${1/./})) -ge "${2}000000" ] || fail "$3 came before $2 s"
}
