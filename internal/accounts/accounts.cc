/*
 * Keeps named lists of JSON records in one file and changes them under two locks. Load reads the
 * file into a Lists, and Change loads it afresh, lets the caller edit it and writes the whole
 * back. Keys it has no special knowledge of pass through, so a change to one list keeps the
 * others. Failures are marked as unreadable or unsaved, depending on the step that failed.
 */
#include "internal/accounts/accounts.h"

#include "base/context.h"
#include "base/mutex.h"
#include "base/text.h"
#include "platform/files/files.h"
#include "platform/files/lock.h"

namespace tarnwel::accounts {
namespace {

constexpr std::string_view fileName = "accounts.json";
constexpr std::string_view lockName = ".accounts.lock";
constexpr auto lockTimeout = std::chrono::minutes(1);  // a stopped process may hold it for ever

// Keeps the cause and its text and adds the kind.
Error marked(const ErrorKind& kind, const Error& cause) { return {cause.Text(), cause, kind}; }

}  // namespace

const json::Value& Lists::raw(std::string_view key) const {
    // One null shared by all absent keys, so that a reference can be returned without adding the
    // key.
    static const json::Value none;
    const auto found = byKey.find(key);
    return found == byKey.end() ? none : found->second;
}

void Lists::setRaw(std::string_view key, json::Value list) {
    // An empty list is not stored; its key goes, and with it the member in the file.
    if (list.Items().empty()) {
        byKey.erase(std::string(key));
    } else {
        byKey[std::string(key)] = std::move(list);
    }
}

Error Lists::malformed(std::string_view key, const Error& why) {
    return marked(ErrUnreadable, Wrap(fileName, Wrap(key, why)));
}

bool Lists::Holds(std::string_view key) const {
    const auto& value = raw(key);
    // A value that is neither null nor a list counts as held, so encode writes it back instead of
    // losing it.
    return value.Is() == json::Kind::List ? !value.Items().empty() : !value.IsNull();
}

void Lists::Drop(std::string_view key, size_t index) {
    auto records = raw(key).Items();
    // An index past the end changes nothing. Dropping the last record left removes the key,
    // through setRaw.
    if (index >= records.size()) return;
    records.erase(records.begin() + static_cast<ptrdiff_t>(index));
    setRaw(key, json::Value::List(std::move(records)));
}

struct File::shared {
    const std::string Folder;
    Clock& Time;
    const std::vector<std::string> Leading;
    Mutex Changing;  // lets the threads take turns; the lock file is for other processes
};

File::File(std::string folder, Clock& clock, std::vector<std::string> leading)
    : file(new shared{std::move(folder), clock, std::move(leading), {}}) {}

Result<Lists> File::Load() const {
    const auto content = files::Read(files::Join(file->Folder, fileName));
    // No file yet means no accounts. Any other failure must stay an error, or Change would write a
    // nearly empty file over accounts it could not read.
    if (!content && Is(content.error(), system::ErrNotFound)) return Lists();
    if (!content) return marked(ErrUnreadable, content.error());
    auto lists = parse(AsText(*content));
    if (!lists) return marked(ErrUnreadable, Wrap(fileName, lists.error()));
    return lists;
}

Result<Lists> File::parse(std::string_view text) const {
    TRY(const auto object, json::Parse(text));
    if (object.Is() != json::Kind::Object) return Error("not a JSON object");
    Lists lists;
    for (const auto& member : object.Members()) {
        std::string key = member.Name;
        if (member.Value.IsNull()) return Wrap(key, Error("null instead of a list"));
        for (const auto& leading : file->Leading) {
            // A leading key in another case takes the spelling of Leading, so that lookups find
            // it. If two members end up with one key, the later replaces the earlier.
            if (SameIgnoringCase(key, leading)) key = leading;
        }
        lists.byKey[key] = member.Value;
    }
    return lists;
}

std::string File::encode(Lists lists) const {
    std::vector<json::Member> members;
    // Leading keys come first, in their given order, and are left out when empty. Erasing them
    // keeps the loop below from writing them twice.
    for (const auto& key : file->Leading) {
        if (lists.Holds(key)) members.push_back({key, lists.raw(key)});
        lists.byKey.erase(key);
    }
    for (auto& [key, value] : lists.byKey) members.push_back({key, std::move(value)});
    return json::Encode(json::Value::Object(std::move(members)), json::Indented) + '\n';
}

Result<void> File::Change(const std::function<Result<void>(Lists&)>& edit) const {
    const MutexLock turn(file->Changing);
    // The folder must exist before the lock file can be made in it.
    if (const auto made = files::MakeFolders(file->Folder); !made) {
        return marked(ErrUnsaved, made.error());
    }
    // Not the caller's context: a token that was renewed just before the stop must still be saved.
    const Scope patience(Context::Root(file->Time), lockTimeout, Wrap(fileName, files::ErrLocked));
    const auto lock = files::Lock::Take(patience, files::Join(file->Folder, lockName));
    if (!lock) return marked(ErrUnsaved, lock.error());

    // Load only under both locks: a list read earlier could lack another process's change, and
    // writing it would undo that change. If the edit fails, the file stays as it was.
    TRY(auto lists, Load());
    TRY(edit(lists));
    const auto saved =
        files::Write(files::Join(file->Folder, fileName), AsBytes(encode(std::move(lists))));
    if (!saved) return marked(ErrUnsaved, saved.error());
    return {};
}

}  // namespace tarnwel::accounts
