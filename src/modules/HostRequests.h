#pragma once

#include <cstdint>

#include "runtime/Text.h"

namespace meshlo {

/// What hosted native plug-ins ask of the real host, whichever module they are in. Operations that are named after a
/// number pass that request or call of the native plug-in interface on: pointers travel as integers. Any thread.
class THostRequestsIf {
 public:
  virtual ~THostRequestsIf() = default;

  virtual String HostRequest14(StringView text) = 0;
  virtual void HostRequest16(std::int64_t value, std::int64_t index) = 0;
  virtual String HostRequest28(StringView text) = 0;
  virtual void HostRequest32(StringView text, bool flag) = 0;
  virtual void HostRequest42(StringView text, std::int64_t index) = 0;
  virtual void HostRequest43(StringView text) = 0;
  virtual void ShowFileInBrowser(StringView fileName) = 0;
  virtual std::int64_t GetHostWindow() = 0;
  virtual std::int64_t HostRequest48() = 0;
  virtual String HostRequest7(StringView text, std::int64_t index) = 0;
  virtual void HostRequest17(std::int64_t index, std::int64_t value) = 0;
  /// The text comes back edited; false when the user declined.
  virtual bool HostCall26(String& text, std::int64_t value, std::int64_t flags, std::int64_t tag) = 0;
  virtual std::int64_t HostCall27(std::int64_t index, std::int64_t value) = 0;
  /// record: 108 bytes, filled by the host.
  virtual std::int64_t HostCall36(void* record, std::int64_t buffer) = 0;
  /// record: 552 bytes, filled by the host.
  virtual std::int64_t HostCall43(void* record, std::int64_t index, std::int64_t value) = 0;
  virtual std::int64_t GetHostTimeInt() = 0;
  virtual double GetHostTimeFloat() = 0;
  virtual std::int64_t HostCall31(std::int64_t value) = 0;
  /// selector: 0 for host request 36, 1 for 37.
  virtual void HostTimeQuery(int selector, std::int64_t index, std::int64_t value) = 0;
  virtual bool QueryHostRange(std::int64_t index, std::int64_t (&range)[2]) = 0;
  virtual std::uint64_t NextUniqueID() = 0;
  virtual void HostRequest59() = 0;
  virtual void HostRequest60(std::int64_t index, std::int64_t value) = 0;
  virtual String HostRequest61(std::int64_t index) = 0;
  virtual void FileDraggedOut() = 0;
  virtual void HostRequest64() = 0;
  virtual void HostRequest66(std::int64_t index, std::int64_t value) = 0;
  virtual std::int64_t GetPluginMenuLayout() = 0;
  virtual void HostRequest70(std::int64_t index, StringView text) = 0;
  virtual std::int64_t HostRequest84(std::int64_t index, std::int64_t value) = 0;
  virtual void ReportEditorWindow(std::int64_t window, std::int64_t shown) = 0;
  virtual String HostRequest92() = 0;
  virtual std::uint32_t GetHostValue() = 0;
};

}  // namespace meshlo
