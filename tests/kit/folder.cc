/*
 * Makes a folder with a unique name, writes and reads files below it, and removes it in the end.
 */
#include "tests/kit/folder.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace tarnwel::kit {

namespace fs = std::filesystem;

namespace {

void stopUnless(bool good, const std::string& path) {
    if (good) return;
    std::fprintf(stderr, "kit: can't use %s\n", path.c_str());
    std::abort();
}

}  // namespace

TemporaryFolder::TemporaryFolder(Place place) {
    const fs::path memory = "/dev/shm";
    // Without /dev/shm, the usual temporary directory serves instead.
    const bool inMemory = place == Place::Memory && fs::is_directory(memory);
    path = (inMemory ? memory : fs::temp_directory_path()) / "tarnwel-XXXXXX";
    // mkdtemp replaces the X's in place, so `path` holds the real name from here on.
    stopUnless(mkdtemp(path.data()) != nullptr, path);
}

TemporaryFolder::~TemporaryFolder() {
    // With an error code, remove_all reports a failure instead of throwing it out of the
    // destructor.
    std::error_code ignored;
    fs::remove_all(path, ignored);
}

void TemporaryFolder::Write(std::string_view name, std::string_view content) const {
    const fs::path file = *this / name;
    fs::create_directories(file.parent_path());
    std::ofstream out(file, std::ios::binary);
    out << content;
    // Closing writes out the buffer, so that a full disk is noticed by the check below.
    out.close();
    stopUnless(out.good(), file);
}

std::string TemporaryFolder::Read(std::string_view name) const {
    std::ifstream in(*this / name, std::ios::binary);
    stopUnless(in.good(), *this / name);
    return {std::istreambuf_iterator<char>(in), {}};
}

}  // namespace tarnwel::kit
