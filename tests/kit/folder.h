#pragma once

#include <string>
#include <string_view>

namespace tarnwel::kit {

// A temporary folder for a test. The destructor removes it with everything in it.
class TemporaryFolder {
public:
    // In memory, if the system supports that, flushing takes no time, but programs may not run
    // there.
    enum class Place { Disk, Memory };

    explicit TemporaryFolder(Place place = Place::Disk);
    ~TemporaryFolder();
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;

    const std::string& Path() const { return path; }
    // The path of a file in it.
    std::string operator/(std::string_view name) const { return path + '/' + std::string(name); }

    // Write also makes the folders on the path. A failure ends the test program.
    void Write(std::string_view name, std::string_view content) const;
    std::string Read(std::string_view name) const;

private:
    std::string path;
};

}  // namespace tarnwel::kit
