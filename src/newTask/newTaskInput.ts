/*
 * Defines what the new task form holds and turns it into a request for the board. The form keeps
 * raw text, including the multi-line lists; `validateNewTask` trims and splits it, then returns
 * either a complete input or one message to show.
 */
import {
  ACCEPTANCE_LINE_MAX,
  ACCEPTANCE_MAX_LINES,
  type CreateTaskRequest,
  DONT_DO_LINE_MAX,
  DONT_DO_MAX_LINES,
  dontDoLines,
  OBJECTIVE_MAX,
  OPERATOR,
  parseListLines,
  TITLE_MAX,
} from "../../common/board/packet/newTask.js";
import type { DraftForm } from "../lib/drafts.js";

/** The contents of the form. */
export interface NewTaskFields {
  title: string;
  objective: string;
  /**
   * Empty until the operator chooses. The form puts its default agent in before it validates.
   */
  agentId: string;
  reviewer: string;
  /**
   * Raw text with one criterion per line. It is split only during validation, so the operator's
   * own layout stays in the draft.
   */
  acceptance: string;
  dontDo: string;
}

/** Drafts are stored per board. */
export const newTaskDraft: DraftForm<NewTaskFields> = {
  name: "new-task",
  empty: {
    title: "",
    objective: "",
    agentId: "",
    reviewer: OPERATOR,
    acceptance: "",
    dontDo: "",
  },
};

/**
 * The board's folder isn't part of the form, so whoever sends the request has to add it.
 */
export type NewTaskInput = Omit<CreateTaskRequest, "folderPath">;

type NewTaskCheck = { ok: true; input: NewTaskInput } | { ok: false; reason: string };

/** Returns what is sent to the board, or the first problem that prevents it. */
export function validateNewTask(fields: NewTaskFields): NewTaskCheck {
  const title = fields.title.trim();
  const objective = fields.objective.trim();
  const owner = fields.agentId.trim();
  // A blank reviewer means the operator. This is settled before the comparison with the owner
  // below.
  const reviewer = fields.reviewer.trim() || OPERATOR;
  const acceptance = parseListLines(fields.acceptance);
  const dontDo = dontDoLines(fields.dontDo.split(/\r?\n/));

  // The order decides which message is shown, because only the first match is returned: a form
  // without title and agent asks for the title. The limits apply to trimmed text and cleaned
  // lines. "Don't do" lines are counted in code points, so an emoji made of two UTF-16 units
  // counts once.
  const problems: readonly (readonly [found: boolean, reason: string])[] = [
    [title === "", "Give the task a title."],
    [title.length > TITLE_MAX, `Keep the title under ${TITLE_MAX} characters.`],
    [objective === "", "Say what the agent should do."],
    [
      objective.length > OBJECTIVE_MAX,
      `Keep the objective under ${OBJECTIVE_MAX.toLocaleString()} characters.`,
    ],
    [owner === "", "Choose an agent."],
    [reviewer === owner, "The reviewer must be someone other than the agent doing the work."],
    [
      acceptance.length > ACCEPTANCE_MAX_LINES,
      `Keep "Done when" to ${ACCEPTANCE_MAX_LINES} criteria or fewer.`,
    ],
    [
      acceptance.some((line) => line.length > ACCEPTANCE_LINE_MAX),
      `Keep each "Done when" line under ${ACCEPTANCE_LINE_MAX} characters.`,
    ],
    [dontDo.length > DONT_DO_MAX_LINES, `Keep “Don’t do” to ${DONT_DO_MAX_LINES} lines or fewer.`],
    [
      dontDo.some((line) => [...line].length > DONT_DO_LINE_MAX),
      `Keep each “Don’t do” line under ${DONT_DO_LINE_MAX} characters.`,
    ],
  ];
  const problem = problems.find(([found]) => found);
  if (problem) return { ok: false, reason: problem[1] };
  // Empty lists are left out of the request altogether: spreading `false` adds no property.
  return {
    ok: true,
    input: {
      title,
      objective,
      owner,
      reviewer,
      governor: OPERATOR,
      state: "READY",
      ...(acceptance.length > 0 && { acceptance }),
      ...(dontDo.length > 0 && { dontDo }),
    },
  };
}
