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

# Waits until the command succeeds, up to $patience seconds.
patience=30
until_true() {
    for _ in $(seq $((patience * 10))); do
        if "$@" >/dev/null 2>&1; then return; fi
        sleep 0.1
    done
    fail "never came true: $*"
}
