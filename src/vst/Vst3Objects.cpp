/*
 * Implements the objects through which host and plug-in exchange data: parameter changes, events,
 * streams and attributes. Changes and events carry sample offsets within a block, and MoveRest
 * splits them when a block ends earlier, by handing the later ones to the next block with reduced
 * offsets. Parameter queues stay sorted as points are added, while events are sorted only by
 * Arrange, which must therefore run after the last event has been added. Queues that are no longer
 * active are kept for reuse.
 */
#include "vst/Vst3Objects.h"

#include <algorithm>

#include "vst/SortByTime.h"

namespace meshlo {

using namespace vst3;

tresult TVST3ParamValueQueue::getPoint(std::int32_t index, std::int32_t& sampleOffset, ParamValue& value) {
  if (index < 0 || index >= getPointCount()) return kResultFalse;
  const Point& point = points_[static_cast<std::size_t>(index)];
  sampleOffset = point.SampleOffset;
  value = point.Value;
  return kResultOk;
}

tresult TVST3ParamValueQueue::addPoint(std::int32_t sampleOffset, ParamValue value, std::int32_t& index) {
  // Keeps the points sorted, with at most one per offset. With points at 0 and 64, a point at 32
  // gets index 1, while another at 64 only replaces the value there.
  const auto place = std::ranges::lower_bound(points_, sampleOffset, {}, &Point::SampleOffset);
  index = static_cast<std::int32_t>(place - points_.begin());
  if (place != points_.end() && place->SampleOffset == sampleOffset) {
    place->Value = value;
  } else {
    points_.insert(place, {sampleOffset, value});
  }
  return kResultOk;
}

void TVST3ParamValueQueue::MoveRest(std::int32_t frames, TVST3ParameterChanges& next) {
  const auto rest = std::ranges::lower_bound(points_, frames, {}, &Point::SampleOffset);
  // Returns before addParameterData, so `next` does not get a queue without points.
  if (rest == points_.end()) return;
  std::int32_t index;
  IParamValueQueue* queue = next.addParameterData(id_, index);
  for (auto point = rest; point != points_.end(); ++point) {
    // With 64 frames, points at 10, 64 and 100 leave 10 here and arrive in `next` as 0 and 36.
    // `next` must not contain this queue, because adding points would invalidate the iterators.
    queue->addPoint(point->SampleOffset - frames, point->Value, index);
  }
  points_.erase(rest, points_.end());
}

void TVST3ParameterChanges::MoveRest(std::int32_t frames, TVST3ParameterChanges& next) {
  KeepIf([&](TVST3ParamValueQueue& queue) {
    queue.MoveRest(frames, next);
    return queue.getPointCount() > 0;
  });
}

void TVST3ParameterChanges::KeepIf(FunctionRef<bool(TVST3ParamValueQueue&)> keeps) {
  std::size_t left = 0;
  for (std::size_t i = 0; i < active_; ++i) {
    // Swapping keeps the rejected queues behind the active ones for reuse. If B is rejected from
    // A, B, C, the order becomes A, C, B with two active. The kept queues stay in order.
    if (keeps(*queues_[i])) std::swap(queues_[left++], queues_[i]);
  }
  active_ = left;
}

// Creates queues in advance, so addParameterData creates none until more than `count` are active.
void TVST3ParameterChanges::Reserve(std::size_t count) {
  while (queues_.size() < count) queues_.push_back(MakeVst3Object<TVST3ParamValueQueue>());
}

IParamValueQueue* TVST3ParameterChanges::getParameterData(std::int32_t index) {
  return index >= 0 && index < getParameterCount() ? queues_[static_cast<std::size_t>(index)].get() : nullptr;
}

IParamValueQueue* TVST3ParameterChanges::addParameterData(const ParamID& id, std::int32_t& index) {
  std::size_t i = 0;
  while (i < active_ && queues_[i]->getParameterId() != id) ++i;
  // A parameter that already has a queue gets the same one again, with its points. Otherwise the
  // first inactive queue is restarted, and a new one is made only if there is none.
  if (i == active_) {
    if (active_ == queues_.size()) queues_.push_back(MakeVst3Object<TVST3ParamValueQueue>());
    queues_[active_++]->Restart(id);
  }
  index = static_cast<std::int32_t>(i);
  return queues_[i].get();
}

tresult TVST3EventList::getEvent(std::int32_t index, Event& e) {
  const bool found = index >= 0 && index < getEventCount();
  e = found ? events_[static_cast<std::size_t>(index)] : Event{};
  return found ? kResultOk : kResultFalse;
}

tresult TVST3EventList::addEvent(Event& e) {
  events_.push_back(e);
  return kResultOk;
}

void TVST3EventList::MoveRest(std::int32_t frames, TVST3EventList& next) {
  // Tests every event instead of cutting at a position, because the list may not be sorted yet.
  // With 64 frames, an event at 70 moves to 6. `next` must be another list.
  std::erase_if(events_, [&](const Event& event) {
    if (event.sampleOffset < frames) return false;
    next.events_.push_back(event);
    next.events_.back().sampleOffset -= frames;
    return true;
  });
}

void TVST3EventList::Arrange(const ProcessContext& block) {
  SortByTime(events_, &Event::sampleOffset);
  // At a tempo of 120 and 48000 Hz, a sample lasts 1/24000 of a quarter note, so an event at
  // offset 12000 lies 0.5 after the start of the block. The sample rate must not be 0.
  const double quartersPerSample = block.tempo / (60 * block.sampleRate);
  for (Event& event : events_) event.ppqPosition = block.projectTimeMusic + event.sampleOffset * quartersPerSample;
}

tresult TVST3BStream::read(void* buffer, std::int32_t numBytes, std::int32_t* numBytesRead) {
  const auto count = static_cast<std::int32_t>(Memory.Read(buffer, numBytes));
  // Reading fewer bytes than requested is no error, so only this count tells the plug-in.
  if (numBytesRead) *numBytesRead = count;
  return kResultOk;
}

tresult TVST3BStream::write(void* buffer, std::int32_t numBytes, std::int32_t* numBytesWritten) {
  const auto count = static_cast<std::int32_t>(Memory.Write(buffer, numBytes));
  if (numBytesWritten) *numBytesWritten = count;
  return kResultOk;
}

tresult TVST3BStream::seek(std::int64_t pos, std::int32_t mode, std::int64_t* result) {
  const std::int64_t size = Memory.Size();
  const std::int64_t base = mode == kIBSeekCur ? Memory.Position() : mode == kIBSeekEnd ? size : 0;
  // The position stays within the data: with 100 bytes, seeking 20 forward from 90 ends at 100. An
  // unknown mode leaves it unchanged.
  if (mode >= kIBSeekSet && mode <= kIBSeekEnd) Memory.SetPosition(std::clamp<std::int64_t>(base + pos, 0, size));
  if (result) *result = Memory.Position();
  return kResultOk;
}

tresult TVST3BStream::tell(std::int64_t* pos) {
  if (!pos) return kInvalidArgument;
  *pos = Memory.Position();
  return kResultOk;
}

tresult TVST3AttributeList::Set(const char* id, Value value) {
  if (!id) return kInvalidArgument;
  values_.insert_or_assign(id, std::move(value));
  return kResultOk;
}

tresult TVST3AttributeList::setString(const char* id, const TChar* string) {
  // A null string is stored as an empty one, so getString finds it.
  return Set(id, string ? String(string) : String());
}

/// The text may fill the buffer without a terminating zero, because some plug-ins request exactly as many characters as
/// the text has.
tresult TVST3AttributeList::getString(const char* id, TChar* string, std::uint32_t sizeInBytes) {
  // The size is in bytes: 10 bytes hold 5 characters. Without a buffer, the capacity is 0 and
  // nothing is written.
  const std::size_t capacity = string ? sizeInBytes / sizeof(TChar) : 0;
  std::fill_n(string, capacity, u'\0');
  const String* text = Find<String>(id);
  if (text) std::copy_n(text->data(), std::min(text->size(), capacity), string);
  return text ? kResultOk : kResultFalse;
}

tresult TVST3AttributeList::setBinary(const char* id, const void* data, std::uint32_t sizeInBytes) {
  const auto* bytes = static_cast<const std::byte*>(data);
  return Set(id, bytes ? std::vector(bytes, bytes + sizeInBytes) : std::vector<std::byte>());
}

tresult TVST3AttributeList::getBinary(const char* id, const void*& data, std::uint32_t& sizeInBytes) {
  const auto* bytes = Find<std::vector<std::byte>>(id);
  // Points into the list's own copy, so it is valid only until the attribute is set again or the
  // list is deleted.
  data = bytes ? bytes->data() : nullptr;
  sizeInBytes = bytes ? static_cast<std::uint32_t>(bytes->size()) : 0;
  return bytes ? kResultOk : kResultFalse;
}

void CopyText(TChar* buffer, std::size_t capacity, StringView text) {
  if (!buffer || capacity == 0) return;
  // One character is reserved for the terminating zero: a capacity of 4 turns "Meshlo" into "Mes".
  // The rest of the buffer is zeroed, so `capacity` must not exceed its real size.
  const std::size_t count = std::min(text.size(), capacity - 1);
  std::fill(std::copy_n(text.data(), count, buffer), buffer + capacity, u'\0');
}

}  // namespace meshlo
