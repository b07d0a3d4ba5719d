import { RefreshCw } from "lucide-react";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Mark } from "../../components/ui/Mark.js";
import type { ProjectRecord } from "../projectRecord.js";
import { taskPanelCopy } from "../taskPanelCopy.js";
import type { TaskTab } from "../taskTabs.js";
import { TaskTabStrip } from "./TaskTabStrip.js";
import type { PanelStatus, PrimaryAction } from "./taskStatus.js";

interface Props {
  project: ProjectRecord;
  tab: TaskTab;
  onTabChange: (tab: TaskTab) => void;
  status: PanelStatus;
  isPanelOpen: boolean;
  onTogglePanel: () => void;
  onResume: (() => void) | undefined;
  action: PrimaryAction;
  onAction: () => void;
}

/** The name of the work, the tabs of the right pane, and what to do next. */
export function TaskHeader({ project, status, action, onResume, ...props }: Props) {
  const { title, subtitle, isDogfood } = project;
  return (
    <header className="task-head">
      <p className="cut" title={title}>
        <b>{title}</b>
        {isDogfood && (
          <Chip title="Demo project — telemetry and outcomes are fixture data, not live customer state">
            Sample data
          </Chip>
        )}
        {subtitle && <span className="muted subtitle"> · {subtitle}</span>}
      </p>
      <TaskTabStrip active={props.tab} onChoose={props.onTabChange} />
      <div className="acts">
        {onResume && (
          <Button
            kind="quiet"
            icon={RefreshCw}
            title={taskPanelCopy.panelOpenTitle}
            onClick={onResume}
          >
            Resume
          </Button>
        )}
        <Button aria-pressed={props.isPanelOpen} onClick={props.onTogglePanel}>
          <Mark state={status.mark} />
          {status.label}
        </Button>
        <Button
          kind="primary"
          icon={action.icon}
          disabled={action.disabledReason !== undefined}
          title={action.disabledReason}
          onClick={props.onAction}
        >
          {action.label}
        </Button>
      </div>
    </header>
  );
}
