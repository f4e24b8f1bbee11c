#pragma once

#include <functional>
#include <string>

#include "base/log.h"
#include "internal/update/client.h"

namespace tarnwel::update {

// Replaces a program file with the newest release and restarts the program.
struct Installer {
    update::Client Client;
    std::string Site;     // the release site's name for people
    std::string Binary;   // the program file's path
    std::string Arch;     // as in the names of release archives: "arm64"
    std::string Current;  // the running version
    // Runs a program file and returns the version that it reports.
    std::function<Result<std::string>(const Context&, const std::string& path)> Version;
    std::function<Result<void>(const Context&)> Restart;
    tarnwel::Logf Logf = [](const std::string&) {};

    // Returns the installed version, or "" if there is no newer one. The replaced program stays
    // beside the new one as ".prev". A failure leaves the old program in place, unless the error
    // says that only the restart failed.
    Result<std::string> Run(const Context& context) const;

private:
    Result<void> tryOut(const Context& context, const std::string& program,
                        const std::string& version) const;
    void keepOld() const;
};

}  // namespace tarnwel::update
