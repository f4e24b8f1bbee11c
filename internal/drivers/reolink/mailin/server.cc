/*
 * Speaks SMTP with clients on one thread each and hands over the subject and recipients of each
 * complete mail. Serve accepts connections, gets each a place among at most MaxConnections and
 * runs a session on it. The session reads lines from its lineSource, and command picks the handler
 * for each. The order AUTH, MAIL, RCPT, DATA is enforced through two pieces of state: `loggedIn`
 * and `transaction`. `loggedIn` lives outside the session because the place finder reads it from
 * the accepting thread.
 */
#include "internal/drivers/reolink/mailin/server.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <list>
#include <optional>
#include <set>
#include <utility>

#include "base/base64.h"
#include "base/fair_share.h"
#include "base/mutex.h"
#include "base/text.h"
#include "base/threads.h"
#include "platform/crypto/secret.h"

namespace tarnwel::reolink::mailin {
namespace {

constexpr size_t maxLineSize = 4096;  // including the line end
constexpr size_t maxRecipients = 16;
constexpr auto nowhere = std::string_view::npos;
constexpr ErrorKind errLineTooLong{"mailin: line too long"};

// A line over the limit keeps its true size while its text is cut, so callers must ask tooLong()
// before they trust the text to be whole.
struct line {
    std::string text;   // without the line end; only the start of a line that is too long
    uint64_t size = 0;  // as received

    bool tooLong() const { return size > maxLineSize; }
    bool isFolded() const { return text.starts_with(' ') || text.starts_with('\t'); }
};

// Differs from LineReader in two ways. It reports each line's size, because a mail's size is
// limited. And it returns no line without a line end, because a mail that breaks off after a dot
// isn't complete.
class lineSource {
public:
    explicit lineSource(Stream& stream) : stream(stream) {}

    Result<line> next(const Context& context) {
        line read;
        for (bool ended = false; !ended;) {
            if (unread.empty()) {
                TRY(const size_t count, stream.Read(context, buffer));
                // `unread` is refilled only when it is empty, so no view into the old buffer
                // content is left. Whatever follows a line end stays here for the next call, which
                // is how commands sent in one go are read one by one.
                unread = AsText(std::span(buffer).first(count));
            }
            const size_t end = unread.find('\n');
            ended = end != nowhere;
            const auto piece = ended ? unread.substr(0, end + 1) : unread;
            unread.remove_prefix(piece.size());
            // The text never grows past maxLineSize, so the subtraction can't wrap around. The
            // rest of a longer line is read and counted but not stored: 4097 octets leave a text
            // of 4096 and a size of 4097.
            read.text += piece.substr(0, maxLineSize - read.text.size());
            read.size += piece.size();
        }
        // For a line that has nothing but its end, the search gives npos, and npos + 1 is 0, so
        // everything is erased. A line end without a carriage return works too.
        read.text.erase(read.text.find_last_not_of("\r\n") + 1);
        return read;
    }

private:
    Stream& stream;
    std::array<uint8_t, maxLineSize> buffer{};
    std::string_view unread;  // in `buffer`
};

// Collects the header section of a mail. Leaves out fields with a line that is too long.
class headerSection {
public:
    void add(const line& next) {
        // An overlong run of carriage returns is also stripped to an empty text, so the size has
        // to be checked before a line counts as the blank one that ends the header.
        ended = ended || (next.text.empty() && !next.tooLong());
        // Dropping lasts through the folded lines after an overlong one. Otherwise they would be
        // taken as the continuation of the last field that was kept.
        dropping = next.tooLong() || (dropping && next.isFolded());
        if (ended || dropping) return;
        // Removes the dot that SMTP clients put before a line starting with one. The CRLF goes
        // back on because the subject parser splits the header there.
        text.append(next.text, next.text.starts_with('.') ? 1 : 0).append("\r\n");
    }

    std::string text;

private:
    bool ended = false;
    bool dropping = false;
};

// Returns the first word and the trimmed rest.
std::pair<std::string_view, std::string_view> cutWord(std::string_view text) {
    // Without a blank the whole text is the word: "NOOP" gives "NOOP" and an empty rest.
    const size_t blank = std::min(text.find(' '), text.size());
    return {text.substr(0, blank), Trim(text.substr(blank))};
}

bool beginsWith(std::string_view text, std::string_view start) {
    return SameIgnoringCase(text.substr(0, start.size()), start);
}

// Finds the address in "<cam@home> NOTIFY=NEVER", with or without the brackets.
std::string_view addressIn(std::string_view path) {
    // In "<cam@home> X" the bracket closes at 9, so the 8 characters from 1 are the address.
    // Without a closing bracket, the first word is taken as it stands.
    const size_t close = path.find('>');
    return path.starts_with('<') && close != nowhere ? path.substr(1, close - 1)
                                                     : cutWord(path).first;
}

struct credentials {
    std::string user;
    std::string password;
};

// Reads the credentials from LOGIN's two answers or PLAIN's single one (RFC 4616).
std::optional<credentials> decodeCredentials(const std::vector<std::string>& answers) {
    std::vector<std::string> decoded;
    for (const auto& answer : answers) {
        const auto octets = DecodeBase64(answer);
        if (!octets) return std::nullopt;
        decoded.emplace_back(AsText(*octets));
    }
    // Two answers can come only from LOGIN, since auth collects exactly as many as the mechanism
    // has prompts. It also makes sure that there is at least one, which front() below needs.
    if (decoded.size() == 2) return credentials{decoded[0], decoded[1]};
    // PLAIN packs three fields into one answer, separated by NUL: an identity, which is ignored,
    // then the user and the password. An answer with only a password has one field and is refused.
    const auto fields = Split(decoded.front(), '\0');
    if (fields.size() != 3) return std::nullopt;
    return credentials{std::string(fields[1]), std::string(fields[2])};
}

// The dialogue with one client. Any failure ends it without an answer.
class session {
public:
    // `loggedIn` is set after a login.
    session(const Context& context, Stream& connection, const Config& config,
            std::atomic<bool>& loggedIn, std::atomic<bool>& toldOfMissingLogin)
        : connection(connection),
          config(config),
          loggedIn(loggedIn),
          toldOfMissingLogin(toldOfMissingLogin),
          limited(context, config.Timeout),
          lines(connection) {}

    Result<void> run() {
        TRY(reply("220 tarnwel-helper ESMTP"));
        while (!leaving) {
            // Before a login, the limit from the constructor stays in force for the whole
            // dialogue. After it, each command gets a new one.
            if (loggedIn) limited.SetLimit(config.Timeout);
            TRY(const auto next, lines.next(limited));
            // An overlong command costs only an error answer, because lineSource has already
            // consumed it up to its end.
            TRY(next.tooLong() ? reply("500 5.5.2 line too long") : command(next.text));
        }
        return {};
    }

private:
    // Compares the whole first word with the table, ignoring case, so "noop" is found but "NOOPS"
    // gets the 502.
    Result<void> command(std::string_view text) {
        static constexpr struct {
            std::string_view name;
            Result<void> (session::*answer)(std::string_view argument);
        } verbs[] = {
            {"EHLO", &session::ehlo}, {"HELO", &session::helo}, {"AUTH", &session::auth},
            {"MAIL", &session::mail}, {"RCPT", &session::rcpt}, {"DATA", &session::data},
            {"RSET", &session::rset}, {"NOOP", &session::noop}, {"VRFY", &session::vrfy},
            {"QUIT", &session::quit},
        };
        const auto [name, argument] = cutWord(text);
        for (const auto& verb : verbs) {
            if (SameIgnoringCase(name, verb.name)) return (this->*verb.answer)(argument);
        }
        return reply("502 5.5.1 not here");
    }

    Result<void> ehlo(std::string_view) {
        // A new greeting also drops a mail that has been started, as RSET does.
        transaction.reset();
        return reply(
            Format("250-tarnwel-helper\r\n250-AUTH PLAIN LOGIN\r\n250-SIZE {}\r\n250-8BITMIME\r\n"
                   "250 PIPELINING",
                   config.MaxSize));
    }

    Result<void> helo(std::string_view) {
        transaction.reset();
        return reply("250 tarnwel-helper");
    }

    Result<void> rset(std::string_view) {
        transaction.reset();
        return reply("250 2.0.0 OK");
    }

    Result<void> noop(std::string_view) { return reply("250 2.0.0 OK"); }
    // Answers the same for every address, so it doesn't tell which mailboxes exist.
    Result<void> vrfy(std::string_view) { return reply("252 2.5.0 can't say"); }

    Result<void> quit(std::string_view) {
        // The loop in run() ends after this answer, so commands sent behind QUIT are never read.
        leaving = true;
        return reply("221 2.0.0 bye");
    }

    // The number of prompts is the number of answers needed. Credentials sent along with the
    // command count as the first answer: "AUTH LOGIN <user>" skips the first prompt and is asked
    // only for the password.
    Result<void> auth(std::string_view argument) {
        const auto [mechanism, initial] = cutWord(argument);
        std::vector<std::string_view> prompts;
        if (SameIgnoringCase(mechanism, "PLAIN")) prompts = {"334 "};
        // "Username:" and "Password:"
        if (SameIgnoringCase(mechanism, "LOGIN"))
            prompts = {"334 VXNlcm5hbWU6", "334 UGFzc3dvcmQ6"};
        if (prompts.empty()) return reply("504 5.5.4 PLAIN or LOGIN");

        std::vector<std::string> answers;
        if (!initial.empty()) answers.emplace_back(initial);
        while (answers.size() < prompts.size()) {
            TRY(reply(prompts[answers.size()]));
            TRY(auto answer, lines.next(limited));
            // Ends the whole dialogue, unlike an overlong command, because the error leaves run().
            if (answer.tooLong()) return errLineTooLong;
            if (answer.text == "*") return reply("501 5.0.0 cancelled");
            answers.push_back(std::move(answer.text));
        }

        // Checks the password first, because looking for the mailbox may read the disk.
        const auto given = decodeCredentials(answers);
        if (!given || !crypto::SameSecret(AsBytes(given->password), AsBytes(config.Password)) ||
            !knownMailbox(given->user)) {
            // Bad encoding, a wrong password and an unknown mailbox all get this one answer, so
            // the client can't tell them apart.
            return reply("535 5.7.8 Authentication credentials invalid");
        }
        // From now on the client is also among the last to be disconnected when places run out.
        loggedIn = true;
        return reply("235 2.7.0 OK");
    }

    Result<void> mail(std::string_view argument) {
        if (!loggedIn) {
            // Under Serve all sessions share this flag, so the message is logged once, however
            // many clients try.
            if (!toldOfMissingLogin.exchange(true))
                config.Log("mailin: refused a mail without a login");
            return reply("530 5.7.0 Authentication required");
        }
        if (!beginsWith(argument, "FROM:")) return reply("501 5.5.4 MAIL FROM:<address>");
        // Replaces a mail that was begun but not finished, with its recipients. The sender's
        // address isn't looked at.
        transaction = Mail{};
        return reply("250 2.1.0 OK");
    }

    Result<void> rcpt(std::string_view argument) {
        constexpr std::string_view to = "TO:";
        // This also stands in for a login check, since only mail() creates a transaction and it
        // requires the login.
        if (!transaction) return reply("503 5.5.1 MAIL first");
        if (!beginsWith(argument, to)) return reply("501 5.5.4 RCPT TO:<address>");
        auto mailbox = knownMailbox(addressIn(Trim(argument.substr(to.size()))));
        if (!mailbox) {
            config.Log("mailin: a mail for an address the helper doesn't know");
            return reply("550 5.1.1 no such mailbox");
        }
        // Comes after the mailbox check, so an unknown address gets 550 even when the list is
        // full. The mail stays open: after a 17th recipient, DATA still delivers to the first 16.
        if (transaction->To.size() == maxRecipients) return reply("452 4.5.3 too many recipients");
        transaction->To.push_back(*std::move(mailbox));
        return reply("250 2.1.5 OK");
    }

    Result<void> data(std::string_view) {
        if (!transaction || transaction->To.empty()) return reply("503 5.5.1 RCPT first");
        Mail taken = *std::move(transaction);
        // Moving from an optional leaves it engaged, so it is reset explicitly. Whether the mail
        // is then taken or refused, the next one has to start with MAIL.
        transaction.reset();
        TRY(reply("354 end with <CRLF>.<CRLF>"));
        // Set once for the whole text, so sending it line by line doesn't gain more time.
        limited.SetLimit(config.Timeout);

        headerSection header;
        uint64_t size = 0;
        for (;;) {
            TRY(const auto next, lines.next(limited));
            if (next.text == "." && !next.tooLong()) break;
            size += next.size;
            // A mail that is too big is still read to its final dot, or its remaining lines would
            // be taken for commands. Past the limit nothing more is kept.
            if (size <= config.MaxSize) header.add(next);
        }
        // The size includes line ends but not the final dot line. With a limit of 5000, a single
        // line of 5000 octets passes and one of 5001 doesn't.
        if (size > config.MaxSize) return reply("552 5.3.4 too big");

        // Delivers the mail even if this answer fails: the camera may already be asleep again, but
        // it saw motion.
        auto answered = reply("250 2.0.0 OK");
        taken.Subject = subject(header.text);
        config.Deliver(taken);
        return answered;
    }

    // Turns "cam@HOME" into "cam" if the domain is ours and the mailbox is known. Serves both the
    // login's user name and the recipients. The domain is compared first, so Known isn't asked
    // about foreign addresses.
    std::optional<std::string> knownMailbox(std::string_view address) const {
        const size_t at = address.find('@');
        if (at == nowhere || !SameIgnoringCase(address.substr(at + 1), config.Domain)) {
            return std::nullopt;
        }
        std::string mailbox(address.substr(0, at));
        if (!config.Known(mailbox)) return std::nullopt;
        return mailbox;
    }

    Result<void> reply(std::string_view text) {
        return connection.Write(limited, AsBytes(std::string(text) + "\r\n"));
    }

    Stream& connection;
    const Config& config;
    std::atomic<bool>& loggedIn;
    std::atomic<bool>& toldOfMissingLogin;
    // Bounds every read and write of the dialogue, and ends with the context it was made from.
    Scope limited;
    lineSource lines;

    bool leaving = false;
    std::optional<Mail> transaction;  // from MAIL to the end of the text
};

// Shared by the list of places and the client's own thread, so it stays alive after being
// displaced until that thread is done with it.
struct client {
    const std::string address;
    const std::shared_ptr<Stream> connection;
    std::atomic<bool> loggedIn = false;
};

// The clients being served, oldest first.
class places {
public:
    // `cameras` starts with the configured addresses and grows in leave().
    explicit places(std::set<std::string> cameras) : cameras(std::move(cameras)) {}

    // Finds a place for the new client. Null if there is none.
    std::shared_ptr<client> take(std::shared_ptr<Stream> connection) {
        // A braced list is evaluated from left to right, so the address is read before the
        // connection is moved away. With parentheses the order wouldn't be guaranteed.
        const std::shared_ptr<client> newcomer(
            new client{connection->PeerHost(), std::move(connection)});
        const MutexLock lock(mutex);
        if (all.size() >= MaxConnections) {
            const auto leaving = placeFor(newcomer->address);
            if (!leaving) return nullptr;
            // The old client's thread is still running. It calls leave() later, which then finds
            // nothing to remove from the list.
            leaving->connection->Close();
            all.remove(leaving);
        }
        all.push_back(newcomer);
        return newcomer;
    }
    void leave(const std::shared_ptr<client>& one) {
        {
            const MutexLock lock(mutex);
            // While connected, a client is protected by `loggedIn` itself. Remembering the address
            // protects its later connections in the time before they log in.
            if (one->loggedIn) cameras.insert(one->address);
            all.remove(one);
        }
        // Outside the lock, so closing doesn't hold up those who want a place.
        one->connection->Close();
    }

private:
    // Returns the client to disconnect for a new one. Unverified clients go first: an attacker can
    // use any number of addresses, but not a camera's. A new address always gets a place.
    std::shared_ptr<client> placeFor(const std::string& address) REQUIRES(mutex) {
        // Works on a copy, so that narrowing the choice doesn't take anyone out of the real list.
        // The order, oldest first, is kept.
        auto candidates = all;
        std::erase_if(candidates, [&](const auto& one) REQUIRES(mutex) {
            return one->loggedIn || cameras.contains(one->address);
        });
        // If everyone is verified, all compete again.
        if (candidates.empty()) candidates = all;
        const auto holder = [](const auto& one) { return one->address; };
        // Only the candidates are counted. A camera's address therefore counts as new while
        // unverified clients hold places, even if the camera has other connections, and one of
        // those clients has to go.
        const bool isNew = std::ranges::count(candidates, address, holder) == 0;
        const auto found = isNew ? FindLargestHolder(candidates, holder).Oldest
                                 : FindPlaceFor(address, candidates, holder);
        return found != candidates.end() ? *found : nullptr;
    }

    Mutex mutex;
    std::list<std::shared_ptr<client>> all GUARDED_BY(mutex);
    // Addresses of cameras and of clients that have logged in.
    std::set<std::string> cameras GUARDED_BY(mutex);
};

}  // namespace

Result<void> Serve(const Context& context, net::TcpListener& listener, const Config& config) {
    std::atomic<bool> toldOfMissingLogin = false;
    places taken(config.Addresses);
    // Declared last and so destroyed first: the threads use `taken` and the flag by reference.
    Threads threads;
    for (;;) {
        auto accepted = listener.Accept(context);
        if (!accepted) {
            // Done for every failure of Accept, but only the context's end counts as success.
            listener.Close();
            if (context.Ended()) return {};
            return accepted.error();
        }
        const auto client = taken.take(*std::move(accepted));
        if (!client) continue;
        // The client is captured by value, because the loop's variable is gone in the next round
        // while the thread still runs.
        const bool started = threads.Start("mailin", [&, client] {
            RunCaught(config.Log, "mailin", [&] {
                (void)session(context, *client->connection, config, client->loggedIn,
                              toldOfMissingLogin)
                    .run();
            });
            taken.leave(client);
        });
        // Without a thread nobody else would give the place back.
        if (!started) taken.leave(client);
    }
}

void ServeConn(const Context& context, Stream& connection, const Config& config) {
    // With flags of its own, each call can log the missing login once, whereas Serve logs it once
    // for all its clients.
    std::atomic<bool> loggedIn = false, toldOfMissingLogin = false;
    // A failure has no one to go to.
    (void)session(context, connection, config, loggedIn, toldOfMissingLogin).run();
    connection.Close();
}

}  // namespace tarnwel::reolink::mailin
