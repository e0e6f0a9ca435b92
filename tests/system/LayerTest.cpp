/*
 * Checks the folder structure of the sources against the layers that the build passes in
 * MESHLO_LAYERS. Layers() expands that text into one set of allowed layers for each layer. The
 * test then walks the two source roots, finds the layer of a file and of each quoted include by
 * LayerOf(), and looks the second up in the set of the first.
 */
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <sstream>
#include <string>
#include <string_view>

#include "support/Paths.h"

namespace fs = std::filesystem;

namespace {

/// The folders of "toolkit" are layers, too. Each can use those before it.
constexpr const char* ToolkitFolders[] = {"look", "painting", "forms", "scrolling", "menus", "text", "buttons"};

/// Returns the layers, each with all layers whose headers it may include.
std::map<std::string, std::set<std::string>> Layers() {
  std::map<std::string, std::set<std::string>> layers;
  std::istringstream lines(MESHLO_LAYERS);  // "runtime,platform runtime,bindings platform"
  for (std::string line; std::getline(lines, line, ',');) {
    std::istringstream names(line);
    std::string layer;
    names >> layer;
    std::set<std::string> allowed;
    // Copies the finished set of each used layer, so permission is passed on: in the example
    // above, "bindings" gets "platform" and with it "runtime". A layer must be listed after those
    // it uses, or at() throws.
    for (std::string used; names >> used;) allowed.insert(layers.at(used).begin(), layers.at(used).end());
    if (layer == "toolkit") {
      for (const std::string folder : ToolkitFolders) {
        allowed.insert("toolkit/" + folder);
        // Stores the set as it is at this step, so "toolkit/painting" may use "toolkit/look" but
        // not the reverse.
        layers["toolkit/" + folder] = allowed;
      }
    } else {
      allowed.insert(layer);
    }
    layers[layer] = allowed;
  }
  return layers;
}

/// Returns the layer of a file, such as "window" or "toolkit/menus".
std::string LayerOf(const std::string& path) {
  // The search starts behind "toolkit/", so "toolkit/menus/Menu.h" gives "toolkit/menus" and not
  // "toolkit". A path without a further slash is returned whole.
  const std::size_t start = path.starts_with("toolkit/") ? std::string_view("toolkit/").size() : 0;
  return path.substr(0, path.find('/', start));
}

}  // namespace

TEST(Layers, IncludeOnlyWhatTheyName) {
  const auto layers = Layers();
  constexpr std::string_view start = "#include \"";
  for (const char* const part : {"/libs", "/src"}) {
    const fs::path root = SourceDir() + part;
    int read = 0;
    for (const auto& entry : fs::recursive_directory_iterator(root)) {
      const std::string extension = entry.path().extension().string();
      if (extension != ".h" && extension != ".cpp" && extension != ".inc") continue;
      const std::string file = fs::relative(entry.path(), root).string();
      const auto layer = layers.find(LayerOf(file));
      ASSERT_NE(layer, layers.end()) << file << " is in no layer";
      ++read;
      std::ifstream stream(entry.path());
      std::string line;
      for (int number = 1; std::getline(stream, line); ++number) {
        if (!line.starts_with(start)) continue;
        const std::string target = line.substr(start.size(), line.rfind('"') - start.size());
        // A path with ".." is refused because LayerOf() looks just at its beginning and would take
        // "look/../x" for "look".
        EXPECT_TRUE(layer->second.contains(LayerOf(target)) && target.find("..") == std::string::npos)
            << file << ":" << number << " includes " << target;
      }
    }
    // Without this, a folder without sources would pass.
    EXPECT_GT(read, 0) << root;
  }
}
