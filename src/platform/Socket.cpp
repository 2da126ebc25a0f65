#include "platform/Socket.h"

#include "platform/Clock.h"

#include <algorithm>
#include <arpa/inet.h>
#include <cerrno>
#include <cstring>
#include <memory>
#include <netdb.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

namespace platform
{
namespace
{
constexpr int LOOK_UP_LIMIT = 3000, CONNECT_LIMIT = 3000, SEND_LIMIT = 3000, RECEIVE_LIMIT = 1000; // milliseconds

// The socket never blocks by itself: every wait is here, and ends, however often a signal comes between.
bool WaitFor(int nSocket, short nEvent, int nMilliseconds)
{
    pollfd wanted = {nSocket, nEvent, 0};
    const std::uint32_t unStart = TickCount();
    int nReady;
    do {
        nReady = poll(&wanted, 1, std::max(nMilliseconds - int(TickCount() - unStart), 0));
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

// The system's own look-up waits half a minute for name servers that are silent. One that takes too long goes on
// without us, so what it works with is not on the stack.
std::optional<AddressV4> LookUpHost(const std::string &host)
{
    struct LookUp {
        std::string host;
        addrinfo wanted = {};
        gaicb request = {};
    };
    auto pLookUp = std::make_unique<LookUp>();
    pLookUp->host = host;
    pLookUp->wanted.ai_family = AF_INET;
    pLookUp->wanted.ai_socktype = SOCK_STREAM;
    pLookUp->request.ar_name = pLookUp->host.c_str();
    pLookUp->request.ar_request = &pLookUp->wanted;
    gaicb *pRequest = &pLookUp->request;
    if (host.empty() || getaddrinfo_a(GAI_NOWAIT, &pRequest, 1, nullptr) != 0)
        return std::nullopt;
    const std::uint32_t unStart = TickCount();
    for (int nLeft = LOOK_UP_LIMIT; nLeft > 0 && gai_error(pRequest) == EAI_INPROGRESS;
         nLeft = LOOK_UP_LIMIT - int(TickCount() - unStart)) {
        const timespec left = {nLeft / 1000, nLeft % 1000 * 1000000L};
        gai_suspend(&pRequest, 1, &left);
    }
    if (gai_error(pRequest) == EAI_INPROGRESS && gai_cancel(pRequest) != EAI_CANCELED) {
        pLookUp.release(); // the look-up's own from here on
        return std::nullopt;
    }
    if (gai_error(pRequest) != 0 || !pRequest->ar_result)
        return std::nullopt;
    AddressV4 address;
    const auto *pFound = reinterpret_cast<const sockaddr_in *>(pRequest->ar_result->ai_addr);
    std::memcpy(address.data(), &pFound->sin_addr, address.size());
    freeaddrinfo(pRequest->ar_result);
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
