/*
 * Adds plug-in formats that come from separate libraries, and wraps each one as a TPluginFormat.
 * InitGenericFormats reads the list of libraries, counts the formats of each, and has Create build
 * one object per format, which then lists plug-ins through the library's scanner. Each format
 * object owns a TFormatLibrary of its own, so its format and scanner pointers never outlive the
 * loaded library. Calls through the library's interfaces are guarded, so that a failure there ends
 * in an empty or shortened result.
 */
#include "plugindb/GenericFormat.h"

#include <algorithm>

#include "bindings/DynamicLibrary.h"
#include "hosting/GenericPlugin.h"
#include "platform/Files.h"
#include "platform/GuardedCall.h"
#include "platform/StringList.h"
#include "platform/TextFormats.h"

namespace meshlo {
namespace {

constexpr unsigned KnownCapabilities = 0x7F;  // the FormatFlag values that a library may set
constexpr std::int32_t MaxFormats = 64, MaxPlugins = 65536;

/// Returns the text in a field of a foreign record. Its terminating zero may be missing.
template <std::size_t Size>
String TextOf(const char (&field)[Size]) {
  // The search stops before the last character, so a field without a zero is still read within its
  // bounds: 8 characters yield at most 7.
  return ToUtf16(std::string_view(field, static_cast<std::size_t>(std::find(field, field + Size - 1, 0) - field)));
}

std::uint8_t BitSizeOf(std::uint16_t bits) {
  return bits == 32 ? PluginBits::Bits32 : bits == 64 ? PluginBits::Bits64 : PluginBits::Unknown;
}

}  // namespace

std::vector<String> ListFormatLibraries(StringView hostFolder) {
  const String folder = String(hostFolder) + u"System/Plugin Formats/";
  std::vector<String> libraries;
  TStringList lines;
  try {
    lines.LoadFromFile(folder + u"formats.txt");
  } catch (const Exception&) {
    return libraries;  // most hosts have none
  }
  for (const auto& line : lines) {
    String name, value;
    SplitNameValue(line.Text, name, value);
    // Only the file name of the value counts. Libraries are sought in the folder of formats.txt,
    // whatever folder the entry names.
    const String path = folder + GetX64LibraryName(ExtractFileName(value));
    if (!value.empty() && FileExistsNotDir(path)) libraries.push_back(path);
  }
  return libraries;
}

void InitGenericFormats(StringView hostFolder, bool force) {
  static bool loaded = false;
  // The first call sets the flag even if it finds no library, so a later attempt needs `force`.
  if (std::exchange(loaded, true) && !force) return;
  for (const String& path : ListFormatLibraries(hostFolder)) {
    std::int32_t count = 0;
    {
      // This instance only serves to count, and is gone before Create loads the library again for
      // each format. If counting fails, the count stays 0 and the library adds nothing.
      const TFormatLibrary library(path);
      if (library.Formats) TryGuardedCall([&] { count = std::min(library.Formats->GetCount(), MaxFormats); });
    }
    for (std::int32_t i = 0; i < count; ++i) {
      auto format = TPluginFormatGeneric::Create(path, i);
      if (!format) continue;
      format->BasePath = hostFolder;
      PluginFormats().Add(std::move(format));
    }
  }
}

TFormatLibrary::TFormatLibrary(StringView path) : Path(path), handle_(LoadLibrary(path)) {
  auto* create = handle_ ? Entry<generic::CreateFormatListFunction>(handle_, generic::CreateFormatListName) : nullptr;
  if (create) TryGuardedCall([&] { Formats = create(); });
}

TFormatLibrary::~TFormatLibrary() {
  // The code of Release is in the library, so this must come before FreeLibrary.
  if (Formats) TryGuardedCall([this] { Formats->Release(); });
  if (handle_) FreeLibrary(handle_);
}

std::unique_ptr<TPluginFormatGeneric> TPluginFormatGeneric::Create(StringView libraryPath, std::int32_t index) {
  auto library = std::make_unique<TFormatLibrary>(libraryPath);
  if (!library->Formats) return nullptr;
  try {
    generic::IFormat* const format = GuardedCall([&] { return library->Formats->GetFormat(index); });
    generic::IScanner* const scanner = format ? GuardedCall([&] { return format->CreateScanner(); }) : nullptr;
    if (!scanner) return nullptr;
    // The constructor asks the format for its name, kind and capabilities, so it has to run
    // guarded as well.
    return GuardedCall([&] {
      return std::unique_ptr<TPluginFormatGeneric>(new TPluginFormatGeneric(std::move(library), format, scanner));
    });
  } catch (const EForeignCode&) {
    return nullptr;
  }
}

TPluginFormatGeneric::TPluginFormatGeneric(std::unique_ptr<TFormatLibrary> library, generic::IFormat* format,
                                           generic::IScanner* scanner)
    : TPluginFormat(ToUtf16(format->GetName()), format->GetKind(),
                    (format->GetCapabilities() & KnownCapabilities) | FormatFlag::Bundles),
      library_(std::move(library)),
      format_(format),
      scanner_(scanner) {}

TPluginFormatGeneric::~TPluginFormatGeneric() {
  // Members are destroyed after this body, so library_ still keeps the scanner's code loaded here.
  TryGuardedCall([this] { scanner_->Release(); });
}

// Ignores folder and kind, because the scanner finds the plug-ins itself. If refreshing or
// counting fails, nothing is added. If reading a record fails, the listing ends but keeps the
// records before it, while a record that is merely not filled is skipped.
void TPluginFormatGeneric::ListPlugins(StringView, std::int32_t, std::vector<TPluginFileInfo>& files) {
  std::int32_t count = 0;
  TryGuardedCall([&] {
    scanner_->Refresh();
    count = std::min(scanner_->GetCount(), MaxPlugins);
  });
  for (std::int32_t i = 0; i < count; ++i) {
    generic::ListedPlugin plugin{};
    generic::Bool filled = 0;
    if (!TryGuardedCall([&] { filled = scanner_->GetPlugin(i, &plugin); })) return;
    if (!filled) continue;
    TPluginFileInfo file;
    file.SetFileName(TextOf(plugin.Plugin.Path));
    file.Name = TextOf(plugin.Plugin.Name);
    file.Kind = KindFor(plugin.Type == PluginType::Effect, plugin.Plugin.Kind);
    file.PlugType = plugin.Type;
    file.BitSize = BitSizeOf(plugin.Bits);
    file.UniqueId = static_cast<std::uint32_t>(plugin.Plugin.UniqueId);
    file.GUID = plugin.Plugin.ClassId;
    file.Vendor = TextOf(plugin.Vendor);
    files.push_back(std::move(file));
  }
}

std::unique_ptr<TBaseAudioPlugin> TPluginFormatGeneric::CreatePlugin(TAudioPluginHostIf* host,
                                                                     const TPluginRecord& record,
                                                                     const THostSettings& settings) const {
  return std::make_unique<TGenericPlugin>(host, record, settings, library_->Path);
}

String TPluginFormatGeneric::GetPluginIDText(const TPluginFileInfo& file) const {
  generic::Description plugin{file.Kind, {}, {}, file.GUID, static_cast<std::int32_t>(file.UniqueId)};
  CopyUtf8(plugin.Name, sizeof plugin.Name, file.Name);
  CopyUtf8(plugin.Path, sizeof plugin.Path, file.FileName);
  // The zeros make the result empty if the call fails before it has written any text.
  char text[generic::TextSize] = {};
  TryGuardedCall([&] { format_->GetPluginIDText(&plugin, text, sizeof text); });
  return TextOf(text);
}

}  // namespace meshlo
