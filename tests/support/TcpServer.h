// A server on 127.0.0.1 that takes one request and gives one answer, or none.
#pragma once

#include <arpa/inet.h>
#include <cstdint>
#include <netinet/in.h>
#include <stdexcept>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>

enum class Behaviour { Answer, StaySilent, CloseAtOnce };

class TcpServer
{
  public:
    // The socket listens before the thread starts, so a client can connect as soon as the
    // constructor returns. Port 0 lets the system choose a free one, which getsockname then reads
    // back.
    explicit TcpServer(Behaviour behaviour, std::uint16_t unPort = 0) : m_nListener(socket(AF_INET, SOCK_STREAM, 0))
    {
        sockaddr_in address = {};
        address.sin_family = AF_INET;
        address.sin_port = htons(unPort);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        const int nYes = 1;
        // Lets a fixed port be bound again while connections of an earlier server still linger on
        // it.
        setsockopt(m_nListener, SOL_SOCKET, SO_REUSEADDR, &nYes, sizeof nYes);
        socklen_t nSize = sizeof address;
        if (bind(m_nListener, reinterpret_cast<sockaddr *>(&address), nSize) != 0 || listen(m_nListener, 1) != 0)
            throw std::runtime_error("no port for the test server");
        getsockname(m_nListener, reinterpret_cast<sockaddr *>(&address), &nSize);
        m_unPort = ntohs(address.sin_port);
        m_thread = std::thread([this, behaviour] { Serve(behaviour); });
    }
    TcpServer(const TcpServer &) = delete;
    // Request joins the thread, as destroying a joinable std::thread would end the program.
    ~TcpServer() { Request(); }

    std::uint16_t Port() const { return m_unPort; }

    // All that was received; empty when nobody called. The server ends.
    const std::string &Request()
    {
        // The join comes before m_request is read, because the server thread appends to it until
        // then. Later calls find nothing to join and return the same text.
        if (m_thread.joinable()) {
            shutdown(m_nListener, SHUT_RDWR); // wakes a server that nobody has called
            m_thread.join();
            close(m_nListener);
        }
        return m_request;
    }

  private:
    void Serve(Behaviour behaviour)
    {
        const int nClient = accept(m_nListener, nullptr, nullptr);
        if (nClient < 0)
            return;
        char aPart[4096];
        // CloseAtOnce skips the loop. Otherwise it reads until the client closes or fails, and
        // answers after the first part received, even if more follows.
        for (bool bAnswered = false; behaviour != Behaviour::CloseAtOnce;) {
            const ssize_t nReceived = recv(nClient, aPart, sizeof aPart, 0);
            if (nReceived <= 0)
                break;
            m_request.append(aPart, std::size_t(nReceived));
            if (behaviour == Behaviour::Answer && !bAnswered) {
                // MSG_NOSIGNAL keeps a client that has already gone from killing the test with
                // SIGPIPE.
                send(nClient, "HTTP/1.1 200 OK\r\n\r\n", 19, MSG_NOSIGNAL);
                bAnswered = true;
            }
        }
        close(nClient);
    }

    int m_nListener;
    std::uint16_t m_unPort = 0;
    std::string m_request;
    std::thread m_thread;
};
