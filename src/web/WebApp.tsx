/*
 * Puts the browser's pages into the common layout and gives that layout the recent tasks from the
 * projects store. An unknown path leads to `/build` and replaces the history entry, so that going
 * back doesn't return to it.
 */
import { useMemo } from "react";
import { Navigate, Route, Routes } from "react-router";
import { BoundaryPromptHost } from "../boundaries/BoundaryPromptHost.js";
import { AppLayout } from "../components/shell/AppLayout.js";
import { PageSurface } from "../lib/pageSurface.js";
import { useProjects } from "../project/projectsStore.js";
import { TaskPage } from "../task/page/TaskPage.js";
import { MissionComposer } from "./MissionComposer.js";
import { recentProjects } from "./recentProjects.js";
import { WebSettingsPage } from "./WebSettingsPage.js";

/**
 * The elements are made once, outside the component, and reused by each render. Two paths show the
 * same composer.
 */
const PAGES = [
  { path: "/build", page: <MissionComposer /> },
  { path: "/home", page: <MissionComposer /> },
  { path: "/project/:projectId", page: <TaskPage /> },
  { path: "/settings", page: <WebSettingsPage /> },
];

/** The app in a browser, with the few pages that don't need a board. */
export function WebApp() {
  const projects = useProjects(({ byId }) => byId);
  // `Object.values` makes a new array each time, so the memo depends on `projects` itself.
  const recentTasks = useMemo(() => recentProjects(Object.values(projects)), [projects]);
  return (
    <AppLayout withNav recentTasks={recentTasks}>
      <Routes>
        {PAGES.map(({ path, page }) => (
          <Route key={path} path={path} element={<PageSurface>{page}</PageSurface>} />
        ))}
        <Route path="*" element={<Navigate to="/build" replace />} />
      </Routes>
      <BoundaryPromptHost />
    </AppLayout>
  );
}
