#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/result.h"

// Finds and makes places in the file system.
namespace tarnwel::files {

// The absolute path without links, "." and "..". The end of the path need not exist.
Result<std::string> RealPath(const std::string& path);

// Whether `path` is that folder or lies beneath it. Both are real paths.
bool IsWithin(std::string_view path, std::string_view folder);

// A new private folder in the system's temporary folder. The destructor removes it with all its
// content.
class ScratchFolder {
public:
    static Result<std::unique_ptr<ScratchFolder>> Make(std::string_view namePrefix);
    ~ScratchFolder();
    ScratchFolder(const ScratchFolder&) = delete;
    ScratchFolder& operator=(const ScratchFolder&) = delete;

    const std::string Path;

private:
    explicit ScratchFolder(std::string path) : Path(std::move(path)) {}
};

}  // namespace tarnwel::files
