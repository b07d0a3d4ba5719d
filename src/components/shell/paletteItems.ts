/*
 * Builds the entries of the command palette and filters them by what the operator types.
 * `usePaletteItems` gathers the page's own actions, the new task command, the places of the rail
 * and the board's tasks. `matchingItems` then narrows that result for a query and limits the
 * number of tasks. Commands and tasks stay in separate lists until then, because only tasks are
 * limited.
 */
import { FileText, Plus } from "lucide-react";
import { useMemo } from "react";
import { useBoard } from "../../board/useBoard.js";
import { useOpenTask } from "../../board/useOpenTask.js";
import { isWebShell } from "../../lib/bridge.js";
import { useGoTo } from "../../lib/goTo.js";
import { pageTitleFor } from "../../lib/pageTitles.js";
import { type PaletteAction, useActionsOfPage } from "../../lib/paletteActions.js";
import { shortcutText } from "../../lib/shortcutText.js";
import { recentTaskList } from "../../newTask/recentTasks.js";
import { useProjects } from "../../project/projectsStore.js";
import { isOfBoard, tasksOfProject } from "../../project/tasksOfProject.js";
import { commandPaletteTexts as texts } from "./commandPaletteTexts.js";
import { placesHere, shortcutOf } from "./navItems.js";
import { useOpenNewTask } from "./useOpenNewTask.js";
import { useOpenPlace } from "./useOpenPlace.js";

/**
 * A board can have thousands of tasks, so only this many are listed, before and after the operator
 * types something.
 */
const SHOWN_TASKS = 6;
const FOUND_TASKS = 50;

/**
 * Both lists are complete here. Cutting them earlier would hide older tasks from the search.
 */
interface PaletteItems {
  commands: readonly PaletteAction[];
  /** Newest first. */
  tasks: readonly PaletteAction[];
}

export function usePaletteItems(): PaletteItems {
  const openPlace = useOpenPlace();
  const ofPage = useActionsOfPage();
  const openNewTask = useOpenNewTask();
  const tasks = useTaskItems();
  const commands = useMemo(() => {
    const newTask: PaletteAction = {
      ...texts.newTask,
      // In a browser, the shortcut opens another window.
      hint: isWebShell()
        ? texts.newTaskHintInBrowser
        : `${texts.newTask.hint} · ${shortcutText("N")}`,
      id: "new-task",
      icon: Plus,
      run: () => openNewTask("palette"),
    };
    // The keywords hold both the path and the id, which can differ: "/chain" gives "go open chain
    // audit-chain". The shortcut isn't null here, since `placesHere` and `shortcutOf` read the
    // same list.
    const places = placesHere().map(
      (place): PaletteAction => ({
        id: `nav-${place.id}`,
        label: place.label,
        hint: [
          pageTitleFor(place.path).subtitle ?? "Open this surface",
          ...(isWebShell() ? [] : [shortcutOf(place.path)]),
        ].join(" · "),
        keywords: `go open ${place.path.slice(1)} ${place.id}`,
        icon: place.icon,
        run: () => openPlace(place.path, "palette"),
      }),
    );
    // `matchingItems` keeps this order, so the page's own actions come before the general ones.
    return [...ofPage, newTask, ...places];
  }, [ofPage, openPlace, openNewTask]);
  return { commands, tasks };
}

/** The board's tasks, and the projects that have no task on it. */
function useTaskItems(): readonly PaletteAction[] {
  const goTo = useGoTo();
  const openTask = useOpenTask();
  const packets = useBoard((board) => board.packets);
  const folderPath = useBoard((board) => board.folderPath);
  const projects = useProjects(({ byId }) => byId);
  return useMemo(() => {
    // The store can hold projects of other boards, so these are filtered by the open folder.
    const own = Object.values(projects).filter(
      (project) => !project.isDogfood && isOfBoard(project, folderPath),
    );
    const item = (id: string, label: string, kind: string, run: () => void): PaletteAction => ({
      id: `open-${id}`,
      label,
      hint: texts.openTaskHint(kind),
      keywords: texts.openTaskKeywords(kind),
      icon: FileText,
      run,
    });
    // Infinity lifts the limit of `recentTaskList`, so that a search reaches every task it knows.
    // Projects without tasks follow at the end, so with six or more tasks they appear only once
    // something is typed.
    return [
      ...recentTaskList(packets, own, Number.POSITIVE_INFINITY).map((task) =>
        item(task.taskId, task.title, task.taskId, () => openTask(task)),
      ),
      ...own
        .filter((project) => tasksOfProject(project).length === 0)
        .map(({ id, title, workflow }) =>
          item(id, title, workflow, () =>
            isWebShell() ? goTo(`/project/${id}`) : goTo("/ledger", { state: { focusJobId: id } }),
          ),
        ),
    ];
  }, [packets, projects, folderPath, openTask, goTo]);
}

/**
 * Looks for the query as one piece of text in label, hint and keywords together, ignoring case.
 * "task new" therefore doesn't find a command whose text only has "new task".
 */
export function matchingItems({ commands, tasks }: PaletteItems, query: string): PaletteAction[] {
  const wanted = query.trim().toLowerCase();
  const matches = ({ label, hint, keywords }: PaletteAction) =>
    `${label} ${hint} ${keywords}`.toLowerCase().includes(wanted);
  // Filters before it cuts, so the limit counts matches: of 80 matching tasks, 50 are shown. An
  // empty query matches everything and gives all commands and the first 6 tasks.
  const found = tasks.filter(matches).slice(0, wanted === "" ? SHOWN_TASKS : FOUND_TASKS);
  return [...commands.filter(matches), ...found];
}
