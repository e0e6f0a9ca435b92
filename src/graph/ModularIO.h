#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <new>
#include <vector>

#include "graph/ModularEventList.h"
#include "graph/MultiBufferDelay.h"
#include "runtime/Relaxed.h"
#include "runtime/Text.h"

namespace meshlo {

class TModularConnection;
class TModularMap;
class TModularModule;

/// The order is that of the ports in a module's lists.
enum class PortType : std::uint8_t { Audio = 0, Event = 1, Param = 2 };

/// The values of a parameter port, as its plug-in counts them.
struct TModularIOParamProperties {
  std::uint32_t InfoWord = 2;
  std::int32_t Minimum = 0;
  std::int32_t Maximum = 0x40000000;
  bool Fixed = false;
};

/// How loud a connection is.
struct TConnectionLevel {
  float Gain = 1;
  bool Muted = false;
};

/// One input or output of a module. Its lists change on the main thread, under the graph lock; the audio thread reads
/// them under the same lock.
class TModularIO {
 public:
  TModularModule* const Module;
  std::vector<TModularConnection*> Connections;  // borrowed; removal moves the last one into the gap
  std::uint64_t ID;
  String Name;
  std::uint32_t PortIndex = 0;
  TModularIOParamProperties Properties;
  TModularEventList Events;
  const std::uint32_t Channels;
  Relaxed<bool> Enabled = true;
  bool Removable = false;  // of a bus that the user added
  bool IsMain = false;     // the port that a new neighbour is joined to first
  const bool IsInput;
  const PortType IOType;

  virtual ~TModularIO() = default;
  TModularIO(const TModularIO&) = delete;
  TModularIO& operator=(const TModularIO&) = delete;

  /// Interleaved stereo frames, for ports of every type. Modules without FixedBuffers share memory: what theirs hold is
  /// valid while the module runs, and others may hear an input's, unless the module ChangesInputs.
  float* Buffer() { return samples_; }
  const float* Buffer() const { return samples_; }
  std::uint32_t BufferLength() const { return bufferLength_; }

  /// The new connection, or nullptr when the rules refuse it.
  TModularConnection* ConnectTo(TModularIO* other, TConnectionLevel level = {}, bool checkCycle = true);
  void Disconnect(TModularIO* other);
  void DisconnectAt(std::size_t index);
  void DisconnectAll();
  TModularConnection* FindConnection(const TModularIO* other) const;
  bool IsConnectedTo(const TModularIO* other) const { return FindConnection(other) != nullptr; }
  /// Whether a connection between this port and one of the module's would close a loop.
  bool IsReachableFrom(const TModularModule* module) const;
  /// Fills the list, when given, with the ports that this one may be connected to, and returns their number, connected
  /// ones included.
  std::size_t ListConnectableIOs(std::vector<TModularIO*>* list, bool includeConnected);

  /// Disabling disconnects. Call the module's UpdateIOActive afterwards.
  void SetEnabled(bool enabled);
  void SetName(StringView name);
  void SetID(std::uint64_t id) { ID = id; }

  /// A connection of this port is being removed, or one that carries events was muted.
  virtual void IOChanged(TModularConnection* connection);
  /// Memory never shrinks; a larger buffer starts silent. Needs the graph lock once the port is in a module.
  void SetBufferLength(std::uint32_t frames);
  bool CanConnect(const TModularIO* other, bool checkCycle, bool askOther) const;
  std::uint32_t GetPortIndex() const { return PortIndex; }

 protected:
  /// An ID of 0 takes the graph's next one.
  TModularIO(TModularModule* module, StringView name, PortType type, bool isInput, std::uint32_t channels,
             std::uint64_t id);

 private:
  friend class TModularMap;

  struct FreeAligned {
    void operator()(float* samples) const { ::operator delete[](samples, Alignment); }
  };
  static constexpr std::align_val_t Alignment{64};  // no vector of samples lies across two lines of the cache

  std::uint32_t bufferLength_ = 0;
  std::unique_ptr<float[], FreeAligned> buffer_;
  float* samples_ = nullptr;  // in the port's own memory, or in that of another
};

class TModularInput : public TModularIO {
 public:
  /// The connections in the order in which they are mixed, that of their outputs' identifiers: a restored graph gives
  /// the same sum to the last bit, however it was wired.
  std::vector<TModularConnection*> Sources;

  TModularInput(TModularModule* module, StringView name, PortType type, std::uint32_t channels, std::uint64_t id = 0)
      : TModularIO(module, name, type, true, channels, id) {}
  ~TModularInput() override { DisconnectAll(); }

 private:
  friend class TModularMap;

  const TModularConnection* directConnection_ = nullptr;  // of an input that may share the memory of its one source
  bool hasFadingConnections_ = false;                     // that sounded in the last block
};

class TModularOutput : public TModularIO {
 public:
  std::uint32_t FramesWritten = 0;  // by the module, in this block
  float Peaks[2] = {};              // left and right, of the last block
  Relaxed<float> Activity = 0;      // 0 to 1

  TModularOutput(TModularModule* module, StringView name, PortType type, std::uint32_t channels, std::uint64_t id = 0);
  ~TModularOutput() override { DisconnectAll(); }

  /// What others heard at the end of the last block.
  const std::array<float, 2>& LastFrame() const { return lastFrame_; }

 private:
  friend class TModularMap;

  std::array<float, 2> lastFrame_{};
  std::int32_t longestDelay_ = 0;  // that it is heard with
  TMultiBufferDelay history_;
  std::int32_t lastReaderLayer_ = 0;  // that reads its buffer
  TModularOutput* nextFree_ = nullptr;
};

/// New ports without channels; add them with TModularModule::AddIO.
std::unique_ptr<TModularIO> CreateModularEventIO(TModularModule* module, StringView name, bool isInput,
                                                 std::uint64_t id = 0);
std::unique_ptr<TModularIO> CreateModularParamIO(TModularModule* module, StringView name, bool isInput,
                                                 std::uint64_t id = 0);

}  // namespace meshlo
