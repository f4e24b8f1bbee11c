#include "internal/webtls/sniff.h"

#include "platform/tls/connection.h"

namespace tarnwel::webtls {
namespace {

class sniffer final : public net::TcpListener {
public:
    sniffer(std::unique_ptr<net::TcpListener> listener, std::function<tls::Identity()> identity)
        : listener(std::move(listener)), identity(std::move(identity)) {}

    Result<std::unique_ptr<Stream>> Accept(const Context& context) override {
        TRY(auto stream, listener->Accept(context));
        return tls::AcceptEither(std::move(stream), identity());
    }
    void Close() override { listener->Close(); }
    net::Endpoint Local() const override { return listener->Local(); }

private:
    const std::unique_ptr<net::TcpListener> listener;
    const std::function<tls::Identity()> identity;
};

}  // namespace

std::unique_ptr<net::TcpListener> Sniff(std::unique_ptr<net::TcpListener> listener,
                                        std::function<tls::Identity()> identity) {
    return std::make_unique<sniffer>(std::move(listener), std::move(identity));
}

}  // namespace tarnwel::webtls
