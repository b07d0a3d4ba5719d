/*
 * Runs a tool server over standard input and output for one agent on one board. The board path and
 * the agent's name are read once from the command line and stay the same while the process lives;
 * the handlers take them from `connection` or directly from `board` and `agent`. A call passes its
 * zod schema first, then its handler, which returns text through `answer` or throws. The SDK turns
 * a thrown error into an error result, so the agent reads the message. The transport is connected
 * at the very end, when the tools are all registered.
 */
import { parseArgs } from "node:util";
import { McpServer } from "@modelcontextprotocol/sdk/server/mcp.js";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import { z } from "zod";
import { OBJECTIVE_MAX, OPERATOR, TITLE_MAX } from "../../common/board/packet/newTask.js";
import { isProgressNote } from "../../common/board/packet/returns.js";
import { ARRIVAL_GRADE_STATES } from "../../common/board/packet/states.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { PRODUCT_NAME } from "../../common/product.js";
import { appendPacketEvent } from "../../main/board/acts/packetEvents.js";
import { createTaskPacket } from "../../main/board/packets/createTask.js";
import { changeProjectTruth, readProjectTruth } from "../../main/board/projectTruth.js";
import { userFolder } from "../../main/platform/userFolders.js";
import { requireStartedBoard } from "../../main/record/boardPathSafety.js";
import { followJudgedRepositories } from "../../main/repository/knownRepositories.js";
import { projectTruthText } from "../agentLines.js";
import { endAfterWriting } from "../endAfterWriting.js";
import { type Connection, isCaller, shortened } from "./connection.js";
import { requiredDispatch } from "./dispatches.js";
import { getTask } from "./getTask.js";
import { revisionContext } from "./revisionContext.js";
import { submitReturn } from "./submitReturn.js";

/**
 * The tool server that coding agents use through the Model Context Protocol. It works on one board,
 * with the console's own modules and the same lock. Refusals are passed on to the agent unchanged.
 */

endAfterWriting();
followJudgedRepositories(userFolder("data", PRODUCT_NAME));

/**
 * Both options may be left out. The server starts anyway, and a tool without a name goes on the
 * record as "agent".
 */
const { board = "", agent = "agent" } = readOptions();
/** The board may be unavailable at the start, so each call checks it again. */
const connection: Connection = { board, agent };

const server = new McpServer({ name: "corvane", version: "1.0.0" });
/**
 * A tool result in this protocol is a list of content parts. `as const` keeps the type at the
 * literal "text", which the SDK's result type asks for.
 */
const answer = (text: string) => ({ content: [{ type: "text" as const, text }] });
/**
 * A hint for the client, which may use it when it decides whether to ask its user. It enforces
 * nothing in the handlers.
 */
const readOnly = { annotations: { readOnlyHint: true } };
/** Keeps a packet from growing too large to be shown. */
const words = z.string().trim().max(8000);
/**
 * Trimming comes before the length check, so an id of blanks alone is refused. `.optional()`
 * returns a new schema, so the tool that makes the id optional doesn't loosen it for the others.
 */
const dispatch_id = z.string().trim().min(1).describe("As your brief names it");

server.registerTool(
  "corvane_get_task",
  {
    description:
      "Reads a task that Ostrand gave you: its brief and its packet. Without a dispatch_id it lists the tasks that wait for you.",
    inputSchema: { dispatch_id: dispatch_id.optional() },
    ...readOnly,
  },
  async (input) => answer(await getTask(connection, input.dispatch_id)),
);

// The states on offer leave out progress notes, so a state that hands nothing back is refused
// before `submitReturn` runs. A state that is left out stays undefined here and becomes RETURNED
// there. The verdict needs at least one character after trimming; `files_changed` has no limit
// here, because `submitReturn` shortens the list itself.
server.registerTool(
  "corvane_submit_return",
  {
    description:
      "Hands your work on a task back to the operator. Call it once, when you are done or can't go on. Write no TAVRIN_SIGNAL block besides.",
    inputSchema: {
      dispatch_id,
      verdict: words.min(1).describe("What came of the task, in a sentence or two"),
      state: z
        .enum([...ARRIVAL_GRADE_STATES].filter((state) => !isProgressNote(state)))
        .optional()
        .describe("RETURNED unless you say otherwise; BLOCKED when you can't go on"),
      report: words.optional().describe("The path of a report that you wrote"),
      next: words.optional().describe("Who should do what next"),
      files_changed: z.array(z.string()).optional().describe("Every file that you changed"),
    },
  },
  async (input) => answer(await submitReturn(connection, input)),
);

server.registerTool(
  "corvane_get_revision_context",
  {
    description:
      "Tells why a task came back to you: what the operator asked for, your last return, and which checks failed.",
    inputSchema: { dispatch_id },
    ...readOnly,
  },
  async (input) => answer(await revisionContext(connection, input.dispatch_id)),
);

server.registerTool(
  "corvane_hold",
  {
    description:
      "Stops your work on a task until the operator releases it. Use it when going on could do harm.",
    inputSchema: { dispatch_id, reason: words.min(1) },
  },
  async (input) => {
    const dispatch = await requiredDispatch(connection, input.dispatch_id);
    // This comes before the write, so a refused hold leaves no event behind.
    if (!(await isCaller(connection, dispatch.agent))) {
      throw new Error(
        `Nothing was stopped: this dispatch was given to ${dispatch.agent}, and you can only stop your own work. Tell the operator instead.`,
      );
    }
    // The name is the one that the process was started with, not one from the input. For claude
    // and the reason "It could lose data." this gives "Asked for by claude: It could lose data."
    const operatorReason = `Asked for by ${agent}: ${input.reason}`;
    await appendPacketEvent({
      boardFolderPath: board,
      filePath: dispatch.packetPath,
      taskId: dispatch.taskId,
      agentId: dispatch.agent,
      action: "operator_hold",
      verdict: operatorReason,
      operatorReason,
    });
    // Reached only once the event is written. If the append fails, the agent gets the error and
    // not a claim that its task is on hold.
    return answer(`${dispatch.taskId} is on hold. Only the operator can release it.`);
  },
);

server.registerTool(
  "corvane_create_task",
  {
    description: "Proposes a new task to the operator, who decides whether anybody works on it.",
    inputSchema: {
      title: z.string().trim().min(1).max(TITLE_MAX),
      objective: z.string().trim().min(1).max(OBJECTIVE_MAX),
      acceptance: z.array(z.string()).optional().describe("When the task is done, a line each"),
      dont_do: z.array(z.string()).optional().describe("What the task rules out, a line each"),
    },
  },
  async ({ dont_do, ...task }) => {
    // The input schema has no fields for these roles, nor for the state and the author below. They
    // are also spread after the agent's own fields, so they would win over fields of the same
    // name.
    const people = { owner: OPERATOR, reviewer: OPERATOR, governor: OPERATOR };
    const request = { ...task, ...people, dontDo: dont_do, state: "PROPOSED", author: agent };
    const { filename } = await createTaskPacket({ folderPath: board, ...request });
    return answer(`Proposed to the operator as ${filename}.`);
  },
);

server.registerTool(
  "corvane_get_project_truth",
  {
    description: "Reads what is true about the project: its versions, decisions and present state.",
    ...readOnly,
  },
  async () => {
    // Awaited before the read, so that a board it rejects is answered with its error and the truth
    // isn't read at all.
    await requireStartedBoard(board);
    return answer(
      shortened(
        projectTruthText(await readProjectTruth(board)),
        `${board}/.tavrin/project-truth.json`,
      ),
    );
  },
);

/**
 * A tighter limit than `words`, for each single entry: 1 to 2000 characters after trimming. The
 * number of entries in a list isn't limited.
 */
const text = z.string().trim().min(1).max(2000);

server.registerTool(
  "corvane_set_project_truth",
  {
    description:
      "Records what is true about the project, for every agent that starts on it. Each list that you give takes the place of the old one; the others stay.",
    inputSchema: {
      products: z
        .array(
          z.object({
            name: text,
            status: text.optional(),
            version: text.optional(),
            latest_build: z
              .object({ artifact: text.optional(), signed: z.boolean().optional() })
              .optional(),
          }),
        )
        .optional(),
      decisions: z.array(z.object({ id: text, summary: text })).optional(),
      state: z.array(text).optional().describe("The present state, in a few lines"),
    },
  },
  async (change) => {
    // `agent` is kept as the one who made the change and shows up as `updated_by`. A list that the
    // call leaves out isn't in `change`, whereas an empty list passes the schema and is handed on.
    await changeProjectTruth(board, change, agent);
    return answer("Recorded.");
  },
);

// From here on, standard output carries the protocol's messages, so nothing else may be printed
// there.
await server.connect(new StdioServerTransport());

function readOptions() {
  try {
    // `parseArgs` is strict unless told otherwise: it throws on an unknown option and on a
    // positional argument.
    return parseArgs({ options: { board: { type: "string" }, agent: { type: "string" } } }).values;
  } catch (error) {
    // Only the message is printed, without a stack, and on standard error. For `--help` it is
    // exactly "Unknown option '--help'", which a test compares in full.
    console.error(errorMessageOf(error));
    process.exit(1);
  }
}
