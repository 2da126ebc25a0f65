/*
 * Sends a block of data as an HTTP POST to a server that the caller or the settings file names,
 * and logs the start of the answer. Fenra_UploadData checks its arguments and then, inside a
 * guarded call, picks the server and has the whole request built in memory. FenraSend finds the
 * address, connects, sends and waits for an answer. Each step that fails ends the upload with no
 * result for the caller.
 */
#include "base/FenraManager.h"

#include "base/Guard.h"
#include "base/Log.h"
#include "base/Settings.h"
#include "base/SettingsFile.h"
#include "platform/Socket.h"

#include <cstring>
#include <optional>
#include <string>

namespace
{
constexpr std::uint16_t UPLOAD_PORT = 18080;
constexpr int ANSWER_TRIES = 5;
constexpr std::size_t ANSWER_SIZE = 1024;

struct Server {
    std::string host; // as the request names it
    std::uint16_t unPort;
    std::optional<platform::AddressV4> address; // none: the name is still to be looked up
};

std::string ReadTextSetting(const char *szKey)
{
    return ReadIniText(SETTINGS_FILE, "Quillmarch", szKey).value_or("");
}

std::optional<platform::AddressV4> ParseAddress(const char *szText)
{
    platform::AddressV4 address;
    // Null is tested before parsing, so an absent address and a malformed one both give none.
    return szText && ParseDottedQuad(szText, address.data()) == 4 ? std::optional(address) : std::nullopt;
}

std::string Sanitized(const char *szText)
{
    // The copy serves as a target of the source's length, which SanitizeQueryValue needs, and is
    // then cut at the new zero: "a b.txt" becomes "ab.txt", 6 characters instead of 7.
    std::string clean(szText);
    SanitizeQueryValue(szText, clean.data());
    clean.resize(std::strlen(clean.c_str()));
    return clean;
}

std::string MakeRequest(const Server &server, const void *pBody, std::int32_t BodyLen, const char *szLog,
                        const char *szFile)
{
    // Both names pass through Sanitized, since a blank, "&" or line break in them would change the
    // request line.
    std::string request = "POST /debug/uploadlog?logtype=" + Sanitized(szLog) + "&filename=" + Sanitized(szFile) +
                          " HTTP/1.1\r\n"
                          "Host: " +
                          server.host + ":" + std::to_string(server.unPort) +
                          "\r\n"
                          "Authorization: Bearer " +
                          ReadTextSetting("UPLOADTOKEN") +
                          "\r\n"
                          "User-Agent: Mozilla/5.0 (Macintosh; Intel Mac OS X 10.12; rv:53.0) Gecko/20100101 "
                          "Firefox/53.0\r\n"
                          "Content-Type: text/plain\r\n"
                          "Content-length: " +
                          std::to_string(BodyLen) + "\r\n\r\n";
    // Appended by length and not as a C string, so zeros in the body are sent too. BodyLen must
    // not be negative, which Fenra_UploadData has checked.
    return request.append(static_cast<const char *>(pBody), std::size_t(BodyLen));
}

void ReceiveAnswer(platform::Connection &connection)
{
    char aAnswer[ANSWER_SIZE];
    // Only a negative result is tried again. The first bytes received end the wait, so an answer
    // beyond ANSWER_SIZE is not read on.
    for (int i = 0; i < ANSWER_TRIES; ++i) {
        const std::ptrdiff_t nReceived = connection.Receive(aAnswer, sizeof aAnswer);
        if (nReceived > 0) {
            QM_LOG_AT(LOG_API, "bytes received: %d\n", int(nReceived));
            // The received bytes have no closing zero, hence the explicit length.
            QM_LOG_AT(LOG_API, "response: %.*s\n\n", int(nReceived), aAnswer);
            return;
        }
        QM_LOG_AT(LOG_API, "recv failed: %d (%d)\n", connection.Error(), i);
        if (nReceived == 0)
            return;
    }
}

void FenraSend(const Server &server, const std::string &request)
{
    std::optional<platform::AddressV4> address = server.address;
    // The caller's own address comes first, then the look-up of the host name, and last
    // UPLOADADDRESS. If that does not parse either, nothing is sent.
    if (!address)
        address = platform::LookUpHost(server.host);
    if (!address) {
        QM_LOG_AT(LOG_API, "gethostbyname failed, use default ip\n");
        address = ParseAddress(ReadTextSetting("UPLOADADDRESS").c_str());
    }
    if (!address)
        return;
    platform::Connection connection(*address, server.unPort);
    if (!connection.IsOpen()) {
        QM_LOG_AT(LOG_API, "connect failed: %d\n", connection.Error());
        return;
    }
    if (!connection.Send(request.data(), request.size())) {
        QM_LOG_AT(LOG_API, "send failed: %d\n", connection.Error());
        return;
    }
    QM_LOG_AT(LOG_API, "bytes sent: %zu\n", request.size());
    ReceiveAnswer(connection);
}
} // namespace

void SanitizeQueryValue(const char *szSource, char *szTarget)
{
    static constexpr char KEPT[] = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ-._";
    // None of the kept characters needs escaping in a query. Writing never gets ahead of reading,
    // so source and target may be the same buffer.
    for (; *szSource; ++szSource)
        if (std::strchr(KEPT, *szSource))
            *szTarget++ = *szSource;
    *szTarget = '\0';
}

int ParseDottedQuad(const char *szText, std::uint8_t *pAddress)
{
    constexpr std::size_t MAX_LENGTH = 16;
    // Looks at 17 characters at most, so a long or unterminated text is not scanned to its end.
    const std::size_t nLength = strnlen(szText, MAX_LENGTH + 1);
    if (nLength == 0 || nLength > MAX_LENGTH)
        return 0;
    int nParts = 0;
    std::uint64_t unValue = 0; // sixteen digits at most
    std::uint8_t aParts[4];
    for (const char *sz = szText;; ++sz) {
        if (*sz >= '0' && *sz <= '9') {
            unValue = unValue * 10 + std::uint64_t(*sz - '0');
            continue;
        }
        if ((*sz != '.' && *sz != '\0') || unValue > 255 || nParts == 4)
            return 0;
        aParts[nParts++] = std::uint8_t(unValue);
        unValue = 0;
        if (*sz == '\0')
            break;
    }
    if (nParts != 4)
        return 0;
    // pAddress is touched only on success; until then the parts stay in the local array.
    std::memcpy(pAddress, aParts, sizeof aParts);
    return 4;
}

void Fenra_UploadData(const void *pBody, std::int32_t BodyLen, const char *szLog, const char *szFile, const char *szIP,
                      std::uint16_t unPort)
{
    const LogScope scope(LOG_API, LOG_HERE);
    // A length of 0 is allowed and sends an empty body.
    if (!pBody || !szLog || !szFile || BodyLen < 0) {
        QM_LOG_AT(LOG_API, "input check failed\n");
        return;
    }
    const platform::Fault fault = Guarded([&] {
        const std::optional<platform::AddressV4> address = ParseAddress(szIP);
        // Logs the bare pointers of the two names before their texts are read, so that they are in
        // the log even if reading one faults. szIP may be null and is printed only once it has
        // parsed as an address.
        QM_LOG_AT(LOG_API, "pBody = %p, BodyLen = %d, szLog = %p, szFile = %p, szIP = %s\n", pBody, BodyLen,
                  static_cast<const void *>(szLog), static_cast<const void *>(szFile), address ? szIP : "DEFAULT");
        // A body shorter than BodyLen faults here, before any connection is made.
        ReadEveryPage(pBody, std::uint64_t(BodyLen));
        // unPort counts only with a valid szIP; the server of the settings gets UPLOAD_PORT,
        // whatever the caller passed.
        const Server server =
            address ? Server{szIP, unPort, address} : Server{ReadTextSetting("UPLOADHOST"), UPLOAD_PORT, std::nullopt};
        if (server.host.empty()) {
            QM_LOG_AT(LOG_API, "no upload server in the settings\n");
            return;
        }
        QM_LOG_AT(LOG_API, "before: szLog = %s, szFile = %s\n", szLog, szFile);
        FenraSend(server, MakeRequest(server, pBody, BodyLen, szLog, szFile));
    });
    if (fault)
        QM_LOG_AT(LOG_API, "exception catched\n");
}
