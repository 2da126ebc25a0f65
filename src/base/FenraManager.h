// Sends debug logs to the maker's log server, when the settings name one.
#pragma once

#include <cstdint>

// One request, whose outcome only the log tells. szIP is the dotted address of another server, with its port; null or
// anything else means the server of the settings file's section [Quillmarch]:
//   UPLOADHOST     its host name
//   UPLOADADDRESS  its dotted address, used when the name cannot be looked up
//   UPLOADTOKEN    what the server knows us by
void Fenra_UploadData(const void *pBody, std::int32_t BodyLen, const char *szLog, const char *szFile, const char *szIP,
                      std::uint16_t unPort);

// Keeps letters, digits, "-", "." and "_". szTarget has room for the whole source.
void SanitizeQueryValue(const char *szSource, char *szTarget);

// 4 when the text is an address of four numbers up to 255, else 0. A missing number counts as 0.
int ParseDottedQuad(const char *szText, std::uint8_t *pAddress);
