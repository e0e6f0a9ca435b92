/*
 * Exchanges text and numbered data formats between a bridge-style C interface and Qt's clipboard.
 * Readers look at the current mime data and copy it into memory blocks, while writers build a new
 * mime data object that replaces the old one. A flag shared by the writing functions joins formats
 * that are set before the run loop continues. Numbers for custom formats come from a list of
 * names, which also supplies the mime names.
 */
#include <QClipboard>
#include <QGuiApplication>
#include <QMimeData>
#include <QTimer>
#include <memory>
#include <vector>

#include "bundle/cocoa/Application.h"

namespace meshlo {

struct GlobalBlock {
  std::int64_t Size;
  std::byte* Bytes;
};

namespace cocoa {

namespace {

constexpr std::uint32_t TextFormat = 1, UnicodeTextFormat = 13, FirstRegisteredFormat = 0xC000;

// Allocated once and not destroyed at exit. A name's position determines its format number, so
// entries must not be removed or reordered.
std::vector<QString>& RegisteredFormats() {
  static auto* formats = new std::vector<QString>;
  return *formats;
}

bool IsText(std::uint32_t format) { return format == TextFormat || format == UnicodeTextFormat; }

/// Returns the name by which other programs know the format.
QString MimeNameOf(std::uint32_t format) {
  const std::size_t index = format - FirstRegisteredFormat;
  // For a number below the first registered one, the subtraction has wrapped, so the lower bound
  // needs its own check.
  if (format < FirstRegisteredFormat || index >= RegisteredFormats().size()) {
    return QStringLiteral("application/x-orvane-format-%1").arg(format);
  }
  const QString& name = RegisteredFormats()[index];
  // A name with a slash is taken as a mime type. Otherwise "Mesh Data" becomes
  // "application/x-orvane.mesh-data".
  return name.contains('/') ? name : "application/x-orvane." + QString(name).replace(' ', '-').toLower();
}

QClipboard* TheClipboard() { return StartApplication() ? QGuiApplication::clipboard() : nullptr; }

GlobalHandle MakeBlock(const void* bytes, qsizetype size) {
  const GlobalHandle block = QNGlobalAlloc(0, size);
  if (block && size > 0) std::memcpy(block->Bytes, bytes, static_cast<std::size_t>(size));
  return block;
}

/// True until the run loop continues. Formats that are set until then belong to one copy; later ones replace it.
bool collecting = false;

void Collect() {
  collecting = true;
  QTimer::singleShot(0, qGuiApp, [] { collecting = false; });
}

std::unique_ptr<QMimeData> NextContents(const QClipboard& clipboard) {
  auto contents = std::make_unique<QMimeData>();
  // Setting mime data replaces everything on the clipboard, so formats from the same copy must be
  // carried over first.
  if (collecting) {
    const QMimeData* current = clipboard.mimeData();
    for (const QString& name : current->formats()) contents->setData(name, current->data(name));
  }
  Collect();
  return contents;
}

}  // namespace

}  // namespace cocoa

using namespace cocoa;

BridgeString* QNClipboardGetText() {
  const QClipboard* clipboard = TheClipboard();
  const QMimeData* contents = clipboard ? clipboard->mimeData() : nullptr;
  return contents && contents->hasText() ? ToBridge(contents->text()) : nullptr;
}

void QNClipboardSetText(BridgeString* text) {
  QClipboard* clipboard = TheClipboard();
  if (!clipboard) return;
  clipboard->setText(FromBridge(text));
  // Text starts a new copy, but data set before the run loop continues is added to it.
  Collect();
}

std::uint8_t QNClipboardHasFormat(std::uint16_t format) {
  const QClipboard* clipboard = TheClipboard();
  const QMimeData* contents = clipboard ? clipboard->mimeData() : nullptr;
  return contents && (IsText(format) ? contents->hasText() : contents->hasFormat(MimeNameOf(format)));
}

GlobalHandle QNClipboardGetData(std::uint32_t format) {
  if (!QNClipboardHasFormat(static_cast<std::uint16_t>(format))) return nullptr;
  const QMimeData* contents = TheClipboard()->mimeData();
  // Text ends with a zero.
  if (format == UnicodeTextFormat) {
    const QString text = contents->text();
    // The size includes the final zero: "Hi" takes (2 + 1) * 2 = 6 bytes.
    return MakeBlock(text.utf16(), (text.size() + 1) * qsizetype{sizeof(char16_t)});
  }
  const QByteArray bytes = format == TextFormat ? contents->text().toUtf8() : contents->data(MimeNameOf(format));
  return MakeBlock(bytes.constData(), bytes.size() + (format == TextFormat));
}

// Returns -1 on success and 0 on failure, in which case the caller still owns the block.
std::int32_t QNClipboardSetData(std::uint32_t format, GlobalHandle data) {
  QClipboard* clipboard = TheClipboard();
  if (!clipboard || !data) return 0;
  auto contents = NextContents(*clipboard);
  if (format == UnicodeTextFormat) {
    // The size is in bytes, so half of it is the number of UTF-16 units.
    const QString text = QString::fromUtf16(reinterpret_cast<const char16_t*>(data->Bytes), data->Size / 2);
    // Without a zero, the index is -1, for which QString::left returns the whole text.
    contents->setText(text.left(text.indexOf(QChar(0))));
  } else if (format == TextFormat) {
    const QByteArray text(reinterpret_cast<const char*>(data->Bytes), data->Size);
    contents->setText(QString::fromUtf8(text.left(text.indexOf('\0'))));
  } else {
    contents->setData(MimeNameOf(format), QByteArray(reinterpret_cast<const char*>(data->Bytes), data->Size));
  }
  clipboard->setMimeData(contents.release());
  QNGlobalFree(data);  // the clipboard has copied the data and owns the block
  return -1;
}

std::uint32_t QNRegisterClipboardFormat(BridgeString* name) {
  auto& formats = RegisteredFormats();
  const QString wanted = FromBridge(name);
  const auto found = std::ranges::find(formats, wanted);
  // Computed before push_back, which may invalidate the iterator. A new name gets the old list
  // size as its index.
  const auto index = static_cast<std::uint32_t>(found - formats.begin());
  if (found == formats.end()) formats.push_back(wanted);
  return FirstRegisteredFormat + index;
}

GlobalHandle QNGlobalAlloc(std::int64_t, std::int64_t size) {
  if (size < 0) return nullptr;
  // Even an empty block gets one zeroed byte, so its address is not null, while Size stays 0.
  auto* bytes = static_cast<std::byte*>(std::calloc(static_cast<std::size_t>(std::max<std::int64_t>(size, 1)), 1));
  return bytes ? new GlobalBlock{size, bytes} : nullptr;
}

void* QNGlobalLock(GlobalHandle block) { return block ? block->Bytes : nullptr; }
// Blocks never move, so there is nothing to undo.
void QNGlobalUnlock(GlobalHandle) {}

void QNGlobalFree(GlobalHandle block) {
  if (!block) return;
  std::free(block->Bytes);
  delete block;
}

std::int64_t QNGlobalSize(GlobalHandle block) { return block ? block->Size : 0; }

}  // namespace meshlo
