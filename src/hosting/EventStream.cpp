/*
 * Reads and writes the events of the host's files. ReadEvent lets the range of the id decide
 * whether a number of fixed size or a size with data follows, and each call replaces the current
 * event. WideText has to match the file before texts are read or written.
 */
#include "hosting/EventStream.h"

#include <algorithm>

#include "platform/WideText.h"

namespace meshlo {

namespace {

// Sizes are stored in seven bits per byte. The eighth bit is set if another byte follows.
constexpr int SizeBits = 7;
constexpr std::uint8_t MoreBytes = 0x80;

}  // namespace

// The lowest seven bits come first: the bytes 0xAC 0x02 give 44 + 2 * 128 = 300. Ten bytes are the
// most that 64 bits can need, so a longer chain is an error.
std::uint64_t TEventReader::ReadSize() {
  std::uint64_t size = 0;
  for (int shift = 0; shift < 64; shift += SizeBits) {
    const auto byte = reader_.Get<std::uint8_t>();
    size |= std::uint64_t{byte & 0x7Fu} << shift;
    if (!(byte & MoreBytes)) return size;
  }
  throw EReadError("Event size out of range");
}

void TEventReader::ReadEvent(std::uint8_t truncatableId) {
  Id = reader_.Get<std::uint8_t>();
  Number = 0;
  Data = {};
  if (Id < EventForm::Word) {
    Number = reader_.Get<std::uint8_t>();
  } else if (Id < EventForm::Dword) {
    Number = reader_.Get<std::uint16_t>();
  } else if (Id < EventForm::Data) {
    Number = reader_.Get<std::int32_t>();
  } else {
    std::uint64_t size = ReadSize();
    if (Id == truncatableId) size = std::min<std::uint64_t>(size, reader_.Remaining());
    Data = reader_.Take(size);
  }
  // One test after all reads covers the id, the number, the size and the data.
  if (reader_.Failed()) throw EReadError("Unexpected end of the file");
}

String TEventReader::ReadText() const {
  if (!WideText) {
    return AnsiBufToString(reinterpret_cast<const char*>(Data.data()), Data.size());
  }
  // An odd last byte is dropped. Copying avoids reading char16_t from an address that may not be
  // aligned.
  String text(Data.size() / sizeof(char16_t), u'\0');
  std::memcpy(text.data(), Data.data(), text.size() * sizeof(char16_t));
  text.resize(std::min(text.find(u'\0'), text.size()));
  return text;
}

void TEventWriter::WriteSize(std::uint64_t size) {
  // The loop runs at least once, because size 0 still needs its one byte.
  do {
    const auto bits = static_cast<std::uint8_t>(size & 0x7F);
    size >>= SizeBits;
    stream_.Put<std::uint8_t>(size ? bits | MoreBytes : bits);
  } while (size);
}

void TEventWriter::WriteData(std::uint8_t id, std::span<const std::byte> data) {
  stream_.Put(id);
  WriteSize(data.size());
  stream_.Put(data);
}

void TEventWriter::WriteText(std::uint8_t id, StringView text) {
  if (WideText) {
    // The copy supplies the terminating zero that a StringView need not have; the + 1 stores it
    // too.
    const String wide(text);
    WriteData(id, std::as_bytes(std::span(wide.c_str(), wide.size() + 1)));
  } else {
    const std::string narrow = ToUtf8(text);
    WriteData(id, std::as_bytes(std::span(narrow.c_str(), narrow.size() + 1)));
  }
}

}  // namespace meshlo
