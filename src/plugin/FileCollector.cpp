/*
 * Steps through the graph's hosted plug-ins and returns one file they use per call, keeping its
 * place between calls and holding the link lock during each.
 */
#include "plugin/FileCollector.h"

#include "plugin/MeshloPlug.h"

namespace meshlo {

const char* TFileCollector::NextFile(bool continued) {
  if (!continued) {
    module_ = 0;
    file_ = 0;
  }
  const std::scoped_lock lock(owner_.LinkLock());
  for (const auto& modules = owner_.Map->Modules(); module_ < modules.size(); ++module_, file_ = 0) {
    auto* const plugin = dynamic_cast<TModularPlugin*>(modules[module_].get());
    if (!plugin) continue;
    current_ = ToUtf8(plugin->GetUsedFile(file_));
    // An empty name ends this module's files, and the search goes on with file 0 of the next.
    if (current_.empty()) continue;
    ++file_;
    return current_.c_str();
  }
  return nullptr;
}

}  // namespace meshlo
