# Checks the includes of all sources against the packages' CMakeLists.txt; scripts/lint passes both. The
# linker alone would miss a package of which only a header is used, or which another package happens to link.

BEGIN {
    count = split("base platform media matter homekit internal cmd tests bench", rooms)
    for (i = 1; i <= count; i++) height[rooms[i]] = i
    # The layers of internal/, lowest first. Packages that are not listed are below them all.
    count = split("accounts health discover cards hapcam driver drivers matterbridge bridgerun ui", layers)
    for (i = 1; i <= count; i++) layer[layers[i]] = i
}

function folder(path) { sub(/\/[^\/]*$/, "", path); return path }
function room(path) { sub(/\/.*/, "", path); return path }
function part(path, n,    parts) { split(path, parts, "/"); return parts[n] }
function isTest(path) { return path ~ /_(test|fuzz)\.cc$/ || path in helpsTests }
function isOfProgram(path) { return !isTest(path) && height[room(path)] < height["tests"] }
function isAbovePlatform(path) { return isOfProgram(path) && height[room(path)] > height["platform"] }
function complain(text) { print text; failed = 1 }

# Whether a package depends on another, directly or through others.
function dependsOn(package, other) {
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

function testsDependOn(package, other,    names, i) {
    for (i = split(declared[package, "TEST_DEPENDS"] " tests/kit", names); i > 0; i--) {
        if (names[i] == other || dependsOn(names[i], other)) return 1
    }
    return 0
}

function mayUseInternal(package, other,    own, its) {
    own = part(package, 2)
    its = part(other, 2)
    if (its == "drivers") {  # only the list knows the drivers, and they don't know each other
        return package == "internal/drivers/all" || own == "drivers" && part(package, 3) == part(other, 3)
    }
    if (own == "ui" && its != "ui") return its != "accounts" && layer[its] <= layer["cards"]
    return layer[its] <= layer[own]
}

function mayUse(package, other) {
    if (room(package) == "internal" && room(other) == "internal") return mayUseInternal(package, other)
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
    if (other == package || !(other in packages) || dependsOn(package, other)) return
    if (isTest(file) && testsDependOn(package, other)) return
    if (room(file) == "tests" && file ~ /\.h$/) return  # such a header's user names these packages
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
        if (dependsOn(package, package)) complain(package " depends on itself")
    }
    exit failed
}
