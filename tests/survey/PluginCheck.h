#pragma once

#include <string>

namespace meshlo::survey {

/// How a plug-in is hosted: by its format's own class, inside the wrapper, or as a module of the graph in the host
/// program.
enum class Level { Format, Wrapper, Program };

/// Loads a plug-in, changes parameters, saves the state, restores it in other instances, and compares their audio.
/// Returns what went wrong, or an empty string. Call it in a separate process, which the plug-in may crash.
std::string CheckPlugin(Level level, const std::string& path);

/// The result for libraries that contain no plug-in, but are shared by other plug-ins.
inline constexpr char NoPlugin[] = "is not a plug-in";

}  // namespace meshlo::survey
