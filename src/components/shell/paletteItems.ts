import { FileText, Plus } from "lucide-react";
import { useMemo } from "react";
import { useBoard } from "../../board/useBoard.js";
import { isWebShell } from "../../lib/bridge.js";
import { useGoTo } from "../../lib/goTo.js";
import { pageTitleFor } from "../../lib/pageTitles.js";
import { type PaletteAction, useActionsOfPage } from "../../lib/paletteActions.js";
import { useProjects } from "../../task/project/projectsStore.js";
import { isOfBoard } from "../../task/project/tasksOfProject.js";
import { commandPaletteTexts as texts } from "./commandPaletteTexts.js";
import { placesHere, shortcutOf } from "./navItems.js";
import { useOpenNewTask } from "./useOpenNewTask.js";
import { useOpenPlace } from "./useOpenPlace.js";

const SHOWN_PROJECTS = 6;

export function usePaletteItems(): readonly PaletteAction[] {
  const openPlace = useOpenPlace();
  const ofPage = useActionsOfPage();
  const openNewTask = useOpenNewTask();
  const goTo = useGoTo();
  const projects = useProjects(({ byId }) => byId);
  const folderPath = useBoard((board) => board.folderPath);

  return useMemo(() => {
    const newTask: PaletteAction = {
      ...texts.newTask,
      id: "new-task",
      icon: Plus,
      run: () => openNewTask("palette"),
    };
    const web = isWebShell();
    const places = placesHere().map(
      (place): PaletteAction => ({
        id: `nav-${place.id}`,
        label: place.label,
        hint: [
          pageTitleFor(place.path).subtitle ?? "Open this surface",
          ...(web ? [] : [shortcutOf(place.path)]),
        ].join(" · "),
        keywords: `go open ${place.path.slice(1)} ${place.id}`,
        icon: place.icon,
        run: () => openPlace(place.path, "palette"),
      }),
    );
    const tasks = Object.values(projects)
      .filter((project) => !project.isDogfood && isOfBoard(project, folderPath))
      .slice(0, SHOWN_PROJECTS)
      .map(
        ({ id, title, workflow }): PaletteAction => ({
          id: `open-${id}`,
          label: title,
          hint: texts.openTaskHint(workflow),
          keywords: texts.openTaskKeywords(workflow),
          icon: FileText,
          run: () =>
            web ? goTo(`/project/${id}`) : goTo("/ledger", { state: { focusJobId: id } }),
        }),
      );
    return [...ofPage, newTask, ...places, ...tasks];
  }, [ofPage, projects, folderPath, openPlace, openNewTask, goTo]);
}

export function matchingItems(items: readonly PaletteAction[], query: string): PaletteAction[] {
  const wanted = query.trim().toLowerCase();
  return items.filter(({ label, hint, keywords }) =>
    `${label} ${hint} ${keywords}`.toLowerCase().includes(wanted),
  );
}
