#pragma once

#include <cstdlib>
#include <string>

#include "platform/files/files.h"

namespace tarnwel::homekit {

// Makes a file unwritable, even for the superuser: a folder stands in its place. The destructor
// puts the file back.
class Unwritable {
public:
    explicit Unwritable(const std::string& path) : path(path) {
        if (!files::Rename(path, path + ".aside") || !files::MakeFolders(path)) std::abort();
    }
    ~Unwritable() {
        if (!files::Remove(path) || !files::Rename(path + ".aside", path)) std::abort();
    }
    Unwritable(const Unwritable&) = delete;
    Unwritable& operator=(const Unwritable&) = delete;

private:
    const std::string path;
};

}  // namespace tarnwel::homekit
