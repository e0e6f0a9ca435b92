#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "support/Paths.h"

namespace fs = std::filesystem;

namespace {

/// Returns the layers from the bottom up. A file may include headers of its own layer and of those before it. The
/// folders of "toolkit" count as layers.
std::vector<std::string> Layers() {
  std::istringstream names(MESHLO_LAYERS);
  std::vector<std::string> layers{std::istream_iterator<std::string>(names), {}};
  const auto toolkit = std::ranges::find(layers, "toolkit");
  if (toolkit == layers.end()) return layers;
  constexpr const char* Folders[] = {"look", "painting", "forms", "scrolling", "menus", "text", "buttons"};
  std::vector<std::string> inside;
  for (const char* folder : Folders) inside.push_back(std::string("toolkit/") + folder);
  layers.insert(layers.erase(toolkit), inside.begin(), inside.end());
  return layers;
}

int LayerOf(const std::string& path) {
  static const std::vector<std::string> layers = Layers();
  const auto found =
      std::ranges::find_if(layers, [&](const std::string& name) { return path.starts_with(name + "/"); });
  return found == layers.end() ? -1 : static_cast<int>(found - layers.begin());
}

}  // namespace

TEST(Layers, NoIncludePointsUpward) {
  const fs::path root = fs::path(SourceDir()) / "src";
  constexpr std::string_view start = "#include \"";
  int read = 0;
  for (const auto& entry : fs::recursive_directory_iterator(root)) {
    const std::string extension = entry.path().extension().string();
    if (extension != ".h" && extension != ".cpp" && extension != ".inc") continue;
    const std::string file = fs::relative(entry.path(), root).string();
    const int layer = LayerOf(file);
    EXPECT_GE(layer, 0) << file << " is in no layer";
    ++read;
    std::ifstream stream(entry.path());
    std::string line;
    for (int number = 1; std::getline(stream, line); ++number) {
      if (!line.starts_with(start)) continue;
      const std::string target = line.substr(start.size(), line.rfind('"') - start.size());
      const int below = LayerOf(target);
      EXPECT_TRUE(target.find("..") == std::string::npos && below >= 0 && below <= layer)
          << file << ":" << number << " includes " << target;
    }
  }
  EXPECT_GT(read, 0);
}
