/*
 * Renders the drawer in which an operator writes a new task and sends it to the open board. The
 * inputs show the stored draft, or a prefill while that draft has neither a title nor an
 * objective. Edits and finished plans both go through `change`, which writes them back into the
 * draft. Submitting validates the shown fields, looks up the agent's profile and awaits the
 * creation; only a success drops the draft. Meanwhile one hook retries an unreadable board on a
 * timer and another turns the board's agents into rows to choose from.
 */
import { useEffect, useMemo, useRef, useState } from "react";
import { useStore } from "zustand";
import { useShallow } from "zustand/shallow";
import { OBJECTIVE_MAX, TITLE_MAX } from "../../common/board/packet/newTask.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { agentReadinessRows, defaultAgentChoice } from "../agents/agentReadiness.js";
import { useAgentLook } from "../agents/useAgentLook.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Drawer } from "../components/ui/Drawer.js";
import { Field } from "../components/ui/Field.js";
import { TextArea, TextInput } from "../components/ui/TextInput.js";
import { dropSentDraft, useDraft } from "../lib/drafts.js";
import { sentenceText } from "../lib/errorTexts.js";
import { pathName } from "../lib/pathName.js";
import { readDefaultRepoPath } from "../lib/workSettings.js";
import { BoardNote, RepositoryPicker } from "../settings/RepositoryPicker.js";
import { AgentChoice } from "./AgentChoice.js";
import { dontDoWarnings } from "./dontDoWarnings.js";
import { type NewTaskFields, newTaskDraft, validateNewTask } from "./newTaskInput.js";
import { closeNewTaskSheet, newTaskSheetStore } from "./newTaskSheetStore.js";
import { PlanningSection } from "./planner/PlanningSection.js";
import type { RoadmapPlanner } from "./planner/useRoadmapPlanner.js";
import { sampleAuditTask, withoutExampleText } from "./sampleTask.js";
import { useCreateTask } from "./useCreateTask.js";
import { useExampleText } from "./useExampleText.js";
import "./newTaskSheet.css";

/**
 * Milliseconds between two attempts to read a board that reported an error.
 */
const BOARD_RETRY_MS = 3000;

interface Props {
  bridge: TavrinBridge;
  /**
   * False keeps the component and its state mounted with the drawer closed. It also stops the
   * retries for an unreadable board.
   */
  visible: boolean;
  /** If absent, planning isn't offered. */
  planner?: RoadmapPlanner | undefined;
}

/**
 * The form for a new task. It is created again each time it opens. Creating a task doesn't start
 * it.
 */
export function NewTaskSheet({ bridge, visible, planner }: Props) {
  const { prefill, recallCount } = useStore(newTaskSheetStore);
  const { folderPath, boardProblem } = useReadableBoard(visible);
  const [draft, setDraft] = useDraft(newTaskDraft, folderPath ?? "");
  /** Shown until the operator changes something. An earlier draft takes precedence. */
  const [example, setExample] = useState(prefill);
  // The prefill only overlays the title and objective, so other draft values, such as acceptance
  // lines, still show. One character in either draft field is enough to hide the prefill.
  // Spreading a null `example` adds nothing.
  const fields = draft.title || draft.objective ? draft : { ...draft, ...example };
  const { agents, rows } = useAgentRows(bridge);
  const { create, creating, problem, setProblem } = useCreateTask();
  const titleField = useRef<HTMLInputElement>(null);

  // Starts at the current count, so the first run of the effect finds no difference and leaves the
  // focus alone. Later, a count that goes from 2 to 3 while the form is open moves the focus to
  // the title, and storing 3 prevents a second move for the same request.
  const recalled = useRef(recallCount);
  // At first the drawer itself moves the focus there.
  useEffect(() => {
    if (recalled.current !== recallCount) titleField.current?.focus();
    recalled.current = recallCount;
  }, [recallCount]);

  // Merges into `fields` rather than `draft`, so that a prefill on show becomes part of the draft
  // with the first edit. If it merged into `draft`, typing a "Done when" line would clear the
  // example and empty the title and objective on screen.
  const change = (changes: Partial<NewTaskFields>) => {
    setExample(null);
    const next = { ...fields, ...changes };
    // Only changes that include a title pass through `withoutExampleText`. A finished plan is one
    // of them, because it sets title, objective and acceptance together.
    setDraft(changes.title === undefined ? next : withoutExampleText(next));
  };
  // An agent id that isn't among the rows, including the empty one of a new draft, falls back to
  // the default choice. The fallback isn't written to the draft, so it can still change as the
  // readiness of agents becomes known. It is undefined if no agent qualifies.
  const current = rows.find(({ id }) => id === fields.agentId) ?? defaultAgentChoice(rows);
  const canCreate = folderPath !== null && boardProblem === null && rows.length > 0;

  async function submit(): Promise<void> {
    // Validates the agent shown as chosen, not the id in the draft, so that what is sent matches
    // the screen. Without a current agent the id is empty and validation asks for one.
    const check = validateNewTask({ ...fields, agentId: current?.id ?? "" });
    if (!check.ok) {
      setProblem(check.reason);
      return;
    }
    // Validation returns only the owner's id, but `create` takes the whole profile. If the agent
    // has left the board's list, nothing is sent.
    const agent = agents.find(({ id }) => id === check.input.owner);
    if (!canCreate || !agent) return;
    const isCreated = await create({
      input: check.input,
      agent,
      repository: readDefaultRepoPath(),
    });
    // `draft` is the value from the render in which the submit began, so text typed during the
    // await isn't part of it. After a failed creation the stored draft stays for another try.
    if (isCreated) dropSentDraft(newTaskDraft, folderPath, draft);
  }

  return (
    <Drawer
      open={visible}
      onClose={closeNewTaskSheet}
      onSubmit={() => void submit()}
      title="New task"
      subtitle="Nothing runs until you start it from its card."
      className="new-task"
      footer={
        <>
          {boardProblem && <p className="note">The board could not be read: {boardProblem}</p>}
          {problem && (
            <p className="note" role="alert">
              {problem}
            </p>
          )}
          <span className="muted cut" title={folderPath ?? undefined}>
            {folderPath ? pathName(folderPath) : "no board"} · READY · not started
          </span>
          <Button className="end" onClick={closeNewTaskSheet}>
            Cancel
          </Button>
          <Button kind="primary" type="submit" busy={creating} disabled={!canCreate}>
            {creating ? "Creating…" : "Create task"}
          </Button>
        </>
      }
    >
      <fieldset>
        <legend>What should the agent do?</legend>
        <Field label="Task title">
          <TextInput
            {...useExampleText(fields.title === sampleAuditTask.title)}
            ref={titleField}
            value={fields.title}
            maxLength={TITLE_MAX}
            onChange={({ currentTarget }) => change({ title: currentTarget.value })}
          />
        </Field>
        <Field label="Objective">
          <TextArea
            {...useExampleText(fields.objective === sampleAuditTask.objective)}
            rows={5}
            value={fields.objective}
            maxLength={OBJECTIVE_MAX}
            placeholder="Describe the result, constraints, and how to verify it."
            onChange={({ currentTarget }) => change({ objective: currentTarget.value })}
          />
        </Field>
        <Field label="Done when (optional)">
          <TextArea
            rows={3}
            value={fields.acceptance}
            placeholder="One criterion per line — what must be true for you to accept the return. Leave empty to record none."
            onChange={({ currentTarget }) => change({ acceptance: currentTarget.value })}
          />
        </Field>
        <DontDoField value={fields.dontDo} onChange={(dontDo) => change({ dontDo })} />
      </fieldset>
      {planner && <PlanningSection planner={planner} fields={fields} onPlanned={change} />}
      <fieldset>
        <legend>Which agent?</legend>
        <AgentChoice
          rows={rows}
          current={current}
          onChoose={(agentId) => change({ agentId })}
          reviewer={fields.reviewer}
          onChooseReviewer={(reviewer) => change({ reviewer })}
        />
      </fieldset>
      <fieldset>
        <legend>Which repository?</legend>
        <RepositoryPicker />
        <BoardNote />
      </fieldset>
    </Drawer>
  );
}

/**
 * The warnings are advice only: `submit` doesn't look at them, so a line with a warning can still
 * be sent. The memo avoids checking the lines again when another field of the form changes.
 */
function DontDoField({ value, onChange }: { value: string; onChange: (text: string) => void }) {
  const warnings = useMemo(() => dontDoWarnings(value), [value]);
  return (
    <Field label="Don’t do (optional)" warning={warnings}>
      <TextArea
        rows={2}
        value={value}
        placeholder="One per line — something the agent must not do, in a few words, like “add a new dependency”. A result that names it is flagged for you to look at — a text match, so one that says it didn’t do it is flagged too, and other wording isn’t caught."
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
    </Field>
  );
}

/** The board that the task is added to. If it can't be read, this tries again every few seconds. */
function useReadableBoard(visible: boolean) {
  // The selector builds a new object on each call. Without the shallow comparison, each result
  // would count as a change even when its three values are the same.
  const { folderPath, error, refresh } = useBoard(
    useShallow((board) => ({
      folderPath: board.folderPath,
      error: board.error ?? board.opsError,
      refresh: board.refresh,
    })),
  );
  const isBroken = error !== null;
  // Depends on whether there is an error, not on its text, so a different message doesn't restart
  // the interval. The first retry comes after one full interval, and the cleanup ends the timer
  // once the board is readable or the form is hidden.
  useEffect(() => {
    if (!isBroken || !visible) return;
    const timer = setInterval(() => void refresh(), BOARD_RETRY_MS);
    return () => clearInterval(timer);
  }, [isBroken, visible, refresh]);
  return { folderPath, boardProblem: isBroken ? sentenceText(error) : null };
}

function useAgentRows(bridge: TavrinBridge) {
  // Stays undefined until there is a snapshot. The empty list is filled in inside the memo,
  // because a new array made here would be a different value on each call.
  const agents = useBoard(({ opsSnapshot }) => opsSnapshot?.agents);
  const { probes, detected } = useAgentLook(bridge);
  return useMemo(
    () => ({ agents: agents ?? [], rows: agentReadinessRows(agents ?? [], probes, detected) }),
    [agents, probes, detected],
  );
}
