// One TCP connection for one question and its answer. Nothing here waits longer than a few seconds.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>

namespace platform
{
using AddressV4 = std::array<std::uint8_t, 4>;

std::optional<AddressV4> LookUpHost(const std::string &host);

class Connection
{
  public:
    Connection(const AddressV4 &address, std::uint16_t unPort); // IsOpen() tells whether it could be made
    Connection(const Connection &) = delete;
    Connection &operator=(const Connection &) = delete;
    ~Connection();

    bool IsOpen() const { return m_nSocket >= 0; }
    int Error() const { return m_nError; } // the system's number for what went wrong last

    bool Send(const void *pBytes, std::size_t nBytes); // all of them
    // The number of bytes received, 0 when the other side has closed, -1 when nothing came within a second.
    std::ptrdiff_t Receive(void *pBytes, std::size_t nRoom);

  private:
    int m_nSocket = -1;
    int m_nError = 0;
};
} // namespace platform
