// Single values that the machine's administrator or the user has set for the library: what other systems keep in a
// registry. Here they stand in two small text files,
//     /etc/quillmarch.conf                for the machine,
//     ~/.config/quillmarch.conf           for the user ($XDG_CONFIG_HOME instead of ~/.config where it is set),
// one "name=value" a line without blanks round the "=". A line "[subkey]" begins the values of a subkey; those above
// the first belong to none. Names match whatever the case of their letters; other lines mean nothing. A missing file
// means no values, and none is ever created here.
#pragma once

#include <optional>
#include <string>

namespace platform
{
std::string MachineValues(); // where they stand
std::string UserValues();

std::optional<std::string> ReadValue(const std::string &where, const std::string &subkey, const std::string &name);
} // namespace platform
