#include "platform/Socket.h"

#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace platform
{
namespace
{
constexpr int CONNECT_LIMIT = 3000, SEND_LIMIT = 3000, RECEIVE_LIMIT = 1000; // milliseconds

// The socket never blocks by itself: every wait is here, and ends.
bool WaitFor(int nSocket, short nEvent, int nMilliseconds)
{
    pollfd wanted = {nSocket, nEvent, 0};
    int nReady;
    do {
        nReady = poll(&wanted, 1, nMilliseconds);
    } while (nReady < 0 && errno == EINTR);
    if (nReady == 0)
        errno = ETIMEDOUT;
    return nReady > 0;
}

int WaitForConnect(int nSocket)
{
    if (!WaitFor(nSocket, POLLOUT, CONNECT_LIMIT))
        return errno;
    int nError = 0;
    socklen_t nSize = sizeof nError;
    return getsockopt(nSocket, SOL_SOCKET, SO_ERROR, &nError, &nSize) == 0 ? nError : errno;
}
} // namespace

std::optional<AddressV4> LookUpHost(const std::string &host)
{
    addrinfo wanted = {}, *pFound = nullptr;
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    if (host.empty() || getaddrinfo(host.c_str(), nullptr, &wanted, &pFound) != 0 || !pFound)
        return std::nullopt;
    AddressV4 address;
    std::memcpy(address.data(), &reinterpret_cast<const sockaddr_in *>(pFound->ai_addr)->sin_addr, address.size());
    freeaddrinfo(pFound);
    return address;
}

Connection::Connection(const AddressV4 &address, std::uint16_t unPort)
{
    m_nSocket = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    sockaddr_in target = {};
    target.sin_family = AF_INET;
    target.sin_port = htons(unPort);
    std::memcpy(&target.sin_addr, address.data(), address.size());
    if (m_nSocket < 0 ||
        (connect(m_nSocket, reinterpret_cast<const sockaddr *>(&target), sizeof target) != 0 && errno != EINPROGRESS))
        m_nError = errno;
    else
        m_nError = WaitForConnect(m_nSocket);
    if (m_nError != 0 && m_nSocket >= 0) {
        close(m_nSocket);
        m_nSocket = -1;
    }
}

Connection::~Connection()
{
    if (m_nSocket >= 0)
        close(m_nSocket);
}

bool Connection::Send(const void *pBytes, std::size_t nBytes)
{
    const char *pNext = static_cast<const char *>(pBytes);
    while (nBytes > 0) {
        ssize_t nSent = -1;
        if (WaitFor(m_nSocket, POLLOUT, SEND_LIMIT))
            nSent = send(m_nSocket, pNext, nBytes, MSG_NOSIGNAL); // the signal would end the host
        if (nSent < 0) {
            m_nError = errno;
            return false;
        }
        pNext += nSent;
        nBytes -= std::size_t(nSent);
    }
    return true;
}

std::ptrdiff_t Connection::Receive(void *pBytes, std::size_t nRoom)
{
    const ssize_t nReceived = WaitFor(m_nSocket, POLLIN, RECEIVE_LIMIT) ? recv(m_nSocket, pBytes, nRoom, 0) : -1;
    if (nReceived < 0)
        m_nError = errno;
    return nReceived;
}
} // namespace platform
