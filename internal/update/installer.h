#pragma once

#include <functional>
#include <string>

#include "base/log.h"
#include "internal/update/client.h"

namespace tarnwel::update {

// Puts the newest release in the place of a program file and has the program restarted.
struct Installer {
    update::Client Client;
    std::string Site;     // the release site's name for people
    std::string Binary;   // the program file's path
    std::string Arch;     // as release archives are named: "arm64"
    std::string Current;  // the running version
    // Runs a program file and gives what it says its version is.
    std::function<Result<std::string>(const Context&, const std::string& path)> Version;
    std::function<Result<void>(const Context&)> Restart;
    tarnwel::Logf Logf = [](const std::string&) {};

    // Gives the version that it installed, or "" when there is no newer one. The program that was
    // replaced stays beside it as ".prev". After a failure the old one still stands, unless the
    // error says that only the restart failed.
    Result<std::string> Run(const Context& context) const;

private:
    Result<void> tryOut(const Context& context, const std::string& program,
                        const std::string& version) const;
    void keepOld() const;
};

}  // namespace tarnwel::update
