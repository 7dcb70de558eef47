#pragma once

#include <memory>
#include <string>

#include "io/address.h"
#include "io/socket.h"

namespace quillmere {

/// A UDP socket. All functions are called on the channel's thread; those that wait keep the socket alive.
class Datagram : public std::enable_shared_from_this<Datagram> {
public:
    Datagram(IoChannel& channel, Descriptor descriptor);

    struct Packet {
        std::string bytes;
        Address from;
    };
    /// The next packet, first come, first served. What is longer than `most` is cut off.
    Async<Io<Packet>> receive(std::size_t most);
    Async<Io<>> send(std::string bytes, Address to);
    /// Everything that waits ends with ECANCELED.
    void close();

    Io<> set_broadcast(bool on);
    Io<> set_multicast_ttl(int ttl);
    /// Whether groups that this machine belongs to get what it sends to them.
    Io<> set_multicast_loop(bool on);
    /// Begins or ends to receive what is sent to a group, on one interface; 0: on the system's choice.
    Io<> set_membership(const Address& group, unsigned interface, bool member);

    const Address local;

private:
    Io<Packet> try_receive(std::size_t most);

    Socket socket_;
    Gate receiving_;
    bool closed_ = false;
};

Io<std::shared_ptr<Datagram>> bind_datagram(IoChannel& channel, const Address& address);

/// The number of the interface that has an address; 0 for the address of all of them.
Io<unsigned> find_interface(const Address& address);

}
