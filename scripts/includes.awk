# Holds the includes of all sources against the packages' CMakeLists.txt; scripts/lint hands it both.
# The linker alone would miss what needs only a header, or what another package happens to bring.

BEGIN {
    count = split("base platform media matter homekit internal cmd tests bench", rooms)
    for (i = 1; i <= count; i++) height[rooms[i]] = i
    # The floors of internal/. What is not named here is below them all.
    count = split("accounts health discover cards hapcam driver drivers matterbridge bridgerun ui", floors)
    for (i = 1; i <= count; i++) storey[floors[i]] = i
}

function folder(path) { sub(/\/[^\/]*$/, "", path); return path }
function room(path) { sub(/\/.*/, "", path); return path }
function part(path, n,    parts) { split(path, parts, "/"); return parts[n] }
function isTest(path) { return path ~ /_(test|fuzz)\.cc$/ || path in helpsTests }
function isOfProgram(path) { return !isTest(path) && height[room(path)] < height["tests"] }
function isAbovePlatform(path) { return isOfProgram(path) && height[room(path)] > height["platform"] }
function complain(text) { print text; failed = 1 }

# Whether a package stands on another, by itself or through those that it names.
function standsOn(package, other) {
    split("", passed)
    return reaches(package, other)
}
function reaches(package, other,    names, i) {
    if (package in passed) return 0
    passed[package]
    for (i = split(declared[package, "DEPENDS"], names); i > 0; i--) {
        if (names[i] == other || reaches(names[i], other)) return 1
    }
    return 0
}

function testsStandOn(package, other,    names, i) {
    for (i = split(declared[package, "TEST_DEPENDS"] " tests/kit", names); i > 0; i--) {
        if (names[i] == other || standsOn(names[i], other)) return 1
    }
    return 0
}

function mayUseInternal(package, other,    own, its) {
    own = part(package, 2)
    its = part(other, 2)
    if (its == "drivers") {  # only the list knows the drivers, and they don't know each other
        return package == "internal/drivers/all" || own == "drivers" && part(package, 3) == part(other, 3)
    }
    if (own == "ui" && its != "ui") return its != "accounts" && storey[its] <= storey["cards"]
    return storey[its] <= storey[own]
}

function mayUse(package, other) {
    if (room(package) == "internal" && room(other) == "internal") return mayUseInternal(package, other)
    if (room(package) == "homekit" && room(other) == "matter") return other == "matter/mdns"
    return height[room(other)] <= height[room(package)]
}

FILENAME ~ /CMakeLists\.txt$/ {
    packages[folder(FILENAME)]
    count = split($0, words, /[ ()]+/)
    for (i = 1; i <= count; i++) {
        if (words[i] ~ /^[A-Z_]+$/) list = words[i]
        else if (list ~ /DEPENDS$/) declared[folder(FILENAME), list] = declared[folder(FILENAME), list] " " words[i]
    }
    if (/\)/) list = ""
    next
}

FILENAME ~ /\.h$/ && /^#include (<g(test|mock)\/|"tests\/)/ { helpsTests[FILENAME] }
/^#include <.*\.(h|hpp)>/ && !/<tl\/expected/ { foreign[FILENAME] = $2 }
/^#include "/ { split($0, parts, "\""); included[FILENAME, parts[2]] }

function judge(file, header,    package, other) {
    package = folder(file)
    other = folder(header)
    if (isOfProgram(file) && (isTest(header) || !mayUse(package, other))) {
        complain(file ": may not include " header)
    }
    if (isAbovePlatform(file) && header in foreign) {
        complain(file ": " header " brings " foreign[header] ", which is for platform/ alone")
    }
    if (other == package || !(other in packages) || standsOn(package, other)) return
    if (isTest(file) && testsStandOn(package, other)) return
    if (room(file) == "tests" && file ~ /\.h$/) return  # these say what their user must name
    complain(file ": " package "/CMakeLists.txt doesn't name " other)
}

END {
    for (pair in included) {
        split(pair, two, SUBSEP)
        judge(two[1], two[2])
    }
    for (file in foreign) {
        if (isAbovePlatform(file)) complain(file ": " foreign[file] " is for platform/ alone")
    }
    for (package in packages) {
        if (standsOn(package, package)) complain(package " stands on itself")
    }
    exit failed
}
