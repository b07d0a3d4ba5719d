import { FileText, Plus } from "lucide-react";
import { useMemo } from "react";
import { useBoard } from "../../board/useBoard.js";
import { useGoTo } from "../../lib/goTo.js";
import { pageTitleFor } from "../../lib/pageTitles.js";
import { openNewTaskSheet } from "../../newTask/newTaskSheetStore.js";
import { useProjects } from "../../task/projectsStore.js";
import { isOfBoard } from "../../task/tasksOfProject.js";
import type { LucideIcon } from "../ui/Icon.js";
import { commandPaletteTexts as texts } from "./commandPaletteTexts.js";
import { SECONDARY_NAV, shortcutOf } from "./navItems.js";
import { useOpenPlace } from "./useOpenPlace.js";

export interface PaletteItem {
  id: string;
  label: string;
  hint: string;
  /** Found by these as well, but not shown. */
  keywords: string;
  icon: LucideIcon;
  disabled?: boolean;
  run(): void;
}

const SHOWN_PROJECTS = 6;

export function usePaletteItems(): readonly PaletteItem[] {
  const openPlace = useOpenPlace();
  const goTo = useGoTo();
  const projects = useProjects(({ byId }) => byId);
  const folderPath = useBoard((board) => board.folderPath);

  return useMemo(() => {
    const newTask: PaletteItem = {
      ...texts.newTask,
      id: "new-task",
      icon: Plus,
      run: () => openNewTaskSheet("palette"),
    };
    const places = SECONDARY_NAV.map(
      (place): PaletteItem => ({
        id: `nav-${place.id}`,
        label: place.label,
        hint: `${pageTitleFor(place.path).subtitle ?? "Open this surface"} · ${shortcutOf(place.path)}`,
        keywords: `go open ${place.path.slice(1)} ${place.id}`,
        icon: place.icon,
        run: () => openPlace(place.path, "palette"),
      }),
    );
    const tasks = Object.values(projects)
      .filter((project) => !project.isDogfood && isOfBoard(project, folderPath))
      .slice(0, SHOWN_PROJECTS)
      .map(
        ({ id, title, workflow }): PaletteItem => ({
          id: `open-${id}`,
          label: title,
          hint: texts.openTaskHint(workflow),
          keywords: texts.openTaskKeywords(workflow),
          icon: FileText,
          run: () => goTo("/ledger", { state: { focusJobId: id } }),
        }),
      );
    return [newTask, ...places, ...tasks];
  }, [projects, folderPath, openPlace, goTo]);
}

export function matchingItems(items: readonly PaletteItem[], query: string): PaletteItem[] {
  const wanted = query.trim().toLowerCase();
  return items.filter(({ label, hint, keywords }) =>
    `${label} ${hint} ${keywords}`.toLowerCase().includes(wanted),
  );
}
