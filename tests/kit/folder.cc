#include "tests/kit/folder.h"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

namespace tarnwel::kit {

namespace {

void stopUnless(bool good, const std::string& path) {
    if (good) return;
    std::fprintf(stderr, "kit: can't use %s\n", path.c_str());
    std::abort();
}

}  // namespace

TemporaryFolder::TemporaryFolder()
    : path(std::filesystem::temp_directory_path() / "tarnwel-XXXXXX") {
    stopUnless(mkdtemp(path.data()) != nullptr, path);
}

TemporaryFolder::~TemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path, ignored);
}

void TemporaryFolder::Write(std::string_view name, std::string_view content) const {
    const std::filesystem::path file = *this / name;
    std::filesystem::create_directories(file.parent_path());
    std::ofstream out(file, std::ios::binary);
    out << content;
    out.close();
    stopUnless(out.good(), file);
}

std::string TemporaryFolder::Read(std::string_view name) const {
    std::ifstream in(*this / name, std::ios::binary);
    stopUnless(in.good(), *this / name);
    return {std::istreambuf_iterator<char>(in), {}};
}

}  // namespace tarnwel::kit
