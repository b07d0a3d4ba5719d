/** Messages for the thread after the operator checked for returns. */
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { agentDisplayName } from "../../agents/agentNames.js";
import { countNoun } from "../../lib/shortTexts.js";
import type { ChatMessage, CrewLaneStatus } from "../../project/projectRecord.js";
import { crewNames, crewOut, notSentText } from "../state/crewSummary.js";

/** `name` becomes part of the message's id. */
export type Report = Omit<ChatMessage, "id"> & { name: string };

/**
 * Labels the reports of a check that couldn't run or that failed. Reports with a result carry
 * FOUND instead, together with the role "corvane" rather than "system".
 */
const CHECK = "Return check";
const FOUND = "Ostrand · return check";

export const bridgeUnavailable: Report = {
  name: "unavailable-",
  role: "system",
  label: CHECK,
  pill: { variant: "alert", text: "Bridge unavailable" },
  body: "The desktop bridge isn't available here, so Ostrand can't scan for agent returns from disk.",
};

export const noProjectFolder: Report = {
  name: "no-folder-",
  role: "system",
  label: CHECK,
  pill: { variant: "alert", text: "No project folder" },
  body: "Connect an Ostrand project folder before checking for agent returns.",
};

/**
 * The caller supplies the finished error text as the body. `as const` keeps the variant a literal
 * type, since a pill held in its own constant would otherwise widen to string.
 */
export function checkFailed(body: string): Report {
  const pill = { variant: "alert", text: "Check failed" } as const;
  return { name: "error-", role: "system", label: CHECK, pill, body };
}

/**
 * Needs both lists, because the count of returns comes from `found`, while the names still waited
 * on come from `crew`.
 */
interface CheckedBoard {
  /** The agents of the project. */
  crew: readonly CrewLaneStatus[];
  /** Those that the board has data about. */
  found: readonly CrewLaneStatus[];
  ops: OpsSnapshot;
  boardFolderPath: string;
}

/**
 * Picks one of three reports. Nothing in `found` gives "No new returns", data without a returned
 * status gives "State refreshed", and at least one returned lane gives "Returns found". With three
 * agents, two of them found and one of these returned, the last case applies and the body lists
 * that one lane.
 */
export function checkedReport(board: CheckedBoard): Report {
  const { crew, found } = board;
  const returned = found.filter(({ status }) => status === "returned");
  if (found.length === 0) {
    return {
      name: "none-",
      role: "corvane",
      label: FOUND,
      pill: { variant: "active", text: "No new returns" },
      body: [
        "No final agent return signal was found yet.",
        "",
        ...whereItStands(board),
        "",
        "Next: rail-connected agents return on their own — give it a moment. For an off-rail agent that answered in its own window, use Paste return (fallback) on that row.",
      ].join("\n"),
    };
  }
  if (returned.length === 0) {
    return {
      name: "",
      role: "corvane",
      label: FOUND,
      pill: { variant: "active", text: "State refreshed" },
      body: [
        "Ostrand refreshed the local agent state, but no final return signal was found yet.",
        "",
        ...whereItStands(board),
      ].join("\n"),
    };
  }
  // Is worked out from the whole crew, not from `found`, so an agent that the board says nothing
  // about isn't overlooked. An empty text drops both the line and the blank line before it.
  const waiting = crewNames(crewOut(crew));
  return {
    name: "",
    role: "corvane",
    label: FOUND,
    pill: { variant: "done", text: "Returns found" },
    body: [
      `Found ${countNoun(returned.length, "returned agent lane")} from disk and updated the task.`,
      ...returned.map(
        ({ id, sourcePath }) =>
          `- ${agentDisplayName(id)}: ${sourcePath || "return signal captured"}`,
      ),
      ...(waiting ? ["", `Still waiting on: ${waiting}`] : []),
    ].join("\n"),
  };
}

const PLACES_SHOWN = 5;

/**
 * Builds the lines that both reports without a return share. The board's own paths come first and
 * so survive the cut to PLACES_SHOWN. Two agents with three different paths each make eight places
 * with the board's two, and the five shown are those two and the first agent's three.
 */
function whereItStands({ crew, ops, boardFolderPath }: CheckedBoard): string[] {
  // A missing task id becomes an empty list, which flatMap drops, and the set names a task shared
  // by several agents once.
  const tasks = new Set(crew.flatMap(({ taskId }) => taskId ?? []));
  const places = [
    ops.eventPath,
    ops.inboxRoot,
    ...crew.flatMap(({ inboxPath, handoffPath, sourcePath }) => [
      inboxPath,
      handoffPath,
      sourcePath,
    ]),
  ];
  // Missing and repeated paths are removed before the cut, so they don't use up one of the places.
  const checked = [...new Set(places.filter((place) => place))].slice(0, PLACES_SHOWN);
  // Only the text about unsent agents is filtered when it is empty. The blank line after it is
  // meant to stay, and the board folder stands in when no path is known.
  return [
    `Task: ${[...tasks].join(", ") || "not launched yet"}`,
    `Waiting on: ${crewNames(crewOut(crew)) || "no selected agent lanes"}`,
    ...[notSentText(crew)].filter(Boolean),
    "",
    "Checked:",
    ...(checked.length > 0 ? checked : [boardFolderPath]).map((place) => `- ${place}`),
  ];
}
