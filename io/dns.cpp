// A resolver that asks the servers that it is told (RFC 1035). The C library's asks those of the system, one after the
// other.

#include "io/dns.h"

#include <arpa/inet.h>
#include <arpa/nameser.h>
#include <poll.h>
#include <resolv.h>
#include <strings.h>

#include <algorithm>
#include <chrono>
#include <sstream>

#include "io/descriptor.h"
#include "io/files.h"
#include "support/random.h"

namespace quillmere {

namespace {

constexpr std::size_t servers_at_a_time = 2;
constexpr int rounds = 3;
constexpr std::chrono::seconds time_of_a_round(5);

using Found = std::expected<std::vector<std::string>, std::string>;

/// What one server has to say.
struct Reply {
    enum Kind : std::uint8_t {
        Foreign,  // not an answer to this question: somebody may be guessing
        Cut,      // the whole answer takes a stream
        Failed,   // another server may do better
        Final,
    } kind;
    Found found = std::unexpected<std::string>("the server refuses");
};

/// One question about a name, in the form in which it is sent.
class Question {
public:
    Question(const std::string& name, ns_type type) : type_(type) {
        std::byte id[2];
        fill_random(id);
        message_.assign(reinterpret_cast<const char*>(id), sizeof id);
        message_ += {1, 0, 0, 1, 0, 0, 0, 0, 0, 0};  // recursion is desired; one question
        unsigned char packed[NS_MAXCDNAME];
        const int size = ns_name_compress(name.c_str(), packed, sizeof packed, nullptr, nullptr);
        message_.append(reinterpret_cast<const char*>(packed), static_cast<std::size_t>(std::max(size, 0)));
        message_ += {0, static_cast<char>(type), 0, ns_c_in};
        none_ = "no record found for " + name + (type == ns_t_a ? " A IN" : " AAAA IN");
    }

    Found ask(std::span<const Address> servers) const {
        Found found = std::unexpected<std::string>("No connections available");
        for (int round = 0; round < rounds && !servers.empty(); ++round) {
            const std::size_t first = round * servers_at_a_time < servers.size() ? round * servers_at_a_time : 0;
            const auto some = servers.subspan(first, std::min(servers_at_a_time, servers.size() - first));
            Reply reply = ask_at_once(some);
            found = std::move(reply.found);
            if (reply.kind == Reply::Final) break;
        }
        return found;
    }

private:
    /// The first final reply, or the last failure.
    Reply ask_at_once(std::span<const Address> servers) const;
    Reply ask_by_stream(const Address& server) const;
    Reply read(std::string_view message) const;

    ns_type type_;
    std::string message_, none_;
};

Reply failed(const IoError& error) { return {Reply::Failed, std::unexpected("io error: " + error.text)}; }

Reply Question::ask_at_once(std::span<const Address> servers) const {
    using Clock = std::chrono::steady_clock;
    const Clock::time_point end = Clock::now() + time_of_a_round;
    Reply reply{Reply::Failed, std::unexpected<std::string>("request timed out")};
    std::vector<Descriptor> sockets;
    std::vector<pollfd> waiting;
    for (const Address& server : servers) {
        // Connected, it takes answers of this server only.
        Descriptor& made = sockets.emplace_back(::socket(server.family(), SOCK_DGRAM | SOCK_CLOEXEC, 0));
        const bool sent = made && !::connect(made.number(), server.data(), server.size()) &&
                          ::send(made.number(), message_.data(), message_.size(), 0) >= 0;
        if (!sent) reply = failed(system_error());
        waiting.push_back({sent ? made.number() : -1, POLLIN, 0});
    }
    while (std::ranges::any_of(waiting, [](const pollfd& each) { return each.fd >= 0; })) {
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now()).count();
        if (left <= 0) return {Reply::Failed, std::unexpected<std::string>("request timed out")};
        if (::poll(waiting.data(), waiting.size(), static_cast<int>(left)) <= 0) continue;
        for (std::size_t at = 0; at < waiting.size(); ++at) {
            if (waiting[at].fd < 0 || !waiting[at].revents) continue;
            char message[NS_PACKETSZ];
            const ssize_t size = ::recv(waiting[at].fd, message, sizeof message, MSG_DONTWAIT);
            Reply next = size < 0 ? failed(system_error()) : read({message, static_cast<std::size_t>(size)});
            if (next.kind == Reply::Foreign) continue;
            if (next.kind == Reply::Cut) next = ask_by_stream(servers[at]);
            if (next.kind == Reply::Final) return next;
            reply = std::move(next);
            waiting[at].fd = -1;
        }
    }
    return reply;
}

Reply Question::ask_by_stream(const Address& server) const {
    const Descriptor stream(::socket(server.family(), SOCK_STREAM | SOCK_CLOEXEC, 0));
    const timeval time{time_of_a_round.count(), 0};
    for (const int option : {SO_RCVTIMEO, SO_SNDTIMEO})
        setsockopt(stream.number(), SOL_SOCKET, option, &time, sizeof time);
    const auto receive = [&](char* place, std::size_t size) {
        return ::recv(stream.number(), place, size, MSG_WAITALL) == static_cast<ssize_t>(size);
    };
    // Messages have their length in front.
    const auto length = static_cast<std::uint16_t>(message_.size());
    const std::string sent = std::string{static_cast<char>(length >> 8), static_cast<char>(length)} + message_;
    unsigned char size[2];
    if (::connect(stream.number(), server.data(), server.size()) ||
        ::send(stream.number(), sent.data(), sent.size(), MSG_NOSIGNAL) < 0 ||
        !receive(reinterpret_cast<char*>(size), 2))
        return failed(system_error());
    std::string message(size[0] << 8 | size[1], '\0');
    if (!receive(message.data(), message.size())) return failed(system_error());
    Reply reply = read(message);
    if (reply.kind == Reply::Foreign || reply.kind == Reply::Cut) reply.kind = Reply::Failed;
    return reply;
}

Reply Question::read(std::string_view message) const {
    ns_msg answer;
    const std::string_view question = std::string_view(message_).substr(NS_HFIXEDSZ);
    if (ns_initparse(reinterpret_cast<const unsigned char*>(message.data()), static_cast<int>(message.size()),
                     &answer) ||
        !message.starts_with(message_.substr(0, NS_INT16SZ)) || !ns_msg_getflag(answer, ns_f_qr) ||
        message.substr(NS_HFIXEDSZ, question.size()) != question)
        return {Reply::Foreign};
    if (ns_msg_getflag(answer, ns_f_tc)) return {Reply::Cut};
    const int code = ns_msg_getflag(answer, ns_f_rcode);
    if (code != ns_r_noerror && code != ns_r_nxdomain) return {Reply::Failed};
    const int count = ns_msg_count(answer, ns_s_an);
    if (code == ns_r_nxdomain || count == 0) return {Reply::Final, std::unexpected(none_)};
    // Aliases come first, then the addresses of what they stand for.
    std::vector<std::string> addresses;
    for (int at = 0; at < count; ++at) {
        ns_rr record;
        if (ns_parserr(&answer, ns_s_an, at, &record))
            return {Reply::Failed, std::unexpected("proto error: bad answer")};
        const bool is_v4 = type_ == ns_t_a;
        if (ns_rr_type(record) != type_ || ns_rr_rdlen(record) != (is_v4 ? NS_INADDRSZ : NS_IN6ADDRSZ)) continue;
        addresses.push_back(address_text(is_v4 ? AF_INET : AF_INET6, ns_rr_rdata(record)));
    }
    if (addresses.empty()) return {Reply::Final, std::unexpected("No IP records found")};
    return {Reply::Final, std::move(addresses)};
}

/// The lines that name it, by the same preference. The file has addresses in front of names, and comments behind "#".
std::vector<std::string> find_in_hosts_file(const std::string& name) {
    std::vector<std::string> by_family[2];
    std::istringstream lines(read_file("/etc/hosts").value_or(""));
    for (std::string line; std::getline(lines, line);) {
        std::istringstream words(line.substr(0, line.find('#')));
        std::string host;
        words >> host;
        const auto address = Address::parse(host, 0);
        if (!address) continue;
        for (std::string word; words >> word;) {
            if (strcasecmp(word.c_str(), name.c_str())) continue;
            by_family[address->family() != AF_INET].push_back(address->host());
            break;
        }
    }
    return by_family[by_family[0].empty()];
}

}

Found look_up(const std::string& name, std::span<const Address> servers) {
    if (const auto address = Address::parse(name, 0)) return std::vector{address->host()};
    const std::string plain = name.ends_with('.') ? name.substr(0, name.size() - 1) : name;
    if (plain.empty() || plain.ends_with('.') || plain.contains('\0') || !res_hnok(plain.c_str()))
        return std::unexpected("proto error: not a valid domain name");
    if (auto listed = find_in_hosts_file(plain); !listed.empty()) return listed;
    if (strcasecmp(plain.c_str() + plain.rfind('.') + 1, "localhost") == 0)
        return std::vector<std::string>{"127.0.0.1"};
    const Found v4 = Question(plain, ns_t_a).ask(servers);
    return v4 ? v4 : Question(plain, ns_t_aaaa).ask(servers);
}

}
