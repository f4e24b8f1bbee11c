#pragma once

#include <string>
#include <string_view>

namespace tarnwel::kit {

// A folder of a test's own; it goes with everything in it.
class TemporaryFolder {
public:
    // In memory, where the system offers that, flushing costs no time, but programs may not run.
    enum class Place { Disk, Memory };

    explicit TemporaryFolder(Place place = Place::Disk);
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    const std::string& Path() const { return path; }
    // The path of something in it.
    std::string operator/(std::string_view name) const { return path + '/' + std::string(name); }

    // A file in it, with the folders on the way. What can't be written or read ends the test
    // program.
    void Write(std::string_view name, std::string_view content) const;
    std::string Read(std::string_view name) const;

private:
    std::string path;
};

}  // namespace tarnwel::kit
