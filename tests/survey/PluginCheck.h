#pragma once

#include <string>

namespace meshlo::survey {

/// How a plug-in is hosted: by its format's own class, inside the wrapper, or as a module of the graph in the host
/// program.
enum class Level { Format, Wrapper, Program };

/// Loads a plug-in, changes parameters, saves it, restores another instance from that, compares their sound and unloads
/// both. The answer is what went wrong, empty for nothing. It may take the process down: give it one of its own.
std::string CheckPlugin(Level level, const std::string& path);

/// The answer for libraries that other plug-ins share.
inline constexpr char NoPlugin[] = "is no plug-in";

}  // namespace meshlo::survey
