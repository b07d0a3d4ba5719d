import { Drawer } from "../../components/ui/Drawer.js";
import type { ProjectRecord } from "../projectRecord.js";
import { taskPanelCopy } from "../taskPanelCopy.js";
import { useTaskPage, useTaskPageStore } from "./taskPageStore.js";

interface Props {
  project: ProjectRecord;
  within: HTMLElement | null;
}

/** The state of the work and what can be done about it, over the right pane. */
export function TaskPanel({ within }: Props) {
  const page = useTaskPageStore();
  const isOpen = useTaskPage((state) => state.isPanelOpen);
  return (
    <Drawer
      open={isOpen}
      modal={false}
      within={within}
      onClose={() => page.setState({ isPanelOpen: false })}
      title={taskPanelCopy.panelTitle}
      subtitle={taskPanelCopy.panelSubtitle}
      className="task-panel"
    >
      {null}
    </Drawer>
  );
}
