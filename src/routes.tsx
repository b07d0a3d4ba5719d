/*
 * Builds the app's routes from one table of pages and adds a few redirects. Each page is wrapped
 * in PageSurface, and also in RouteGuard unless its entry sets withoutBoard, so a new page is
 * guarded by default. An unknown address goes to "/", where GoHome picks the first screen from the
 * state of the board.
 */
import { type ReactNode, useEffect } from "react";
import { Navigate, Route, Routes } from "react-router";
import { TEAMS_PAGE_ENABLED } from "../common/shell/navigation.js";
import { AgentRunsPage } from "./agentRuns/AgentRunsPage.js";
import { ApprovalsPage } from "./approvals/ApprovalsPage.js";
import { homeRoute, useBoardGate } from "./board/firstScreen.js";
import { BoardPage } from "./boardPage/BoardPage.js";
import { RouteGuard } from "./components/shell/RouteGuard.js";
import { DriftCheckPage } from "./drift/DriftCheckPage.js";
import { RecordFolderSetupPage } from "./firstRun/RecordFolderSetupPage.js";
import { WelcomePage } from "./firstRun/WelcomePage.js";
import { PageSurface } from "./lib/pageSurface.js";
import { openNewTaskSheet } from "./newTask/newTaskSheetStore.js";
import { RecordPage } from "./record/RecordPage.js";
import { SettingsPage } from "./settings/SettingsPage.js";
import { TaskPage } from "./task/page/TaskPage.js";
import { SharedWorkspacesPage } from "./teams/SharedWorkspacesPage.js";
import { MyWorkPage } from "./work/MyWorkPage.js";

interface PageRoute {
  path: string;
  page: ReactNode;
  /** The page is also available without an open board. */
  withoutBoard?: boolean;
}

/**
 * The elements are created once, when the module loads, so they can't take props that depend on a
 * render. While the teams page is switched off its path doesn't exist, and "/teams" is treated
 * like any unknown address.
 */
const PAGES: readonly PageRoute[] = [
  { path: "/welcome", page: <WelcomePage />, withoutBoard: true },
  { path: "/setup", page: <RecordFolderSetupPage />, withoutBoard: true },
  { path: "/settings", page: <SettingsPage /> },
  { path: "/project/:projectId", page: <TaskPage /> },
  { path: "/board", page: <BoardPage /> },
  { path: "/ledger", page: <MyWorkPage /> },
  { path: "/agents", page: <AgentRunsPage /> },
  { path: "/chain", page: <RecordPage /> },
  { path: "/authority", page: <ApprovalsPage /> },
  { path: "/drift", page: <DriftCheckPage /> },
  ...(TEAMS_PAGE_ENABLED ? [{ path: "/teams", page: <SharedWorkspacesPage /> }] : []),
];

/** Maps each address to its page. */
export function AppRoutes() {
  // React Router ranks routes by how specific they are, so "*" matches just what no other path
  // does, wherever it stands.
  return (
    <Routes>
      <Route path="/" element={<GoHome />} />
      {PAGES.map(({ path, page, withoutBoard }) => (
        <Route
          key={path}
          path={path}
          element={
            <PageSurface>{withoutBoard ? page : <RouteGuard>{page}</RouteGuard>}</PageSurface>
          }
        />
      ))}
      <Route path="/build" element={<BeginNewTask />} />
      <Route path="/home" element={<Navigate to="/ledger" replace />} />
      <Route path="*" element={<Navigate to="/" replace />} />
    </Routes>
  );
}

function GoHome() {
  // With replace, "/" leaves no entry in the history. Otherwise the Back button would return to it
  // and be sent forward again at once.
  return <Navigate to={homeRoute(useBoardGate())} replace />;
}

/** An old address, which now opens the form for a new task. */
function BeginNewTask() {
  // Opening the sheet changes state outside this component, so it waits for an effect and doesn't
  // happen during render. This component goes away with the redirect, so the sheet's state can't
  // live here.
  useEffect(() => openNewTaskSheet("sheet"), []);
  return <Navigate to="/ledger" replace />;
}
