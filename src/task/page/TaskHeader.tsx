/*
 * Draws the bar at the top of a project's page from the mission facts and the page store. The tab
 * strip and the primary button both go through openTab, while the status button toggles the task
 * panel by way of the same store. The primary button first gets a description of the one action
 * that is due, with its label, destination and any reason against it, and a click then follows
 * that destination.
 */
import { RefreshCw } from "lucide-react";
import { CHARGED_TEXT } from "../../account/credits.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Mark } from "../../components/ui/Mark.js";
import { useGoTo } from "../../lib/goTo.js";
import { taskPanelCopy } from "../../project/taskPanelCopy.js";
import { isOnlyWritten, type MissionFacts } from "../state/missionStatus.js";
import { panelStatus, taskPrimaryAction, webPrimaryAction } from "../state/taskHeaderTexts.js";
import { useTaskPage, useTaskPageStore } from "../state/taskPageStore.js";
import { openTab } from "./RightPane.js";
import { showNextStep } from "./TaskPanel.js";
import { TaskTabStrip } from "./TaskTabStrip.js";

interface Props {
  facts: MissionFacts;
  onResume: () => void;
  /** Requests a hosted review. Undefined if there is no service. */
  onAsk: (() => void) | undefined;
}

/** The title of the project, the tabs of the right pane, and the next step. */
export function TaskHeader({ facts, onResume, onAsk }: Props) {
  const page = useTaskPageStore();
  const tab = useTaskPage((state) => state.tab);
  const isPanelOpen = useTaskPage((state) => state.isPanelOpen);
  const { title, subtitle, isDogfood } = facts.project;
  const status = panelStatus(facts);
  // Resume is left out while the panel is open, for sample projects and where facts.web is set.
  // Toggling the panel also ends the editing of the source, so it doesn't open again in that
  // state. The primary button is absent as long as the project is only written.
  return (
    <header className="task-head">
      <div className="cut" title={title}>
        <h1>{title}</h1>
        {isDogfood && (
          <Chip title="Demo project — telemetry and outcomes are fixture data, not live customer state">
            Sample data
          </Chip>
        )}
        {subtitle && <span className="muted subtitle"> · {subtitle}</span>}
      </div>
      <TaskTabStrip active={tab} onChoose={(next) => openTab(page, next)} />
      <div className="acts">
        {!isPanelOpen && !isDogfood && !facts.web && (
          <Button
            kind="quiet"
            icon={RefreshCw}
            title={taskPanelCopy.panelOpenTitle}
            onClick={onResume}
          >
            Resume
          </Button>
        )}
        <Button
          aria-pressed={isPanelOpen}
          onClick={() => page.setState({ isPanelOpen: !isPanelOpen, isEditingSource: false })}
        >
          <Mark state={status.mark} />
          {status.label}
        </Button>
        {!isOnlyWritten(facts) && <PrimaryButton facts={facts} onAsk={onAsk} />}
      </div>
    </header>
  );
}

function PrimaryButton({ facts, onAsk }: Omit<Props, "onResume">) {
  const goTo = useGoTo();
  const page = useTaskPageStore();
  const isPanelOpen = useTaskPage((state) => state.isPanelOpen);
  const { project, web, hostedReview, isReviewing } = facts;
  // A sample project gets the general action even where web is set. The null stands for a sign-in
  // state that isn't known, which differs from false, for signed out.
  const { label, icon, leadsTo, disabledReason } =
    web && !project.isDogfood
      ? webPrimaryAction(hostedReview?.isSignedIn ?? null, isReviewing)
      : taskPrimaryAction(facts);
  // After the three named destinations only tabs remain, so the compiler objects at openTab if a
  // new destination isn't handled before it. Without a review service, onAsk is undefined and the
  // click does nothing.
  function act(): void {
    if (leadsTo === "settings") goTo("/settings");
    else if (leadsTo === "hosted-review") onAsk?.();
    else if (leadsTo === "next-step") showNextStep(page, facts);
    else openTab(page, leadsTo);
  }
  // The text about the charge appears only when a click would really ask for a review. The reason
  // is both the switch and the tooltip: the button is enabled only while it is undefined.
  return (
    <>
      {leadsTo === "hosted-review" && !disabledReason && (
        <span className="hint">{CHARGED_TEXT}</span>
      )}
      <Button
        // The open panel has the button that takes the step.
        kind={isPanelOpen && leadsTo === "next-step" ? "plain" : "primary"}
        icon={icon}
        disabled={disabledReason !== undefined}
        title={disabledReason}
        onClick={act}
      >
        {label}
      </Button>
    </>
  );
}
