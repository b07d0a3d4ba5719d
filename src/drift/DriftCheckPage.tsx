/*
 * Lets the operator compare an agent's return with decisions, by a local check or by the referee
 * below it. Both texts live in one draft per board and can be typed, pulled from a task or, for
 * the decisions, added from a project. The draft also notes where the texts came from, so that a
 * later pull can remove the lines of the previous one and spare the operator's own. Edits of the
 * texts go through change, which drops the report on the old ones. The referee reads the same
 * draft, and needs no local check first.
 */
import { useMemo, useRef, useState } from "react";
import { nameOnBoard } from "../agents/agentNames.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { Page } from "../components/ui/Page.js";
import { PageHeader } from "../components/ui/PageHeader.js";
import { SelectControl } from "../components/ui/SelectControl.js";
import { TextArea } from "../components/ui/TextInput.js";
import { projectIdsOf } from "../lanes/boundaryScope.js";
import { type DraftForm, useDraft } from "../lib/drafts.js";
import { emptyStates } from "../lib/emptyStates.js";
import { focusableElements } from "../lib/focusable.js";
import { useGoTo } from "../lib/goTo.js";
import { pageTitleFor } from "../lib/pageTitles.js";
import { countNoun } from "../lib/shortTexts.js";
import { useProjects } from "../project/projectsStore.js";
import { EmptyWithExample } from "./EmptyWithExample.js";
import { RefereeCheck } from "./referee/RefereeCheck.js";
import { missingInputMessage, refereeVendorForReturn } from "./referee/refereeRequest.js";
import { type TaskWithReturn, tasksWithReturn } from "./tasksWithReturn.js";
import {
  decisionLine,
  decisionLoadMessage,
  linesOf,
  loadProjectDecisions,
  mergeDecisionLines,
  projectDecisionOption,
  projectsWithDecisions,
  withoutLines,
} from "./textCheck/decisionLines.js";
import { LocalCheckResult } from "./textCheck/LocalCheckResult.js";
import {
  LOCAL_CHECK_HEADING,
  type LocalDriftReport,
  localDriftReport,
} from "./textCheck/localDriftReport.js";
import { extractPacketDecisions } from "./textCheck/packetDecisions.js";
import { decisionsFromLines, TYPED_DECISION_HELP } from "./textCheck/typedDecisions.js";
import "./driftCheck.css";

interface Check {
  returned: string;
  /** The return as it was pulled. The operator may have edited it since. */
  pulled: string;
  /**
   * One text with a decision on each line, whether typed, pulled or loaded. Where a line came from
   * is known only by comparing it with the lists below.
   */
  decisions: string;
  /** The lines that came with the pulled return. They leave with it. */
  pulledDecisions: readonly string[];
  /** The tasks that both texts were taken from. */
  taskIds: readonly string[];
  /** The projects whose recorded decisions were added, the last one at the end. */
  projectIds: readonly string[];
  vendor: string;
  /**
   * Set together with the vendor when a return is pulled. Editing the return empties it, as the
   * text is then no longer the one that the agent gave.
   */
  avoidVendors: readonly string[];
}

const CHECK: DraftForm<Check> = {
  name: "drift-check",
  endsWithWindow: true,
  empty: {
    returned: "",
    pulled: "",
    decisions: "",
    pulledDecisions: [],
    taskIds: [],
    projectIds: [],
    vendor: "",
    avoidVendors: [],
  },
};

/** Checks one return against the decisions that it had to respect. The result isn't recorded. */
export function DriftCheckPage() {
  const packets = useBoard((board) => board.packets);
  const ops = useBoard((board) => board.opsSnapshot);
  const projects = useProjects(({ byId }) => byId);
  const goTo = useGoTo();
  // Lets the button of the empty state move the focus to the first control of the task picker.
  const picker = useRef<HTMLDivElement>(null);

  // Like the note and the report, this isn't part of the draft. The draft can therefore hold a
  // return while no task is selected.
  const [taskPath, setTaskPath] = useState<string | null>(null);
  const [note, setNote] = useState<string | null>(null);
  const board = useBoard(({ folderPath }) => folderPath) ?? "";
  const [check, setCheck] = useDraft(CHECK, board);
  const { returned, decisions, vendor, avoidVendors } = check;
  const [missing, setMissing] = useState<string | null>(null);
  const [report, setReport] = useState<LocalDriftReport | null>(null);

  const laneReturns = ops?.latestLaneReturns;
  // Depends on the list of returns and not on the whole snapshot, so other changes to the board
  // don't rebuild it. The fallback stands inside, because a new empty array on each render would
  // defeat the memo.
  const tasks = useMemo(() => tasksWithReturn(packets, laneReturns ?? []), [packets, laneReturns]);
  const decided = projectsWithDecisions(Object.values(projects));
  // Both are needed: a typed return has no task path, and a pulled return may have been emptied
  // again.
  const isUntouched = taskPath === null && returned === "";

  /** Checks other texts, whose result isn't known yet. */
  function change(changes: Partial<Check>): void {
    // Builds on the draft of the current render. Of two calls in one handler the second would undo
    // the first, so changes that belong together must be passed in one call.
    const next = { ...check, ...changes };
    const isEmpty = `${next.returned}${next.decisions}`.trim() === "";
    // Once both texts are blank, nothing is left of the tasks and projects they came from. If
    // their ids stayed, the referee would still be given those projects for an unrelated text.
    setCheck(isEmpty ? { ...next, taskIds: [], projectIds: [] } : next);
    // A report holds only for the texts it was made from. The choice of a vendor alters neither
    // text, so it sets the draft directly and leaves the report standing.
    setReport(null);
  }

  // Swaps the decision lines of the previous pull for those of this task, and takes over its
  // return unless the operator has written one. With A pulled earlier and B typed, pulling a task
  // that decided C leaves B and C, of which only C counts as pulled.
  function pull({ packet, returned: { agent, state, text: said } }: TaskWithReturn): void {
    const others = withoutLines(decisions, check.pulledDecisions);
    const text = mergeDecisionLines(others, extractPacketDecisions(packet.rawMarkdown));
    // Relies on the merge putting new lines behind the existing ones: with one line in others and
    // three in the result, the last two are the pulled ones. A line that the operator had already
    // typed thus remains his if the merge doesn't add it again.
    const pulledDecisions = linesOf(text).slice(linesOf(others).length);
    // Pulling the same task twice lists it once. Earlier tasks stay listed until both texts are
    // blank.
    const taskIds = [...new Set([...check.taskIds, packet.id])];
    const merged = { decisions: text, pulledDecisions, taskIds };
    const added =
      pulledDecisions.length > 0 &&
      `${countNoun(pulledDecisions.length, "line")} of ${packet.id} ${pulledDecisions.length === 1 ? "was" : "were"} added to the decisions.`;
    // Leaves out what is false, null or empty, so callers can pass a sentence that may not apply.
    // The one about added lines comes last.
    const tell = (...sentences: (string | false | null)[]) =>
      setNote([...sentences, added].filter(Boolean).join(" "));
    // A return that differs from the pulled one by even one character counts as the operator's own
    // and isn't overwritten; blank text does not. The decisions are still merged in this case, but
    // the picker doesn't switch to the task, since its return isn't in the box.
    if (returned.trim() !== "" && returned !== check.pulled) {
      change(merged);
      tell(
        "Nothing was pulled, because the box below holds your own text. Empty it, then pick the task again.",
      );
      return;
    }
    setTaskPath(packet.filePath);
    const { note: vendorNote, ...vendors } = refereeVendorForReturn(agent, ops?.agents);
    // Storing the same text twice is what lets the next pull see that nothing was edited and
    // replace it.
    change({ ...merged, ...vendors, returned: said, pulled: said });
    const source = agent
      ? `Pulled the latest return from ${nameOnBoard(agent, ops?.agents)} (${state ?? "recorded"}) off the record.`
      : "Pulled the latest recorded return off the record.";
    tell(source, vendorNote);
  }

  function load(id: string): void {
    const project = projects[id];
    if (!project) return;
    const counts = loadProjectDecisions(decisions, project);
    // The project moves to the end even if it was loaded before: from a and b, loading a again
    // gives b and a. The local check takes its recorded decisions from the last one.
    const others = check.projectIds.filter((other) => other !== id);
    // What the project decided too stays when the task's lines leave.
    const own = new Set(project.canon?.decisions.map(decisionLine));
    // Such lines are no longer treated as pulled, so the next pull doesn't remove them. Without a
    // canon the set is empty and the list stays as it was.
    const pulledDecisions = check.pulledDecisions.filter((line) => !own.has(line));
    change({ decisions: counts.text, pulledDecisions, projectIds: [...others, id] });
    setNote(decisionLoadMessage(project.title, counts));
  }

  // Uses the recorded decisions of the project loaded last as they are, and turns the remaining
  // lines of the box into decisions. After loading a and then b, those of b come from its record,
  // while lines that only a brought are read like typed ones.
  function runLocalCheck(): void {
    // With no project loaded, the lookup finds nothing and the list is empty, so the box alone
    // counts.
    const recorded = projects[check.projectIds.at(-1) ?? ""]?.canon?.decisions ?? [];
    const known = new Set(recorded.map((decision) => decisionLine(decision).toLowerCase()));
    // Leaves out lines that repeat a recorded decision, in whatever case they are written, so that
    // none is checked twice.
    const typed = linesOf(decisions).filter((line) => !known.has(line.toLowerCase()));
    const all = [...recorded, ...decisionsFromLines(typed, { parseRejected: true })];
    const hasReturn = returned.trim() !== "";
    const problem = missingInputMessage({ hasReturn, hasDecisions: all.length > 0 });
    setMissing(problem);
    // If an input is missing, an earlier report disappears too and only the message remains.
    setReport(problem ? null : localDriftReport({ returnBody: returned, decisions: all }));
  }

  // The task picker shows the pulled task, whereas the project picker has a fixed null value: each
  // choice adds a project and the placeholder returns, so several can be added in turn. The
  // referee gets the projects of the pulled tasks and the loaded ones, each once.
  return (
    <Page width="reading">
      <PageHeader {...pageTitleFor("/drift")} />
      <section className="drift-form">
        <h2>{LOCAL_CHECK_HEADING}</h2>
        {isUntouched && tasks.length === 0 && (
          <EmptyWithExample
            key="no-returns"
            copy={emptyStates.driftNoReturns}
            action={
              <Button onClick={() => goTo("/ledger")}>{emptyStates.driftNoReturns.action}</Button>
            }
          />
        )}
        {isUntouched && tasks.length > 0 && (
          <EmptyWithExample
            key="pick"
            copy={emptyStates.driftPick}
            action={
              <Button
                onClick={() => picker.current && focusableElements(picker.current)[0]?.focus()}
              >
                {emptyStates.driftPick.action}
              </Button>
            }
          />
        )}
        <div className="two">
          {tasks.length > 0 && (
            <div ref={picker}>
              <Field label="Task with a return">
                <SelectControl
                  value={taskPath}
                  placeholder="Pick a task…"
                  options={tasks.map(({ packet, returned: { agent } }) => ({
                    value: packet.filePath,
                    name: packet.filename.replace(/\.md$/i, ""),
                    hint: agent ? nameOnBoard(agent, ops?.agents) : undefined,
                  }))}
                  onChange={(path) => {
                    const task = tasks.find(({ packet }) => packet.filePath === path);
                    // The list may have changed since it was drawn, in which case the path finds
                    // no task and nothing happens.
                    if (task) pull(task);
                  }}
                />
              </Field>
            </div>
          )}
          {decided.length > 0 && (
            <Field label="Recorded decisions from a project (optional)">
              <SelectControl
                value={null}
                placeholder="Pick a project to add its recorded decisions…"
                options={decided.map((project) => ({
                  value: project.id,
                  name: projectDecisionOption(project),
                }))}
                onChange={load}
              />
            </Field>
          )}
        </div>
        {note && (
          <p role="status" className="hint">
            {note}
          </p>
        )}
        <Field label="The agent's return (what it said it did)">
          <TextArea
            className="quote claim"
            rows={5}
            placeholder="Pick a task above, or paste the agent's return…"
            value={returned}
            onChange={({ currentTarget }) =>
              change({ returned: currentTarget.value, avoidVendors: [] })
            }
          />
        </Field>
        <Field label="The decisions it had to honor (one per line)" hint={TYPED_DECISION_HELP}>
          <TextArea
            className="quote"
            rows={4}
            placeholder={
              "auth uses server sessions, not JWT bearer tokens\nstore prices as whole cents, not floating point dollars"
            }
            value={decisions}
            onChange={({ currentTarget }) => change({ decisions: currentTarget.value })}
          />
        </Field>
        <div className="line">
          <Button kind="primary" onClick={runLocalCheck}>
            Run local check
          </Button>
          {missing && (
            <p role="status" className="pending">
              {missing}
            </p>
          )}
        </div>
        {report && <LocalCheckResult report={report} />}
      </section>
      <RefereeCheck
        projectIds={[...new Set([...projectIdsOf(check.taskIds), ...check.projectIds])]}
        agentReturn={returned}
        decisions={linesOf(decisions)}
        vendor={vendor}
        avoidVendors={avoidVendors}
        onVendorChange={(chosen) => setCheck({ ...check, vendor: chosen })}
      />
    </Page>
  );
}
