/*
 * Shows the operator the open boundary question as a modal dialog and passes the pressed button
 * back as the answer. The question store in boundaryConfirm.ts hands over one numbered request at
 * a time through `useQuestions`, and an awaited `askBoundaryConfirm` call resumes with the boolean
 * given to `onDecide`. The wording is derived entirely from the request, so the host keeps no
 * state of its own.
 */
import { Button } from "../components/ui/Button.js";
import { Dialog } from "../components/ui/Dialog.js";
import { useQuestions } from "../lib/questions.js";
import { clipOneLine } from "../lib/shortTexts.js";
import {
  type BoundaryConfirmRequest,
  boundaryUnreadableText,
  registerBoundaryConfirmHost,
} from "./boundaryConfirm.js";
import "./boundaryConfirm.css";

/** Asks the operator the questions of the boundary rules, one after the other. */
export function BoundaryPromptHost() {
  const question = useQuestions(registerBoundaryConfirmHost, false);
  if (!question) return null;
  const { number, request, answer } = question;
  // The number as key mounts a new dialog for the next question, so nothing from the previous one,
  // such as the focus, carries over.
  return <BoundaryConfirmDialog key={number} request={request} onDecide={answer} />;
}

/** A longer title would push the question away. */
const TASK_MAX = 120;

interface Props {
  request: BoundaryConfirmRequest;
  /**
   * True lets this one action go ahead, false leaves it held; no rule is changed either way.
   */
  onDecide: (goAhead: boolean) => void;
}

/** It can be closed only with its two buttons. */
function BoundaryConfirmDialog({ request, onDecide }: Props) {
  const { title, body, detail, decline, approve } = textsOf(request);
  return (
    <Dialog
      open
      role="alertdialog"
      title={title}
      onClose={() => {}}
      footer={
        <>
          <Button onClick={() => onDecide(false)}>{decline}</Button>
          <Button kind="primary" onClick={() => onDecide(true)}>
            {approve}
          </Button>
        </>
      }
    >
      {request.task && (
        <p>
          <b>{clipOneLine(request.task, TASK_MAX)}</b>
        </p>
      )}
      <p>{body}</p>
      {request.variant === "ask-first" && !request.projectLabel && (
        <p>Your rules for all projects do apply.</p>
      )}
      {request.advisory && <p>{request.advisory}</p>}
      <p className="measured boundary-rule">{detail}</p>
    </Dialog>
  );
}

function textsOf(request: BoundaryConfirmRequest) {
  // The variant narrows the union: `error` exists only here, `ruleText` and `projectLabel` only
  // below.
  if (request.variant === "unreadable") {
    return {
      title: "Dispatch held",
      body: boundaryUnreadableText,
      detail: request.error,
      decline: "Keep held",
      approve: "Proceed this once",
    };
  }
  const { laneLabel, agentLabel, projectLabel, ruleText } = request;
  // With the lane "a local agent handoff" and the agent "Security Reviewer", this gives "a local
  // agent handoff to Security Reviewer".
  const start = agentLabel ? `${laneLabel} to ${agentLabel}` : laneLabel;
  const where = projectLabel
    ? `on ${projectLabel}`
    : "outside any project scope (project rules were not applied)";
  return {
    title: "Your boundary asks first",
    body: `Your boundary asks first: dispatch ${start} ${where}? This approval applies to this dispatch only.`,
    detail: `Rule: ${ruleText}`,
    decline: "Decline",
    approve: "Approve this dispatch",
  };
}
