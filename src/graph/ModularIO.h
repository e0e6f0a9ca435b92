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

/// The values give the order of the ports in a module's lists.
enum class PortType : std::uint8_t { Audio = 0, Event = 1, Param = 2 };

/// The range of a parameter port, in the plug-in's own units.
struct TModularIOParamProperties {
  std::uint32_t Flags = 2;  // ParamInfoFlag
  std::int32_t Minimum = 0;
  std::int32_t Maximum = 0x40000000;
  bool Fixed = false;
};

/// The gain of a connection, and whether it is muted.
struct TConnectionLevel {
  float Gain = 1;
  bool Muted = false;
};

/// One input or output of a module. Its list of connections changes on the main thread, under the graph lock. The audio
/// thread reads the list under the same lock.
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
  bool Removable = false;  // belongs to a bus that the user added
  bool IsMain = false;     // new neighbors are connected to this port first
  const bool IsInput;
  const PortType IOType;

  virtual ~TModularIO() = default;
  TModularIO(const TModularIO&) = delete;
  TModularIO& operator=(const TModularIO&) = delete;

  /// Interleaved stereo frames. Ports of every type have a buffer. Unless their module has FixedBuffers, ports share
  /// memory: the samples are valid only while the module runs, and other modules may read the same buffer. A module
  /// that overwrites its input buffers must therefore set ChangesInputs.
  float* Buffer() { return samples_; }
  const float* Buffer() const { return samples_; }
  std::uint32_t BufferLength() const { return bufferLength_; }

  /// Returns the new connection, or nullptr if the ports cannot be connected or already are.
  TModularConnection* ConnectTo(TModularIO* other, TConnectionLevel level = {}, bool checkCycle = true);
  void Disconnect(TModularIO* other);
  void DisconnectAt(std::size_t index);
  void DisconnectAll();
  TModularConnection* FindConnection(const TModularIO* other) const;
  bool IsConnectedTo(const TModularIO* other) const { return FindConnection(other) != nullptr; }
  /// Returns whether a connection between this port and any port of the module would create a cycle.
  bool IsReachableFrom(const TModularModule* module) const;
  /// Returns the number of ports that this port could be connected to, including those that it is connected to already.
  /// Fills the list, if given, with the same ports; `includeConnected` decides whether the connected ones are listed.
  std::size_t ListConnectableIOs(std::vector<TModularIO*>* list, bool includeConnected);

  /// Disabling a port removes its connections. Call the module's UpdateIOActive afterwards.
  void SetEnabled(bool enabled);
  void SetName(StringView name);
  void SetID(std::uint64_t id) { ID = id; }

  /// Called when a connection of this port is removed, or when an event connection falls silent because it was muted or
  /// the module at its output crashed.
  virtual void ConnectionSilenced(TModularConnection* connection);
  /// Grows the buffer if necessary. A new buffer is silent, and memory never shrinks. Once the port belongs to a
  /// module, the caller must hold the graph lock.
  void SetBufferLength(std::uint32_t frames);
  bool CanConnect(const TModularIO* other, bool checkCycle, bool checkOther) const;
  std::uint32_t GetPortIndex() const { return PortIndex; }

 protected:
  /// With an ID of 0, the port gets the graph's next free ID.
  TModularIO(TModularModule* module, StringView name, PortType type, bool isInput, std::uint32_t channels,
             std::uint64_t id);

 private:
  friend class TModularMap;

  struct FreeAligned {
    void operator()(float* samples) const { ::operator delete[](samples, Alignment); }
  };
  static constexpr std::align_val_t Alignment{64};  // so that no SIMD access crosses a cache line

  std::uint32_t bufferLength_ = 0;
  std::unique_ptr<float[], FreeAligned> buffer_;
  float* samples_ = nullptr;  // points into buffer_, or into the buffer of another port
};

class TModularInput : public TModularIO {
 public:
  /// The connections in the order in which they are mixed, sorted by the ID of their outputs. A restored graph thus
  /// gives the same sum to the last bit, no matter in which order its connections were made.
  std::vector<TModularConnection*> Sources;

  TModularInput(TModularModule* module, StringView name, PortType type, std::uint32_t channels, std::uint64_t id = 0)
      : TModularIO(module, name, type, true, channels, id) {}
  ~TModularInput() override { DisconnectAll(); }

 private:
  friend class TModularMap;

  // The only connection, if this input can read the output's buffer instead of a copy. Otherwise nullptr.
  const TModularConnection* directConnection_ = nullptr;
  bool hasFadingConnections_ = false;  // removed connections have to fade out in the next block
};

class TModularOutput : public TModularIO {
 public:
  std::uint32_t FramesWritten = 0;  // by the module, in this block
  float Peaks[2] = {};              // left and right, of the last block
  Relaxed<float> Activity = 0;      // 0 to 1

  TModularOutput(TModularModule* module, StringView name, PortType type, std::uint32_t channels, std::uint64_t id = 0);
  ~TModularOutput() override { DisconnectAll(); }

  /// The last frame of the previous block, as other modules read it.
  const std::array<float, 2>& LastFrame() const { return lastFrame_; }

 private:
  friend class TModularMap;

  std::array<float, 2> lastFrame_{};
  std::int32_t longestDelay_ = 0;  // over all connections that read this output
  TMultiBufferDelay history_;
  std::int32_t lastReaderLayer_ = 0;  // the last layer that reads the buffer; INT32_MAX for the host
  TModularOutput* nextFree_ = nullptr;
};

/// Create ports without audio channels. Add them with TModularModule::AddIO.
std::unique_ptr<TModularIO> CreateModularEventIO(TModularModule* module, StringView name, bool isInput,
                                                 std::uint64_t id = 0);
std::unique_ptr<TModularIO> CreateModularParamIO(TModularModule* module, StringView name, bool isInput,
                                                 std::uint64_t id = 0);

}  // namespace meshlo
