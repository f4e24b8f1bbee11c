#include "internal/ui/form/file.h"

#include "base/text.h"
#include "internal/ui/form/secrets.h"
#include "platform/files/files.h"
#include "platform/json/value.h"

namespace tarnwel::form {
namespace {

// Browsers send a text area's lines with CR LF.
std::string withLineFeeds(std::string_view text) {
    std::string result;
    for (size_t i = 0; i < text.size(); i++) {
        if (!text.substr(i).starts_with("\r\n")) result += text[i];
    }
    return result;
}

}  // namespace

File::File(const cards::ConfigFile& description, std::string_view folder)
    : description(description), path(files::Join(folder, description.Name)) {}

bool File::Exists() const { return files::Exists(path); }

Result<std::string> File::ReadRaw() const {
    const auto content = files::Read(path);
    if (content) return std::string(content->begin(), content->end());
    if (Is(content.error(), system::ErrNotFound)) return std::string();
    return content.error();
}

Result<std::string> File::ReadRedacted() const {
    TRY(const auto content, ReadRaw());
    return Redact(content, description.Secrets);
}

Result<void> File::Save(std::string_view text) const {
    if (text.size() > MaxFileSize) return ErrTooBig;
    TRY(const auto stored, ReadRaw());
    TRY(const auto whole, Unredact(text, stored, description.Secrets));
    const auto content = withLineFeeds(Trim(whole));
    if (!json::Parse(content)) return Error("not valid JSON");
    if (description.Check) TRY(description.Check(content));
    TRY(files::MakeFolders(std::string(files::ParentOf(path))));
    return files::Write(path, AsBytes(content + '\n'), files::Rights::Private);
}

Result<void> File::Remove() const {
    auto removed = files::Remove(path);
    if (!removed && Is(removed.error(), system::ErrNotFound)) return {};
    return removed;
}

}  // namespace tarnwel::form
