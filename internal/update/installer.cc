#include "internal/update/installer.h"

#include "base/text.h"
#include "platform/files/files.h"

namespace tarnwel::update {
namespace {

constexpr int programMode = 0755;

}  // namespace

Result<std::string> Installer::Run(const Context& context) const {
    TRY(const auto latest, Client.Latest(context));
    if (!Newer(Current, latest)) {
        Logf("{} offers {} and this is {}: nothing to do", Site, latest, Current);
        return std::string();
    }
    const auto archive = Format("tarnwel-server-{}-linux-{}.tar.gz", latest, Arch);
    Logf("downloading " + archive);
    TRY(const auto packed, Client.Download(context, archive, MaxRelease));
    const auto program = LinuxBinary(AsBytes(packed));
    if (!program) return Wrap(archive, program.error());

    const auto fresh = Binary + ".new";
    (void)files::Remove(fresh);  // left by an interrupted update
    TRY(files::Publish(fresh, *program, programMode));
    const auto tried = tryOut(context, fresh, latest);
    if (!tried) {
        (void)files::Remove(fresh);
        return Wrap("the new binary doesn't run here", tried.error());
    }
    keepOld();
    if (const auto renamed = files::Rename(fresh, Binary); !renamed) {
        (void)files::Remove(fresh);
        return renamed.error();
    }
    // If this fails, a power cut may bring back the old program, but never a partial one.
    (void)files::FlushFolder(std::string(files::ParentOf(Binary)));
    Logf("installed {} over {}; restarting the helper", latest, Current);
    if (const auto restarted = Restart(context); !restarted) {
        return Wrap(Format("installed {}, but the restart failed", latest), restarted.error());
    }
    return latest;
}

Result<void> Installer::tryOut(const Context& context, const std::string& program,
                               const std::string& version) const {
    TRY(const auto printed, Version(context, program));
    const auto said = Trim(printed);
    if (said != version) return Error("it says it's " + QuoteStart(said, 40));
    return {};
}

// The old copy is only for people's convenience, so its failure doesn't stop the update.
void Installer::keepOld() const {
    const auto old = files::Read(Binary, MaxRelease);
    if (!old) return;
    const auto temporary = Binary + ".prev.tmp";
    (void)files::Remove(temporary);
    if (files::Publish(temporary, *old, programMode)) {
        (void)files::Rename(temporary, Binary + ".prev");
    }
}

}  // namespace tarnwel::update
