#include "runtime/Streams.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <optional>
#include <utility>

#include "runtime/DiskName.h"
#include "runtime/TemporaryFiles.h"

namespace meshlo {
namespace {

std::int64_t Origin(TStream& stream, std::int64_t position, SeekOrigin origin) {
  return origin == SeekOrigin::Beginning ? 0 : origin == SeekOrigin::Current ? position : stream.Size();
}

String SystemError() { return ToUtf16(std::strerror(errno)); }

}  // namespace

std::int64_t TStream::Size() {
  const std::int64_t position = Position();
  const std::int64_t size = Seek(0, SeekOrigin::End);
  SetPosition(position);
  return size;
}

void TStream::SetSize(std::int64_t) { throw EWriteError("The stream's size cannot be changed"); }

void TStream::ReadBuffer(void* buffer, std::int64_t count) {
  if (count > 0 && Read(buffer, count) != count) throw EReadError("Stream read error");
}

void TStream::WriteBuffer(const void* buffer, std::int64_t count) {
  errno = 0;
  if (count > 0 && Write(buffer, count) != count)
    throw EWriteError(errno != 0 ? SystemError() : u"Stream write error");  // for files, errno holds the reason
}

std::vector<std::byte> TStream::ReadRest(std::int64_t limit, std::size_t room) {
  // Read in pieces. A stream that is shorter than it claims then takes little memory, and the zeros that resize()
  // writes are overwritten while they are still in the cache.
  constexpr std::int64_t piece = 1 << 18, maxReserved = 1 << 30;
  std::int64_t left = std::clamp<std::int64_t>(Remaining(), 0, std::max<std::int64_t>(limit, 0));
  std::vector<std::byte> bytes;
  bytes.reserve(static_cast<std::size_t>(std::min(left, maxReserved)) + room);
  while (left > 0) {
    const std::size_t done = bytes.size(), wanted = static_cast<std::size_t>(std::min(left, piece));
    bytes.resize(done + wanted);
    const std::int64_t read = Read(bytes.data() + done, static_cast<std::int64_t>(wanted));
    bytes.resize(done + static_cast<std::size_t>(std::max<std::int64_t>(read, 0)));
    if (read <= 0) break;
    left -= read;
  }
  return bytes;
}

std::int64_t TStream::CopyFrom(TStream& source, std::int64_t count) {
  if (count == 0) {
    source.SetPosition(0);
    count = source.Size();
  }
  std::vector<std::byte> block(static_cast<std::size_t>(std::clamp<std::int64_t>(count, 0, 65536)));
  for (std::int64_t left = count; left > 0;) {
    const std::int64_t part = std::min<std::int64_t>(left, static_cast<std::int64_t>(block.size()));
    source.ReadBuffer(block.data(), part);
    WriteBuffer(block.data(), part);
    left -= part;
  }
  return count;
}

std::int64_t TMemoryStream::Read(void* buffer, std::int64_t count) {
  const std::int64_t part = std::clamp<std::int64_t>(Size() - position_, 0, std::max<std::int64_t>(count, 0));
  if (part > 0) std::memcpy(buffer, bytes_.data() + position_, static_cast<std::size_t>(part));
  position_ += part;
  return part;
}

std::int64_t TMemoryStream::Write(const void* buffer, std::int64_t count) {
  if (count <= 0) return 0;
  const std::int64_t end = position_ + count;
  const auto newSize = static_cast<std::size_t>(end);
  // Reserve half as much again, so that a large state is rarely copied when more data follows.
  if (newSize > bytes_.capacity()) bytes_.reserve(newSize + newSize / 2);
  if (position_ == Size()) {
    const auto* const source = static_cast<const std::byte*>(buffer);
    bytes_.insert(bytes_.end(), source, source + count);
  } else {
    if (end > Size()) bytes_.resize(newSize);
    std::memcpy(bytes_.data() + position_, buffer, static_cast<std::size_t>(count));
  }
  position_ = end;
  return count;
}

std::int64_t TMemoryStream::Seek(std::int64_t offset, SeekOrigin origin) {
  return position_ = std::max<std::int64_t>(0, Origin(*this, position_, origin) + offset);
}

void TMemoryStream::SetSize(std::int64_t size) {
  bytes_.resize(static_cast<std::size_t>(std::max<std::int64_t>(0, size)));
  position_ = std::min(position_, Size());
}

void TMemoryStream::Clear() {
  bytes_.clear();
  position_ = 0;
}

/// Returns the name for a new file. Only its folder is resolved: a search for similar file names takes longer the more
/// files the folder has.
static std::string NewDiskName(StringView path) {
  const std::size_t name = path.rfind(u'/') + 1;
  return name == 0 ? ToUtf8(path) : DiskName(path.substr(0, name)) + ToUtf8(path.substr(name));
}

bool IsWriteProtected(const std::string& path) {
  struct stat info {};
  if (::stat(path.c_str(), &info) != 0 || !S_ISREG(info.st_mode)) return false;
  // A file without any write permission is protected from root as well, although the system would let root write to it.
  constexpr mode_t writable = S_IWUSR | S_IWGRP | S_IWOTH;
  return !(info.st_mode & writable) || ::access(path.c_str(), W_OK) != 0;
}

static bool IsPipe(const std::string& path) {
  struct stat info {};
  return ::stat(path.c_str(), &info) == 0 && S_ISFIFO(info.st_mode);
}

/// Checks a file that was opened. Returns 0, or the errno value with which opening it should have failed. Folders are
/// never opened, and pipes and devices not for reading, because that could block forever.
static int OpenError(int file, FileMode mode) {
  struct stat info {};
  if (::fstat(file, &info) != 0) return errno;
  if (S_ISDIR(info.st_mode)) return EISDIR;
  return mode == FileMode::Read && !S_ISREG(info.st_mode) ? ESPIPE : 0;
}

TFileStream::TFileStream(StringView path, FileMode mode, unsigned access) {
  const bool creates = mode == FileMode::Create || mode == FileMode::CreateNew;
  const std::string name = creates ? NewDiskName(path) : DiskName(path);
  // Open pipes for writing only. With O_RDWR, open() would not wait for a reader, and write() would not fail after the
  // reader has closed its end.
  const int flags = mode == FileMode::Read        ? O_RDONLY | O_NONBLOCK
                    : IsPipe(name)                ? O_WRONLY
                    : mode == FileMode::ReadWrite ? O_RDWR
                    : mode == FileMode::Create    ? O_RDWR | O_CREAT | O_TRUNC
                                                  : O_RDWR | O_CREAT | O_EXCL;
  file_ = ::open(name.c_str(), flags | O_CLOEXEC, access);
  if (const int error = file_ >= 0 ? OpenError(file_, mode) : 0) {
    ::close(std::exchange(file_, -1));
    errno = error;
  }
  if (file_ >= 0) return;
  if (creates) throw EFileCreateError(u"Cannot create file \"" + String(path) + u"\". " + SystemError());
  const String message = u"Cannot open file \"" + String(path) + u"\". " + SystemError();
  if (errno == ENOENT) throw EFileNotFound(message);
  throw EFileOpenError(message);
}

TFileStream::~TFileStream() {
  if (file_ >= 0) ::close(file_);
}

std::int64_t TFileStream::Read(void* buffer, std::int64_t count) {
  std::int64_t done = 0;
  while (done < count) {
    const auto part = ::read(file_, static_cast<char*>(buffer) + done, static_cast<std::size_t>(count - done));
    if (part < 0 && errno == EINTR) continue;
    if (part <= 0) break;
    done += part;
  }
  return done;
}

std::int64_t TFileStream::Write(const void* buffer, std::int64_t count) {
  std::int64_t done = 0;
  while (done < count) {
    const auto part = ::write(file_, static_cast<const char*>(buffer) + done, static_cast<std::size_t>(count - done));
    if (part < 0 && errno == EINTR) continue;
    if (part <= 0) break;
    done += part;
  }
  return done;
}

std::int64_t TFileStream::Seek(std::int64_t offset, SeekOrigin origin) {
  const int whence = origin == SeekOrigin::Beginning ? SEEK_SET : origin == SeekOrigin::Current ? SEEK_CUR : SEEK_END;
  const auto position = ::lseek(file_, offset, whence);
  return position >= 0 ? position : ::lseek(file_, 0, SEEK_CUR);
}

std::int64_t TFileStream::Size() {
  struct stat info {};
  return ::fstat(file_, &info) == 0 ? info.st_size : 0;
}

void TFileStream::SetSize(std::int64_t size) {
  if (::ftruncate(file_, size) != 0) throw EWriteError(SystemError());
}

/// Copies the owner, the permissions and the extended attributes from an old file to the one that replaces it, as far
/// as the user may. Other users who share the file therefore keep their access. If the old group cannot be kept, the
/// new group only gets the permissions of all other users. An access control list is an exception: it is copied as an
/// attribute, and what it grants to the old group then applies to the new one.
static void CopyMetadata(const std::string& old, const struct stat& info, int file) {
  mode_t mode = info.st_mode & 07777;
  if (::fchown(file, info.st_uid, info.st_gid) != 0 && ::fchown(file, uid_t(-1), info.st_gid) != 0)
    mode = (mode & ~S_IRWXG) | (mode & S_IRWXO) << 3;
  (void)!::fchmod(file, mode);
  char names[4096], value[4096];
  const ssize_t length = ::listxattr(old.c_str(), names, sizeof names);
  for (ssize_t at = 0; at < length; at += std::ssize(std::string_view(names + at)) + 1) {
    const ssize_t size = ::getxattr(old.c_str(), names + at, value, sizeof value);
    if (size >= 0) (void)!::fsetxattr(file, names + at, value, static_cast<std::size_t>(size), 0);
  }
}

/// Returns whether the file is on a Windows share that the kernel has mounted. Version 1 of the protocol does not
/// count, because it can replace open files.
static bool IsOnWindowsShare(const std::string& path) {
  struct statfs info {};
  return ::statfs(path.c_str(), &info) == 0 && info.f_type == SMB2_SUPER_MAGIC;
}

void WriteToDisk(const std::string& path) {
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0) return;
  ::fsync(file);
  ::close(file);
}

void ReplaceFile(StringView path, FunctionRef<void(TFileStream&)> write, NameMatch match) {
  const auto fail = [path] { throw EWriteError(u"Cannot write file \"" + String(path) + u"\". " + SystemError()); };
  const auto fill = [&](TFileStream& file) {
    try {
      write(file);
    } catch (const EWriteError&) {
      fail();
    }
  };
  std::string name = match == NameMatch::Exact ? ToUtf8(path) : DiskName(path);
  // Replace the target of a link, not the link itself.
  if (const std::unique_ptr<char, decltype(&::free)> target(::realpath(name.c_str(), nullptr), &::free); target)
    name = target.get();
  if (IsWriteProtected(name)) {
    throw EFileCreateError(u"Cannot write file \"" + String(path) + u"\". It is write-protected.");
  }
  if (struct stat info{}; ::stat(name.c_str(), &info) == 0 && !S_ISREG(info.st_mode) && !S_ISDIR(info.st_mode)) {
    TFileStream file(path, FileMode::ReadWrite);  // write to devices and pipes, never replace them
    fill(file);
    return;
  }
  // The temporary name does not contain the name of the file, because it could become too long.
  const std::string folder = DiskName(ToUtf16(name.substr(0, name.rfind('/') + 1))), prefix = ".replace-";
  const std::string temporary = folder + TemporaryName(prefix);
  RemoveLeftovers(folder, prefix);
  struct stat old {};
  const bool isNew = ::stat(name.c_str(), &old) != 0;
  try {
    std::optional<TFileStream> file;
    try {
      file.emplace(ToUtf16(temporary), FileMode::CreateNew, isNew ? 0666 : 0600);  // the old file may be private
    } catch (const EFileCreateError& error) {
      throw EFileCreateError(ReplaceAll(error.Message(), ToUtf16(temporary), path));
    }
    fill(*file);
    if (!isNew) CopyMetadata(name, old, file->Handle());
    if (::fsync(file->Handle()) != 0) fail();
  } catch (...) {
    ::unlink(temporary.c_str());
    throw;
  }
  // On a Windows share, Linux 6.1 cannot replace a file that another program on this computer has open, and deletes it
  // instead. Rename the old file first. If there is none, or a Windows program forbids renaming it, replacing works. An
  // empty file is always replaced directly, because it may reserve its name. If this process is killed before the new
  // file is in place, the old one must remain, so RemoveLeftovers must not find its new name.
  const bool movesOld = !S_ISDIR(old.st_mode) && (isNew || old.st_size > 0) && IsOnWindowsShare(temporary);
  const std::string moved = TemporaryName(std::string(CutUtf8(name, folder.size() + 200)) + "-old-");
  if (movesOld) ::rename(name.c_str(), moved.c_str());
  if (::rename(temporary.c_str(), name.c_str()) != 0) {
    const String why = SystemError();
    if (movesOld) ::rename(moved.c_str(), name.c_str());
    ::unlink(temporary.c_str());
    throw EFileCreateError(u"Cannot create file \"" + String(path) + u"\". " + why);
  }
  // Without this, a power cut could bring back the old version. The file must come first: on FAT32, the folder also
  // contains the file's size, which is written with the file.
  WriteToDisk(name);
  WriteToDisk(folder + ".");
  if (movesOld) ::unlink(moved.c_str());
}

void ReplaceFile(StringView path, std::span<const std::byte> bytes, NameMatch match) {
  ReplaceFile(
      path, [bytes](TFileStream& file) { file.Put(bytes); }, match);
}

std::vector<std::byte> ReadFile(StringView path) { return TFileStream(path, FileMode::Read).ReadRest(); }

std::span<const std::byte> ByteReader::Take(std::uint64_t count) {
  if (count > Remaining()) {
    failed_ = true;
    position_ = bytes_.size();
    return {};
  }
  const auto part = bytes_.subspan(position_, static_cast<std::size_t>(count));
  position_ += part.size();
  return part;
}

std::size_t ByteReader::BoundedCount(std::uint64_t count, std::size_t itemSize) {
  if (count <= Remaining() / std::max<std::size_t>(itemSize, 1)) return static_cast<std::size_t>(count);
  failed_ = true;
  return 0;
}

}  // namespace meshlo
