#pragma once

// VST 3 modules are loaded by the host's font-cache library, once per process and file.

namespace meshlo {

/// Twenty-five entries that are not used here stand before the two that are.
class IVst3Module {
 public:
  virtual void Reserved0() = 0;
  virtual void Reserved1() = 0;
  virtual void Reserved2() = 0;
  virtual void Reserved3() = 0;
  virtual void Reserved4() = 0;
  virtual void Reserved5() = 0;
  virtual void Reserved6() = 0;
  virtual void Reserved7() = 0;
  virtual void Reserved8() = 0;
  virtual void Reserved9() = 0;
  virtual void Reserved10() = 0;
  virtual void Reserved11() = 0;
  virtual void Reserved12() = 0;
  virtual void Reserved13() = 0;
  virtual void Reserved14() = 0;
  virtual void Reserved15() = 0;
  virtual void Reserved16() = 0;
  virtual void Reserved17() = 0;
  virtual void Reserved18() = 0;
  virtual void Reserved19() = 0;
  virtual void Reserved20() = 0;
  virtual void Reserved21() = 0;
  virtual void Reserved22() = 0;
  virtual void Reserved23() = 0;
  virtual void Reserved24() = 0;
  /// The module leaves memory with its last user.
  virtual void Release() = 0;
  /// The view of an edit controller, nullptr when it has none.
  virtual void* CreateView(void* editController) = 0;

  void* Factory = nullptr;   // IPluginFactory
  void* Factory2 = nullptr;  // IPluginFactory2, or nullptr
};

/// The library's entry "CreateVST3Instance". The path is zero-terminated. nullptr when the module cannot be loaded.
using CreateVst3InstanceFunction = IVst3Module*(const char16_t* path);

}  // namespace meshlo
