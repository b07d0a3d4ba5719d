/*
 * Chooses between a short notice and the desktop app by whether the bridge is there, then wires
 * the app together. DesktopApp reads the board and project stores, passes what it derives to the
 * layout, and starts the background work through hooks. Notification clicks come in through the
 * bridge and leave as a navigation to the ledger, while each change of route goes to the
 * diagnostics.
 */
import { useEffect, useMemo } from "react";
import { useLocation } from "react-router";
import type { TavrinBridge } from "../common/bridge.js";
import { AccountChangeOverdueAlert } from "./account/AccountChangeOverdueAlert.js";
import { TrustRepositoryHost } from "./agents/TrustRepositoryHost.js";
import { analyticsEvents } from "./analytics/analyticsEvents.js";
import { startAnalyticsFlusher } from "./analytics/flusher.js";
import { ensureInstalledAt } from "./analytics/installation.js";
import { recordUsageEvent } from "./analytics/usageStore.js";
import { useAppLaunchedEvent } from "./analytics/useAppLaunchedEvent.js";
import { newFocus } from "./board/focusRequests.js";
import { useBoard } from "./board/useBoard.js";
import { BoundaryPromptHost } from "./boundaries/BoundaryPromptHost.js";
import { startBoundaryRuleSync } from "./boundaries/boundarySync.js";
import { AppLayout } from "./components/shell/AppLayout.js";
import { useMenuCommands } from "./components/shell/useMenuCommands.js";
import { Page } from "./components/ui/Page.js";
import { WhoseBoardHost } from "./dispatch/WhoseBoardHost.js";
import { FileConflictsProvider } from "./drift/fileConflictsContext.js";
import { AutoRefereePermissionPanel } from "./drift/referee/AutoRefereePermissionPanel.js";
import { LaneDialogHost } from "./laneControls/LaneDialogHost.js";
import { getTavrinBridge } from "./lib/bridge.js";
import { appendDiagnosticEvent } from "./lib/diagnostics.js";
import { useGoTo } from "./lib/goTo.js";
import { noteClickOutside } from "./lib/presses.js";
import { NewTaskSheetHost } from "./newTask/NewTaskSheetHost.js";
import { closeNewTaskSheet } from "./newTask/newTaskSheetStore.js";
import { recentTaskList } from "./newTask/recentTasks.js";
import { useProjects } from "./project/projectsStore.js";
import { isOfBoard } from "./project/tasksOfProject.js";
import { AppRoutes } from "./routes.js";
import { useReturnAttention } from "./work/useReturnAttention.js";

/**
 * The root component of the desktop app: the layout, its pages, and what runs in the background.
 */
export function App() {
  // The hooks live in DesktopApp, so without a bridge none of them runs, and those below can rely
  // on having one.
  const bridge = getTavrinBridge();
  if (bridge) return <DesktopApp bridge={bridge} />;
  return <Page>This page belongs to the desktop application. Start Ostrand there.</Page>;
}

function DesktopApp({ bridge }: { bridge: TavrinBridge }) {
  const { pathname } = useLocation();
  const folderPath = useBoard((board) => board.folderPath);
  const hasFolder = folderPath !== null;
  const isLoading = useBoard((board) => board.isLoading);
  const packets = useBoard((board) => board.packets);
  const projects = useProjects(({ byId }) => byId);
  // The list is worked out again only when the packets, the projects or the folder change, not on
  // each change of route. Projects of other boards are filtered out first.
  const recentTasks = useMemo(
    () =>
      recentTaskList(
        packets,
        Object.values(projects).filter((project) => isOfBoard(project, folderPath)),
      ),
    [packets, projects, folderPath],
  );

  // Held back until a folder is open and its board has loaded, since the packets aren't complete
  // before that.
  useReturnAttention(packets, hasFolder && !isLoading);
  useMenuCommands(bridge);
  useNotificationClicks(bridge);
  useRouteLog(hasFolder, isLoading);
  useAppLaunchedEvent();
  // Runs on mounting, not on later renders. What startAnalyticsFlusher returns is the cleanup
  // React calls on unmounting.
  useEffect(() => {
    startBoundaryRuleSync();
    ensureInstalledAt();
    return startAnalyticsFlusher();
  }, []);

  // The hosts stand beside the routes, not within them, so they stay mounted when the page
  // changes. Only the routes are inside FileConflictsProvider; a host that needs its context would
  // have to move in.
  return (
    <AppLayout withNav={hasFolder && pathname !== "/welcome"} recentTasks={recentTasks}>
      <FileConflictsProvider bridge={bridge}>
        <AppRoutes />
      </FileConflictsProvider>
      <NewTaskSheetHost bridge={bridge} />
      <AccountChangeOverdueAlert />
      <BoundaryPromptHost />
      <TrustRepositoryHost />
      <WhoseBoardHost />
      <LaneDialogHost />
      <AutoRefereePermissionPanel />
    </AppLayout>
  );
}

/**
 * Clicking a system notification opens its task, even if it is clicked again. The form for a new task
 * would cover it, and keeps what was typed.
 */
function useNotificationClicks(bridge: TavrinBridge): void {
  const goTo = useGoTo();
  // The subscription's return value serves as the effect's cleanup, so a new `bridge` or `goTo`
  // replaces the listener instead of adding a second one.
  useEffect(
    () =>
      bridge.onNotificationOpen(({ taskId }) => {
        recordUsageEvent(analyticsEvents.driftNotificationClicked());
        noteClickOutside();
        closeNewTaskSheet();
        // The task travels in the navigation state; the path is the same for all tasks.
        goTo("/ledger", { state: newFocus(taskId) });
      }),
    [bridge, goTo],
  );
}

/** Logs each change of page, so that the diagnostics show what happened before an error. */
function useRouteLog(hasFolder: boolean, boardLoading: boolean): void {
  const { pathname, search, hash } = useLocation();
  // The two flags are dependencies as well, so an entry is also written when a folder opens or
  // loading ends on an unchanged page.
  useEffect(() => {
    appendDiagnosticEvent("route.change", { pathname, search, hash, hasFolder, boardLoading });
  }, [pathname, search, hash, hasFolder, boardLoading]);
}
