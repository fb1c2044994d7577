#pragma once

#include <cstdio>
#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "media/rezav/base/object.h"

// The lists of the configuration file "pb.xml". They stay empty unless somebody feeds the file's
// elements in, which has to happen before other threads read them.
class CPlaybackConfigXML : public virtual CObject {
 public:
  using List = std::map<std::string, std::string>;  // values by name
  using File = std::unique_ptr<FILE, int (*)(FILE*)>;

  static Owned<CPlaybackConfigXML> Create();

  // Loads the log properties.
  int32_t Init();
  void Dump() override;
  const char* GetObjectName() const override { return "CPlaybackConfigXML"; }

  // Null unless a property asks for the file and there is one.
  static File OpenConfigFile();
  // `attributes` holds names and values in turn and ends with null.
  void OnStartElement(std::string_view element, const char* const* attributes);
  void OnEndElement(std::string_view element);
  // ME_MALFORMED from the first element with wrong attributes on; the later ones are ignored.
  int32_t GetParseError() const { return mParseError; }

  const List& GetFuncConfig() const { return mFuncConfig; }
  const List& GetPriConfig() const { return mPriConfig; }
  const List& GetParamConfig() const { return mParamConfig; }
  const List& GetMiscConfig() const { return mMiscConfig; }

 private:
  enum class State { kTop, kLog, kLogModule, kLogGlobal, kFunc, kPri, kParam, kMisc };
  struct Section {
    State outer;
    std::string_view element;
    State inner;
  };
  static const Section kSections[7];

  // False when the attributes are not those of the element.
  bool ReadElement(std::string_view element, const char* const* attributes);

  int32_t mParseError = ME_OK;
  State mState = State::kTop;
  int32_t mDepth = 0;
  List mFuncConfig;
  List mPriConfig;
  List mParamConfig;
  List mMiscConfig;
};
