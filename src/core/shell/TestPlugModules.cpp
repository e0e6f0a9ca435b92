/*
 * Accepts calls to add or delete modules and does nothing.
 */
#include "core/shell/TestPlug.h"
namespace meshlo {
void TTestPlug::AddModuleWithParams(const TPluginLoadParams&) {}
void TTestPlug::DeleteModule(std::size_t, bool, bool) {}
}  // namespace meshlo
