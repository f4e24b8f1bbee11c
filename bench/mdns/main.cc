#include <cstdio>
#include <cstdlib>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "platform/mdns/group.h"
#include "platform/mdns/message.h"
#include "platform/net/interfaces.h"

using namespace tarnwel;

// mdns-asker INTERFACE PORT SECONDS: asks for commissionable nodes 200 times a second, from this
// port, and counts the answers. Answers to port 5353 go to everybody, those to port 0 (any port) to
// the asker only.
int main(int count, char** arguments) {
    if (count != 4) return 2;
    const auto interface = net::InterfaceIndex(arguments[1]);
    const auto port = static_cast<uint16_t>(std::atoi(arguments[2]));
    const int questions = 200 * std::atoi(arguments[3]);

    SystemClock clock;
    const auto context = Context::Root(clock);
    const auto group = mdns::groupOn(mdns::Family::IPv4, interface);
    const auto socket = *mdns::openFor(mdns::Family::IPv4, interface, port);
    if (port != 0 && !socket->Join(group.Host, interface)) return 1;
    int answers = 0;
    Thread listener("answers", [&] {
        Bytes buffer(mdns::maxMessageSize);
        while (const auto datagram = socket->Receive(context, buffer)) {
            if (mdns::Response::Parse(ByteView(buffer).first(datagram->Length))) answers++;
        }
    });
    const auto question = mdns::BrowseQuery(0, {{{"_matterc", "_udp", "local"}, mdns::TypePTR}});
    const auto start = clock.Now().Mono;
    for (int i = 1; i <= questions; i++) {
        const auto next = start + i * std::chrono::milliseconds(5);
        if (!socket->Send(question, group) || !Sleep(context, next - clock.Now().Mono)) return 1;
    }
    if (!Sleep(context, std::chrono::milliseconds(500))) return 1;
    socket->Close();
    listener.Join();
    std::printf("%d questions, %d answers\n", questions, answers);
    return 0;
}
