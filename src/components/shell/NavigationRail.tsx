/*
 * Draws the navigation: a button for a new task, the source of the open project, the recent tasks,
 * the destinations, and a foot about runs, payment and account. The current path drives much of
 * it: it marks the active destination and, through `projectIdIn`, tells which project's source to
 * show and which tasks to mark. `collapsed` comes from the caller and is handed down; the parts
 * then drop their text, and the source and the recent tasks disappear altogether.
 */
import { Plus } from "lucide-react";
import { useLocation } from "react-router";
import { PRODUCT_NAME } from "../../../common/product.js";
import { creditsMeter, useCreditsWallet } from "../../account/credits.js";
import { useWebSession } from "../../account/webSession.js";
import { RunConsole } from "../../agentRuns/RunConsole.js";
import { useOpenTask } from "../../board/useOpenTask.js";
import { useProjectSource } from "../../dispatch/useTaskRepository.js";
import { isWebShell } from "../../lib/bridge.js";
import { emptyStates } from "../../lib/emptyStates.js";
import type { RecentTask } from "../../newTask/recentTasks.js";
import { sourceKindLabels } from "../../project/projectSource.js";
import { useProject } from "../../project/projectsStore.js";
import { Button } from "../ui/Button.js";
import { Chip } from "../ui/Chip.js";
import { Icon } from "../ui/Icon.js";
import { Mark } from "../ui/Mark.js";
import { ProductMark } from "../ui/ProductMark.js";
import { moveBetweenRows } from "../ui/Rows.js";
import { Tooltip } from "../ui/Tooltip.js";
import { type NavItem, placesHere } from "./navItems.js";
import { OperatorPill } from "./OperatorPill.js";
import { useOpenNewTask } from "./useOpenNewTask.js";
import { useOpenPlace } from "./useOpenPlace.js";
import { WebOperatorPill } from "./WebOperatorPill.js";
import "./navigationRail.css";

const WORKSPACE_NAME = "Quellan";

interface Props {
  recentTasks: readonly RecentTask[];
  /** Shows only icons. */
  collapsed: boolean;
}

/** The navigation: the pages of the app, and the tasks with the latest events. */
export function NavigationRail({ recentTasks, collapsed }: Props) {
  // Affects only the foot: a browser gets no run console, and it has its own account button.
  const web = isWebShell();
  const openNewTask = useOpenNewTask();
  // A destination is active when this path begins with its own, so it stays marked on the pages
  // below it. The run console leads to `/agents` and is left out on exactly that path.
  const { pathname } = useLocation();
  const openPlace = useOpenPlace();
  return (
    <aside
      className="rail"
      aria-label="Console and tasks"
      data-testid="simpler-left-nav"
      data-focus-region="rail"
      data-rail-mode={collapsed ? "icons" : "full"}
      tabIndex={-1}
      onKeyDown={moveBetweenRows}
    >
      <div className="brand" title={`${PRODUCT_NAME} · ${WORKSPACE_NAME}`}>
        <ProductMark />
        {!collapsed && (
          <>
            <strong>{PRODUCT_NAME}</strong>
            <small>{WORKSPACE_NAME}</small>
          </>
        )}
      </div>
      <Tooltip text={collapsed && "New task"} side="right">
        <Button aria-label="New task" icon={Plus} onClick={() => openNewTask("sheet")}>
          {collapsed ? null : "New task"}
        </Button>
      </Tooltip>
      {!collapsed && (
        <>
          <TaskSource pathname={pathname} />
          <RecentTasks tasks={recentTasks} pathname={pathname} />
        </>
      )}
      <nav aria-label="Console">
        {!collapsed && <h2>Console</h2>}
        {placesHere().map((item) => (
          <RailDestinationButton
            key={item.path}
            item={item}
            active={pathname.startsWith(item.path)}
            collapsed={collapsed}
            onClick={() => openPlace(item.path, "rail")}
          />
        ))}
      </nav>
      <div className="foot">
        {!web && pathname !== "/agents" && (
          <RunConsole
            variant={collapsed ? "icon" : "rail"}
            onOpen={() => openPlace("/agents", "rail")}
          />
        )}
        <RunMode collapsed={collapsed} />
        {web ? <WebOperatorPill collapsed={collapsed} /> : <OperatorPill collapsed={collapsed} />}
      </div>
    </aside>
  );
}

/**
 * Used in the desktop shell whether or not anybody is signed in.
 */
const DESKTOP = {
  label: "Local · BYO keys",
  title: "Local-first desktop shell using local agents and BYO keys",
};
/**
 * Used in a browser after signing in.
 */
const CLOUD = {
  label: "Cloud · metered",
  title: "Cloud-mediated web shell using metered Ostrand credits",
};
/**
 * Used in a browser before signing in.
 */
const WITHOUT_ACCOUNT = { label: "Local mode", title: "Everything stays in this browser" };

/** Shows where the work is done and who pays for the models. */
function RunMode({ collapsed }: { collapsed: boolean }) {
  // The amount can be missing, and then the label stands alone. In the collapsed rail only the
  // mark is left, with the longer explanation in the row's `title`.
  const credits = creditsMeter(useCreditsWallet().wallet);
  const { isSignedIn } = useWebSession();
  // The web session counts only in the web shell. On the desktop the hook still runs, because
  // hooks can't be called conditionally, but its result changes nothing.
  const { label, title } = isWebShell() ? (isSignedIn ? CLOUD : WITHOUT_ACCOUNT) : DESKTOP;
  return (
    <div className="row run-mode muted" title={title}>
      <Mark state="waiting" />
      {!collapsed && <span className="cut">{label}</span>}
      {!collapsed && credits && <small>{credits.remainingLabel}</small>}
    </div>
  );
}

/** What the open project is about. */
function TaskSource({ pathname }: { pathname: string }) {
  const projectId = projectIdIn(pathname);
  const project = useProject(projectId ?? "");
  const source = useProjectSource(project);
  // Has to stay below the hooks, which must run in the same order on each render. Pages without a
  // project, and ids that no project is found for, end here.
  if (!project) return null;
  return (
    <section className="source">
      <h2>Source</h2>
      {source ? (
        <p>
          <Chip tone="muted">{sourceKindLabels[source.kind]}</Chip>
          <span className="cut" title={source.target}>
            {source.target}
          </span>
        </p>
      ) : (
        <p className="muted">No source attached</p>
      )}
    </section>
  );
}

/**
 * Shows the tasks in the order in which they are given. The small id is left out when it equals
 * the project's id.
 */
function RecentTasks({ tasks, pathname }: { tasks: readonly RecentTask[]; pathname: string }) {
  const openTask = useOpenTask();
  // On `/project/p1`, each task whose project is "p1" is marked, so several can be marked at once.
  // Without an id in the path, the check for `projectId` stops before the comparison, and no task
  // is marked.
  const projectId = projectIdIn(pathname);
  return (
    <section className="recent">
      <h2>Recent tasks</h2>
      {tasks.length === 0 && <p className="muted">{emptyStates.railRecent.title}</p>}
      {tasks.map((task) => (
        <button
          key={task.taskId}
          type="button"
          className="row"
          title={task.title}
          aria-current={(projectId && task.projectId === projectId) || undefined}
          onClick={() => openTask(task)}
        >
          <Mark state="plain" />
          <span className="cut">{task.title}</span>
          {task.taskId !== task.projectId && <small>{task.taskId}</small>}
        </button>
      ))}
    </section>
  );
}

interface DestinationProps {
  item: NavItem;
  active: boolean;
  collapsed: boolean;
  onClick: () => void;
}

/**
 * A collapsed button has only an icon, so its name moves to `aria-label` and its description to
 * the tooltip. With text, the native `title` holds the description instead. Only one of the two is
 * set at a time, so that two hints don't appear together.
 */
function RailDestinationButton({ item, active, collapsed, onClick }: DestinationProps) {
  const { label, subtitle, icon } = item;
  // With a label "A" and a subtitle "B" this is "A · B". The subtitle is hidden from screen
  // readers in the button's text, since the title already has it.
  const title = subtitle ? `${label} · ${subtitle}` : label;
  return (
    <Tooltip text={collapsed && title} side="right">
      <button
        type="button"
        className="row"
        aria-label={collapsed ? label : undefined}
        title={collapsed ? undefined : title}
        aria-current={active ? "page" : undefined}
        onClick={onClick}
      >
        <Icon of={icon} />
        {!collapsed && <span className="cut">{label}</span>}
        {!collapsed && subtitle && <small aria-hidden>{subtitle}</small>}
      </button>
    </Tooltip>
  );
}

/**
 * Takes the segment after `/project/` at the start of the path: `/project/p1/notes` gives "p1",
 * while `/project/` and `/projects/p1` give undefined. The segment is returned as it stands in the
 * path, without decoding.
 */
function projectIdIn(pathname: string): string | undefined {
  return /^\/project\/([^/]+)/.exec(pathname)?.[1];
}
