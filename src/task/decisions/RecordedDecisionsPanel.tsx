/*
 * Lists the decisions recorded for a project and lets the operator add, reword, order and remove
 * his own rules. The panel takes the canon from the project it is given, while changes go to the
 * projects store, so it shows them once its owner passes the new project. Texts being typed are
 * held as drafts per project, one for a new rule and one for an edited rule. Hints vary with the
 * shell, because the web and the desktop compare different results with the decisions. A sample
 * project gets no form and no controls.
 */
import { type FormEvent, useRef, useState } from "react";
import type { ContinuityCanon } from "../../../common/board/canon.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Disclosure } from "../../components/ui/Disclosure.js";
import { TextInput } from "../../components/ui/TextInput.js";
import { hasHostedService, isWebShell } from "../../lib/bridge.js";
import { type DraftForm, useDraft } from "../../lib/drafts.js";
import { countNoun } from "../../lib/shortTexts.js";
import { byTime } from "../../lib/times.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import { DECISION_CHARS } from "../../project/canonChanges.js";
import { ownPlan } from "../../project/generatedRoadmap.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { projectsStore } from "../../project/projectsStore.js";
import { DecisionCard } from "./DecisionCard.js";
import { isCanonEmpty } from "./decisionOrder.js";
import "./decisions.css";

/** The operator's decisions for a project. They are sent with every dispatch. */
export function RecordedDecisionsPanel({ project }: { project: ProjectRecord }) {
  const { id: projectId, canon, isDogfood: isSample } = project;
  // Is shown below only when the canon has content, as the first line above the current state.
  const plan = ownPlan(project);
  // A sample can't be added to, so an empty panel would have nothing to offer. Other projects
  // still get the form and a hint.
  if (isSample && isCanonEmpty(canon)) return null;
  return (
    <section className="decisions stack">
      <h2 className="line">
        Recorded decisions
        {isSample && <Chip tone="muted">Sample project data</Chip>}
      </h2>
      <p className="hint">Ostrand keeps this project's recorded decisions{checkedText()}</p>
      {!isSample && <RuleForm projectId={projectId} />}
      {!isSample && !isWebShell() && (
        <p className="hint">
          A rule goes out with this task alone. For every task, commit it in the repository’s{" "}
          <code>AGENTS.md</code>, and in its <code>CLAUDE.md</code> if there is one.
        </p>
      )}
      {!canon || isCanonEmpty(canon) ? (
        <p className="muted">
          No decisions recorded yet. Choose a direction and Ostrand starts this project's decision
          record.
        </p>
      ) : (
        <>
          {plan && (
            <p className="muted">
              Plan: {plan.headline} — next: {plan.nextMove}
            </p>
          )}
          <CurrentState canon={canon} />
          <Decisions canon={canon} projectId={projectId} isSample={isSample} />
          <OpenThreads canon={canon} />
        </>
      )}
    </section>
  );
}

/**
 * Is appended wherever checks are promised, so that no such sentence stands without its limits.
 */
const TEXT_CHECK =
  "It's a text check: it can show that a result may go against a decision, not confirm the work is right. You decide.";

/** Continues the sentence about the decisions with what is compared with them here. */
function checkedText(): string {
  // The result follows "recorded decisions" directly, so it starts with a space or is just the
  // full stop. On the web, checks are mentioned only with the hosted service; without it the
  // sentence simply ends.
  if (!isWebShell()) {
    return ` and checks agent results against them — results you paste, results you ask Ostrand to review, and results that arrive from your board folder. ${TEXT_CHECK}`;
  }
  return hasHostedService()
    ? ` and checks the reviews you ask for against them. ${TEXT_CHECK}`
    : ".";
}

/**
 * Stands outside the component so that its definition is shared by all renders. The name differs
 * from that of the edited rule, which is drafted for the same project.
 */
const NEW_RULE: DraftForm<string> = { name: "new-rule", empty: "" };

/**
 * The field shows the raw draft, so spaces can be typed freely, while the trimmed text is what
 * gets stored: "  Never push " becomes "Never push".
 */
function RuleForm({ projectId }: { projectId: string }) {
  const [draft, setDraft] = useDraft(NEW_RULE, projectId);
  const rule = draft.trim();
  const submit = (event: FormEvent) => {
    // Keeps the browser from sending the form and reloading the page.
    event.preventDefault();
    // A text of spaces alone is no rule. The button is disabled by the same test.
    if (rule === "") return;
    const decision = { decisionText: rule, alternatives: [], origin: "authored" } as const;
    projectsStore.getState().appendCanonDecision(projectId, decision);
    // Clears the draft only after the rule was handed to the store.
    setDraft("");
  };
  return (
    <form className="rule-form" onSubmit={submit}>
      <TextInput
        aria-label="Standing rule"
        placeholder="Write a standing rule — your words, stored verbatim"
        maxLength={DECISION_CHARS}
        value={draft}
        onChange={({ target }) => setDraft(target.value)}
      />
      <Button type="submit" disabled={rule === ""}>
        Add rule
      </Button>
    </form>
  );
}

/** Closed at first, because the operator comes for the decisions below. */
function CurrentState({ canon: { currentState } }: { canon: ContinuityCanon }) {
  if (currentState.length === 0) return null;
  // toSorted makes a copy, so the array held by the store keeps its order.
  const oldestFirst = currentState.toSorted((a, b) => byTime(a.at, b.at));
  return (
    <Disclosure summary="Current state">
      <div className="stack">
        {oldestFirst.map(({ id, label, detail }) => (
          <p key={id}>
            {label}: {detail}
          </p>
        ))}
      </div>
    </Disclosure>
  );
}

/**
 * Holds the id and the text together, so a project has at most one edited rule: starting on
 * another card replaces the draft. Ending an edit writes `empty` back.
 */
const EDITED_RULE: DraftForm<{ decisionId: string; text: string }> = {
  name: "edited-rule",
  empty: { decisionId: "", text: "" },
};

/** The first decision is the newest, unless the operator has moved another one to the top. */
function Decisions({
  canon,
  projectId,
  isSample,
}: {
  canon: ContinuityCanon;
  projectId: string;
  isSample: boolean;
}) {
  // The edited text is a draft and comes back after the panel was left. The question about removal
  // is plain component state and is gone by then.
  const [edited, setEdited] = useDraft(EDITED_RULE, projectId);
  const [leaving, setLeaving] = useState<string | null>(null);
  const list = useRef<HTMLUListElement>(null);
  useKeptFocus(list);
  const { decisions, droppedDecisionCount: dropped } = canon;
  // The canon holds the newest decision last, so a reversed copy is shown. Stored as A, B, C, the
  // cards read C, B, A: C has index 0 and is first, and A has index 2, which is length minus one,
  // and is last.
  return (
    <>
      <ul ref={list} className="rows">
        {decisions.toReversed().map((decision, at) => (
          <DecisionCard
            key={decision.id}
            projectId={projectId}
            decision={decision}
            isFixed={isSample}
            isFirst={at === 0}
            isLast={at === decisions.length - 1}
            editedText={edited.decisionId === decision.id ? edited.text : null}
            isLeaving={leaving === decision.id}
            onEdit={(text) => {
              // Null ends the edit, while an empty text is kept as a draft. Either way a pending
              // question about removal is dropped, on whichever card it stood.
              setEdited(text === null ? EDITED_RULE.empty : { decisionId: decision.id, text });
              setLeaving(null);
            }}
            onLeave={(isLeaving) => setLeaving(isLeaving ? decision.id : null)}
          />
        ))}
      </ul>
      {dropped > 0 && (
        <p className="hint">{countNoun(dropped, "older entry", "older entries")} elided.</p>
      )}
    </>
  );
}

/**
 * Shows only threads that are still open, with those added last on top. Nothing is rendered
 * without any, so the heading never stands alone.
 */
function OpenThreads({ canon: { openThreads } }: { canon: ContinuityCanon }) {
  // filter already gives a new array, and toReversed another, so the canon's own list isn't
  // touched.
  const open = openThreads.filter(({ status }) => status === "open").toReversed();
  if (open.length === 0) return null;
  return (
    <div className="stack">
      <h3>Open threads</h3>
      {open.map(({ id, text }) => (
        <p key={id}>• {text}</p>
      ))}
    </div>
  );
}
