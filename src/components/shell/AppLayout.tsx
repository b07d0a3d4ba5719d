import { type ReactNode, useLayoutEffect, useRef } from "react";
import { useLocation } from "react-router";
import { classNames } from "../../lib/classNames.js";
import { useFocusRegionCycling } from "../../lib/focusRegions.js";
import type { RecentTask } from "../../newTask/recentTasks.js";
import { CommandPalette } from "./CommandPalette.js";
import { NavigationRail } from "./NavigationRail.js";
import { useRailLayout } from "./railLayout.js";
import { StorageAlerts } from "./StorageAlerts.js";
import "./appLayout.css";

interface Props {
  withNav: boolean;
  recentTasks: readonly RecentTask[];
  children: ReactNode;
}

/** The frame around every page. */
export function AppLayout({ withNav, recentTasks, children }: Props) {
  useFocusRegionCycling();
  const collapsed = useRailLayout() === "icons";
  const { pathname } = useLocation();
  const content = useRef<HTMLElement>(null);
  // Another page begins at its top, and then goes to the place that it was opened at.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs for each new page, which is identified by its path
  useLayoutEffect(() => {
    content.current?.scrollTo(0, 0);
  }, [pathname]);
  return (
    <div className={classNames("frame", withNav && "with-rail")}>
      {withNav && <NavigationRail recentTasks={recentTasks} collapsed={collapsed} />}
      <StorageAlerts />
      <main ref={content} data-focus-region="content" tabIndex={-1}>
        {children}
      </main>
      <CommandPalette />
    </div>
  );
}
