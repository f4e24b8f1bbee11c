#pragma once

#include <string>
#include <vector>

#include "internal/home/state.h"
#include "internal/ui/config.h"
#include "internal/ui/history/history.h"

// The data that the demo shows. All of it follows from tables and from `now`; nothing is random.
namespace tarnwel::ui::demo {

// devices.cc
BridgeStatus madeUpBridge(WallTime now);
std::vector<cards::Account> madeUpAccounts();
discover::Discovery madeUpDiscovery(WallTime now);
std::vector<cards::CameraSetting> madeUpCamera();

// day.cc: the helper's last 24 hours.
helper::Snapshot madeUpHelper(WallTime now);
std::vector<Line> madeUpLog(WallTime now);  // oldest first, without numbers
void replayDay(history::History& history, const Logs& logs, WallTime now);

// home.cc: sends a home and a day of its changes, as the companion app would.
Result<void> replayHome(home::State& home, const Sender& app, WallTime now);

}  // namespace tarnwel::ui::demo
