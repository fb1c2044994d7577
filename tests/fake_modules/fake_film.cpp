/*
 * Keeps the films that are alive in a map by address, so that modules can find theirs from a
 * source's url, and records what each film was shown and told. One lock guards the map, and each
 * film has another for its own record. Readers get copies, so they can go through them while
 * modules add more.
 */
#include "tests/fake_modules/fake_film.h"

#include "tests/fake_modules/fake_modules.h"

namespace {
// The counter is atomic, so films made on different threads still get different addresses.
std::atomic<int> gFilmNumber{0};
std::mutex gFilmsLock;
std::map<std::string, FakeFilm*> gFilms;
}  // namespace

FakeFilm::FakeFilm(FakeSettings filmSettings)
    : settings(filmSettings), mUrl("fake://" + std::to_string(gFilmNumber++)) {
  RegisterModule(KIND_SOURCER, &kFakeSourcer);
  RegisterModule(KIND_DECODER, &kFakeHardwareDecoder);
  RegisterModule(KIND_DECODER, &kFakeDecoder);
  RegisterModule(KIND_CONSUMER, &kFakeConsumer);
  const std::scoped_lock lock(gFilmsLock);
  gFilms[mUrl] = this;
}

FakeFilm::~FakeFilm() {
  const std::scoped_lock lock(gFilmsLock);
  gFilms.erase(mUrl);
}

FakeFilm* FakeFilm::Find(const std::string& url) {
  const std::scoped_lock lock(gFilmsLock);
  const auto found = gFilms.find(url);
  // The lock covers the search, not the use of the result: the pointer is good only while that
  // film lives.
  return found == gFilms.end() ? nullptr : found->second;
}

void FakeFilm::Present(MediaType type, PresentedUnit unit) {
  const std::scoped_lock lock(mLock);
  mPresented[type].push_back(unit);
}

std::vector<PresentedUnit> FakeFilm::Presented(MediaType type) const {
  const std::scoped_lock lock(mLock);
  const auto found = mPresented.find(type);
  return found == mPresented.end() ? std::vector<PresentedUnit>() : found->second;
}

std::vector<int32_t> FakeFilm::Numbers(MediaType type) const {
  std::vector<int32_t> numbers;
  for (const PresentedUnit& unit : Presented(type)) numbers.push_back(unit.number);
  return numbers;
}

std::optional<PresentedUnit> FakeFilm::Last(MediaType type) const {
  // Taking one copy makes the check for emptiness and the last unit speak of the same moment.
  const std::vector<PresentedUnit> units = Presented(type);
  return units.empty() ? std::nullopt : std::optional(units.back());
}

void FakeFilm::Hear(HeardCommand command) {
  const std::scoped_lock lock(mLock);
  mHeard.push_back(std::move(command));
}

std::vector<HeardCommand> FakeFilm::Heard(int32_t code) const {
  const std::scoped_lock lock(mLock);
  std::vector<HeardCommand> found = mHeard;
  std::erase_if(found, [code](const HeardCommand& heard) { return heard.cmd.code != code; });
  return found;
}
