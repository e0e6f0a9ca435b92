/*
 * Provides a complete plug-in on top of an array of parameters that the subclass supplies, so that
 * a test plug-in overrides only what it needs. Each value is kept as 32 bits, with floats stored
 * as their bit pattern. The host changes values through AccessParam or by loading a state; both
 * store atomically and then call ParamChanged, where a subclass can react. Audio code reads the
 * values with Int and Float. TEST_PLUGIN exports the function that creates the object, which lives
 * until DestroySelf.
 */
#pragma once

#include <algorithm>
#include <atomic>
#include <bit>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <span>

#include "vantic/VanticPlug.h"

// The common parts of the native test plug-ins. Like plug-ins from other developers, they are not linked with any
// library of the program.

#define TEST_PLUGIN_EXPORT extern "C" __attribute__((visibility("default")))

/// A plug-in that has parameters and saves them, but does nothing else. Integer parameters use the wide scale.
class TestPlug : public meshlo::TVanticPlug {
 public:
  // Being constexpr, this can fill the Value of a float parameter in a constant table: 1.0f
  // becomes 0x3F800000.
  static constexpr std::int32_t FloatBits(float value) { return std::bit_cast<std::int32_t>(value); }

  struct Param {
    const char* Name;
    // Minimum and Maximum matter for integer parameters only. Loaded floats are limited to 0 to 1
    // instead.
    std::int32_t Minimum;
    std::int32_t Maximum;
    std::int32_t Value;  // the current value; for float parameters, its bits
    bool IsFloat = false;
  };

  // The parameters are not copied. The array must outlive the plug-in, and instances that are
  // given the same array share their values.
  TestPlug(meshlo::TVanticPlugHost* host, std::int64_t tag, const char* name, std::uint32_t flags,
           std::span<Param> params)
      : host_(host), params_(params) {
    HostTag = tag;
    info_.Version = 1;
    info_.LongName = info_.ShortName = name;
    info_.Flags = flags;
    info_.ParamCount = static_cast<std::int32_t>(params.size());
    Info = &info_;
  }
  virtual ~TestPlug() = default;

  // The object must come from new, as in TEST_PLUGIN, and nobody may use it after this call.
  void DestroySelf() override { delete this; }
  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override {
    switch (id) {
      case meshlo::PlugMessage::SampleRate:
        sampleRate_ = static_cast<std::int32_t>(value);
        return 0;
      case meshlo::PlugMessage::WideScale:
        return 1;
      case meshlo::PlugMessage::ParamInfo:
        // The index must be below ParamCount, since it goes straight into the array.
        return params_[static_cast<std::size_t>(index)].IsFloat ? std::int64_t{meshlo::ParamInfoFlag::Float} : 0;
      default:
        return 0;
    }
  }
  void IdleTick() override {}
  // A state is four bytes per parameter in array order, without a count or names. Reordering the
  // array therefore changes the meaning of older states, while a parameter added at the end does
  // not.
  void SaveOrLoadState(meshlo::IHostStream* stream, std::int32_t save) override {
    for (std::size_t i = 0; i < params_.size(); ++i) {
      std::int32_t value = Int(i);
      if (save) {
        stream->Write(&value, sizeof value, nullptr);
      } else {
        std::uint32_t done = 0;
        // If the data ends early, loading stops here. Parameters already read keep their new
        // values, and the rest keep their current ones.
        if (stream->Read(&value, sizeof value, &done) < 0 || done != sizeof value) return;
        std::atomic_ref(params_[i].Value) = Clamped(params_[i], value);
        ParamChanged(static_cast<std::int32_t>(i));
      }
    }
  }
  std::int64_t GetItemName(std::int32_t section, std::int32_t index, std::int32_t value, char* buffer) override {
    // An unknown section or index thus yields an empty text instead of whatever the buffer held.
    buffer[0] = 0;
    if (index < 0 || index >= static_cast<std::int32_t>(params_.size())) return 0;
    const Param& param = params_[static_cast<std::size_t>(index)];
    if (section == meshlo::ItemName::Param) std::strcpy(buffer, param.Name);
    if (section == meshlo::ItemName::ParamValue) {
      if (param.IsFloat) {
        // The text describes the value that the host passes, not the stored one. The bits of 0.5f
        // give "0.50".
        std::sprintf(buffer, "%.2f", static_cast<double>(std::bit_cast<float>(value)));
      } else {
        std::sprintf(buffer, "%d", value);
      }
    }
    return 0;
  }
  std::int32_t HandleHostEvent(std::int32_t, std::int32_t, std::int32_t) override { return 0; }
  std::int32_t AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) override {
    Param& param = params_[static_cast<std::size_t>(index)];
    if (flags & meshlo::ParamAccess::FullScale && !param.IsFloat) {
      const double part = static_cast<double>(value) / meshlo::ParamAccess::FullScaleValue;
      // Adding 0.5 before the cast, which cuts off decimals, rounds to the nearest step. With a
      // range of 0 to 10, a quarter of the full scale gives 2.5 + 0.5 = 3.
      value = param.Minimum + static_cast<std::int32_t>(part * (param.Maximum - param.Minimum) + 0.5);
    }
    if (flags & meshlo::ParamAccess::Set) {
      // The value is stored before the notification, so ParamChanged already reads the new one
      // through Int.
      std::atomic_ref(param.Value) = value;
      ParamChanged(index);
    }
    // Without Set or Get the parameter is not touched, and the host just gets its value back,
    // converted from the full scale if it asked for that.
    return flags & (meshlo::ParamAccess::Set | meshlo::ParamAccess::Get) ? Int(static_cast<std::size_t>(index)) : value;
  }
  void RenderEffect(const float*, float*, std::int32_t) override {}
  void RenderGenerator(float*, std::int32_t&) override {}
  std::int64_t StartVoice(meshlo::TVoiceParams*, std::int64_t) override { return -1; }
  void ReleaseVoice(std::int64_t) override {}
  void KillVoice(std::int64_t) override {}
  std::int64_t VoiceSlot25(std::int64_t, std::int64_t, std::int64_t, std::int64_t) override { return 0; }
  std::int64_t PlugSlot26(std::int64_t, std::int64_t, std::int64_t) override { return 0; }
  void OnTick() override {}
  void PlugSlot28() override {}
  void ReceiveMIDI(const meshlo::TMidiMessage*) override {}
  void PlugSlot30(std::int64_t) override {}
  std::int64_t OutputVoiceEvent(std::int64_t, std::int64_t, std::int64_t, std::int64_t) override { return 0; }
  void KillOutputVoice(std::int64_t) override {}

 protected:
  // Runs on the thread that set the value. While a state loads, it runs once per parameter, when
  // later parameters still have their old values.
  virtual void ParamChanged(std::int32_t /*index*/) {}
  /// Access is atomic, because other threads may set parameters while a block is processed.
  std::int32_t Int(std::size_t index) const { return std::atomic_ref(params_[index].Value); }
  // Meaningful only for parameters with IsFloat, because it reinterprets the stored bits.
  float Float(std::size_t index) const { return std::bit_cast<float>(Int(index)); }

  meshlo::TVanticPlugHost* host_;
  meshlo::TPlugInfo info_{};
  // Holds this rate until the host sends a SampleRate message.
  std::int32_t sampleRate_ = 44100;

 private:
  /// Limits a value from a saved state, which may be damaged.
  static std::int32_t Clamped(const Param& param, std::int32_t value) {
    if (!param.IsFloat) return std::clamp(value, param.Minimum, param.Maximum);
    // fmax returns its other operand for NaN, so a damaged NaN becomes 0; std::clamp would let it
    // through. A value of 2.5 becomes 1.
    return FloatBits(std::fmin(std::fmax(std::bit_cast<float>(value), 0.0f), 1.0f));
  }

  std::span<Param> params_;
};

/// Defines the functions that a native plug-in exports.
#define TEST_PLUGIN(Class)                                                                                      \
  TEST_PLUGIN_EXPORT void SetExternalAppHandle(void*) {}                                                        \
  TEST_PLUGIN_EXPORT meshlo::TVanticPlug* CreatePlugInstance(meshlo::TVanticPlugHost* host, std::int64_t tag) { \
    return new Class(host, tag);                                                                                \
  }
