#include "host/FileChecks.h"

#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <vector>

#include "plugin/StateRecord.h"
#include "runtime/Streams.h"

namespace meshlo::host {
namespace {

namespace fs = std::filesystem;

/// Returns the absolute path of a file, with links resolved. On the command line, letter case matters.
fs::path ResolvePath(const std::string& path) {
  std::error_code error;
  const fs::path name = fs::absolute(path, error);
  const fs::path place = fs::weakly_canonical(name, error);  // writing replaces the target of a link
  return error ? name : place;
}

/// Throws an Exception if no file can be saved at this path.
void CheckCanSave(const std::string& path) {
  if (ToUtf8(ToUtf16(path)) != path) {  // the converted path would be that of another file
    throw Exception("Cannot create file \"" + path + "\". Its path is not in UTF-8.");
  }
  const fs::path file = ResolvePath(path);
  std::error_code error;
  const bool device = fs::is_other(fs::status(file, error));
  if (fs::is_directory(file, error)) {
    errno = EISDIR;
  } else if (::access((device ? file : file.parent_path() / ".").c_str(), device ? W_OK : W_OK | X_OK) == 0) {
    return;
  }
  throw Exception("Cannot create file \"" + path + "\". " + std::strerror(errno));
}

/// Throws an Exception if an output would overwrite another file of the command line. Only --out may replace the file
/// of --in, and --save that of --state.
void CheckFilesAreKept(const Options& options) {
  struct File {
    const char* Option;
    const std::string& Name;
    const std::string* Successor = nullptr;
  };
  std::vector<File> files = {{"--in", options.In, &options.Out},
                             {"--state", options.State, &options.Save},
                             {"--out", options.Out},
                             {"--save", options.Save},
                             {"--log", options.Log},
                             {"--picture", options.Picture}};
  for (const std::string& plugin : options.Add) {
    if (plugin.find('/') != std::string::npos) files.push_back({"--add", plugin});  // others are names
  }
  for (const File& file : files) {
    std::error_code error;
    if (file.Name.empty() || fs::is_other(fs::status(file.Name, error))) continue;
    for (const std::string* const written : {&options.Out, &options.Save, &options.Log, &options.Picture}) {
      if (written->empty() || written == &file.Name || written == file.Successor) continue;
      if (!IsSameFile(*written, file.Name)) continue;
      throw Exception("\"" + *written + "\" would be overwritten, but " + file.Option + " needs it.");
    }
  }
}

/// Returns whether the file is a project, of this or any other version.
bool IsProject(const std::string& path) {
  if (!HoldsData(path)) return false;
  std::uint32_t words[2] = {};  // version and first chunk
  std::ifstream(path, std::ios::binary).read(reinterpret_cast<char*>(words), sizeof words);
  return words[0] < 256 && words[1] == StateChunk::Global;
}

/// Throws an Exception if an output would overwrite a project. Only --save may do that, and only if the project was
/// opened from the same file.
void CheckProjectsAreKept(const Options& options) {
  for (const std::string* const file : {&options.Out, &options.Log, &options.Picture}) {
    if (IsProject(*file)) throw Exception("\"" + *file + "\" is a project. It would be overwritten.");
  }
  if (!HoldsData(options.Save)) return;
  if (!options.State.empty() && IsSameFile(options.Save, options.State)) return;
  const std::string option = options.Command == "edit" ? "edit " : "--state ";
  throw Exception("\"" + options.Save + "\" exists and would be overwritten. To open it, use \"" + option +
                  options.Save + "\".");
}

}  // namespace

void CheckFiles(const Options& options) {
  for (const std::string* const file : {&options.Out, &options.Save, &options.Log, &options.Picture}) {
    try {
      if (IsWriteProtected(*file)) throw Exception("Cannot write file \"" + *file + "\". It is write-protected.");
      if (!file->empty() && file != &options.Log) CheckCanSave(*file);
    } catch (const Exception& error) {
      if (file != &options.Save || options.Project.empty() || !HoldsData(*file)) throw;
      throw Exception(std::string(error.what()) + "\nTo open it anyway, use \"edit --state " + *file + "\".");
    }
  }
  CheckFilesAreKept(options);
  CheckProjectsAreKept(options);
}

void CheckCanRead(const std::string& path) {
  std::error_code error;
  if (!fs::exists(path, error) && !error)
    throw Exception("Cannot open file \"" + path + "\". " + std::strerror(ENOENT));
  if (fs::is_other(fs::status(path, error))) {
    throw Exception("\"" + path + "\" is a pipe or a device. Only files can be read.");
  }
}

bool HoldsData(const std::string& file) {
  std::error_code error;
  return fs::is_regular_file(file, error) && fs::file_size(file, error) > 0;
}

bool IsSameFile(const std::string& a, const std::string& b) { return ResolvePath(a) == ResolvePath(b); }

}  // namespace meshlo::host
