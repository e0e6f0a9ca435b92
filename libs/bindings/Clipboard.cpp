/*
 * Moves text, numbers and raw data between the program and the clipboard entries of the bridge.
 * Raw data travels in global memory blocks, which are locked only while a stream reads or writes
 * them. The inner scopes end the lock before a block is freed or handed over. Numbers travel as
 * text, which ParseValueText interprets when they are pasted.
 */
#include "bindings/Clipboard.h"

#include <algorithm>

#include "bindings/BridgeObjects.h"

namespace meshlo {
namespace {

/// A locked block of the clipboard's memory.
class LockedBlock {
 public:
  explicit LockedBlock(GlobalHandle block) : block_(block), data_(block ? Cocoa.QNGlobalLock(block) : nullptr) {}
  ~LockedBlock() {
    // A lock that failed must not be undone.
    if (data_) Cocoa.QNGlobalUnlock(block_);
  }
  LockedBlock(const LockedBlock&) = delete;
  LockedBlock& operator=(const LockedBlock&) = delete;

  void* Data() const { return data_; }

 private:
  GlobalHandle block_;
  void* data_;
};

constexpr std::int64_t MoveableBlock = 2;

}  // namespace

std::uint16_t RegisterClipboardFormat(StringView name) {
  return static_cast<std::uint16_t>(Cocoa.QNRegisterClipboardFormat(StringToCFString(name).get()));
}

TClipboard Clipboard() { return {}; }

bool TClipboard::HasFormat(std::uint16_t format) const { return Cocoa.QNClipboardHasFormat(format) != 0; }

String TClipboard::AsText() const { return CFStringToString(TBridgeText(Cocoa.QNClipboardGetText()).get()); }

void TClipboard::SetAsText(StringView value) const { Cocoa.QNClipboardSetText(StringToCFString(value).get()); }

// If the format or its data is missing, returns 0 and leaves the stream and its position alone.
std::int64_t GetClipboardDataToStream(std::uint16_t format, TStream& stream, std::int64_t maxSize) {
  if (!Clipboard().HasFormat(format)) return 0;
  const GlobalHandle block = Cocoa.QNClipboardGetData(format);
  if (!block) return 0;
  std::int64_t written = 0;
  {
    const LockedBlock locked(block);
    std::int64_t size = Cocoa.QNGlobalSize(block);
    if (maxSize != 0) size = std::min(size, maxSize);
    if (locked.Data()) written = stream.Write(locked.Data(), size);
  }
  // The block from QNClipboardGetData is owned here, so it is freed even if locking failed.
  Cocoa.QNGlobalFree(block);
  stream.SetPosition(0);
  return written;
}

bool PutClipboardData(std::uint16_t format, TStream& stream) {
  const std::int64_t size = stream.Size();
  const GlobalHandle block = Cocoa.QNGlobalAlloc(MoveableBlock, size);
  if (!block) return false;
  bool complete = false;
  {
    const LockedBlock locked(block);
    stream.SetPosition(0);
    // A short read counts as a failure, so incomplete data does not get onto the clipboard.
    complete = locked.Data() && stream.Read(locked.Data(), size) == size;
  }
  // After success the block belongs to the clipboard and must not be freed here. In all other
  // cases it is still ours.
  if (complete && Cocoa.QNClipboardSetData(format, block)) return true;
  Cocoa.QNGlobalFree(block);
  return false;
}

void CopyFloatToClipboard(double value) { Clipboard().SetAsText(FloatToText(value)); }

// "3/4" gives 0.75 and "50%" gives 0.5. With `percentAbove1`, "50" also gives 0.5, while "1" stays
// 1. If the divisor is 0 or cannot be parsed, the number before the slash is the result.
bool ParseValueText(StringView text, double& value, bool percentAbove1) {
  constexpr std::size_t MaxLength = 63;
  if (text.empty() || text.size() > MaxLength) return false;
  if (const auto slash = text.find(u'/'); slash != StringView::npos) {
    if (!ParseFloat(text.substr(0, slash), value)) return false;
    double divisor = 0;
    if (ParseFloat(text.substr(slash + 1), divisor) && divisor != 0) value /= divisor;
    return true;
  }
  const bool percent = text.back() == u'%';
  if (percent) text.remove_suffix(1);
  if (!ParseFloat(text, value)) return false;
  if (percent || (percentAbove1 && value > 1)) value /= 100;
  return true;
}

bool PasteFloatFromClipboard(double& value, bool percentAbove1) {
  return Clipboard().HasFormat(CF_TEXT) && ParseValueText(Clipboard().AsText(), value, percentAbove1);
}

bool PasteUnitValueFromClipboard(double& value) {
  if (!PasteFloatFromClipboard(value)) return false;
  // Percentages are resolved before the limit applies: "50" gives 0.5, "150" gives 1 and "-3"
  // gives 0.
  value = std::clamp(value, 0.0, 1.0);
  return true;
}

}  // namespace meshlo
