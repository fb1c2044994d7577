/*
 * Gives tests a control point whose reports become lines of text. The delegate turns each call
 * into a journal line, and a test awaits such lines to follow work done on other threads. Control
 * point and device list are single instances that outlive a test, so the fixture attaches its
 * delegate on construction and puts their state back on destruction.
 */
#pragma once

#include <gtest/gtest.h>

#include "multiscreen/dlna/control_point.h"
#include "multiscreen/dlna/device_manager.h"
#include "tests/renderer/journal.h"
#include "tests/renderer/scripted_renderer.h"

namespace dlna {

// Writes a line for each call: its name, the error if it has one, and what matters of the rest.
class RecordingDelegate : public QuietDelegate, public support::Journal {
 public:
  bool OnDeviceAdded(Renderer r) override {
    // There is no space before "at" because device texts give a friendly name one at its end.
    write("added " + r.UDN + " " + r.friendlyName + "at " + r.ip + " from " +
          std::to_string(r.origin));
    return true;
  }
  void OnDeviceRemoved(Renderer r) override { write("removed " + r.UDN + " at " + r.ip); }
  void OnErrorReport(const std::string& tag, const std::string& detail) override {
    write(tag + ": " + detail);
  }

  // Receives the results of actions without a method of their own, so the line needs the action's
  // name to tell them apart.
  void OnActionResult(int error, Renderer, Request request) override {
    note("other", error, request->actionName);
  }
  void OnSetAVTransportURI(int error, Renderer r, Request) override { note("cast", error, r.UDN); }
  void OnPlay(int error, Renderer r, Request) override { note("play", error, r.UDN); }
  void OnPause(int error, Renderer, Request) override { note("pause", error); }
  void OnSeek(int error, Renderer, Request) override { note("seek", error); }
  void OnStop(int error, Renderer, Request) override { note("stop", error); }
  void OnSetVolume(int error, Renderer, Request) override { note("set volume", error); }
  void OnSetMute(int error, Renderer, Request) override { note("set mute", error); }
  void OnSubscribeEvent(int error, Renderer r, Request) override {
    note("subscribed", error, r.UDN);
  }
  void OnGetMediaInfo(int error, Renderer, const DmrMediaInfo& answer, Request) override {
    note("media", error, answer.CurrentURI);
  }
  void OnGetPositionInfo(int error, Renderer, const DmrPositionInfo& answer, Request) override {
    note("position", error, answer.RelTime);
  }
  void OnGetTransportInfo(int error, Renderer, const DmrTransportInfo& answer, Request) override {
    note("state", error, answer.CurrentTransportState);
  }
  void OnGetVolume(int error, Renderer, const std::string& channel, int volume, Request) override {
    note("volume", error, channel + " " + std::to_string(volume));
  }
  void OnGetMute(int error, Renderer, const std::string& channel, bool mute, Request) override {
    note("mute", error, channel + (mute ? " on" : " off"));
  }

 private:
  // An empty rest adds no trailing space: a play without a UDN gives "play 0".
  void note(const std::string& name, int error, const std::string& rest = "") {
    write(name + " " + std::to_string(error) + (rest.empty() ? "" : " " + rest));
  }
};

// The process's control point on a network of its own, not yet started.
class ControlPointTest : public testing::Test {
 protected:
  ControlPointTest() { mList.SetDelegate(&mHeard); }
  ~ControlPointTest() override {
    // Uninit comes first, while mHeard still takes reports; the delegate is detached last, before
    // mHeard is destroyed. The playing media is emptied so that the next test doesn't inherit this
    // cast.
    mPoint.Uninit();
    mPoint.SetHistoryReadAndWrite(nullptr, nullptr);
    mList.SetPlayingMedia("", PlayingMedia::kRecorded, 0);
    mList.SetDelegate(nullptr);
  }

  void start() {
    mPoint.Init();
    // A failed ASSERT returns from start() only; the caller goes on.
    ASSERT_EQ(mPoint.StartSearch(), 0);
  }
  DmrDevice awaitListed(const std::string& udn) {
    // The space after the UDN keeps "uuid:1" from matching "uuid:10". If the device isn't listed,
    // value() below throws and ends the test.
    EXPECT_NE(mHeard.await("added " + udn + " "), "");
    return mList.FindDevice(udn).value();
  }
  static Cookie cookie() { return std::make_unique<RequestCookie>(); }

  // Declared first, so it is there before the other members and destroyed after them.
  const support::PrivateNetwork mNetwork;
  RecordingDelegate mHeard;
  DlnaControlPoint& mPoint = *DlnaControlPoint::GetInstance();
  DmrDeviceManager& mList = *DmrDeviceManager::GetInstance();
};

}  // namespace dlna
