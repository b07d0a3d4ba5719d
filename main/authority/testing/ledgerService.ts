/*
 * Plays a ledger of projects, members and tasks in memory, behind the `hosted` handler of a test
 * account service. The handler and the caller share one `Ledger` object: a test can fill its lists
 * beforehand, and what requests add or change shows up in them.
 */
import { readFile } from "node:fs/promises";
import type { JsonObject } from "../../../common/lib/json.js";
import type {
  AccountService,
  ReceivedRequest,
  ServiceAnswer,
} from "../../account/testing/accountService.js";
import { openTestAccount, type TestAccount } from "../../account/testing/testAccount.js";

interface Ledger {
  projects: JsonObject[];
  members: JsonObject[];
  tasks: JsonObject[];
  /** The sealed archive for every project. */
  pack: { text: Buffer; headers: Record<string, string>; breaksOff?: boolean } | undefined;
  offer(packPath: string, filename?: string): Promise<void>;
}

/** A signed-in account, and a service with a ledger of projects. */
export async function openLedgerAccount(): Promise<TestAccount & { ledger: Ledger }> {
  const test = await openTestAccount();
  await test.signIn();
  return { ...test, ledger: playLedger(test.service) };
}

/** Refuses the same requests as the real service. */
export function playLedger(account: AccountService): Ledger {
  const ledger: Ledger = {
    projects: [],
    members: [],
    tasks: [],
    pack: undefined,
    // The file is read once, here, so later changes to it don't reach the ledger. Writing to
    // `ledger` instead of `this` keeps the method usable when it is taken off the object.
    async offer(packPath, filename = "sealed.tar.gz") {
      ledger.pack = {
        text: await readFile(packPath),
        headers: {
          "content-disposition": `attachment; filename="${filename}"`,
          "x-tavrin-pack-format": "2",
        },
      };
    },
  };
  // The ledger's fields are read anew for each request, so a pack offered later is served as well.
  account.hosted = (request) => answerTo(request, ledger);
  return ledger;
}

function answerTo(
  { method, path, body }: ReceivedRequest,
  { projects, members, tasks, pack }: Ledger,
): ServiceAnswer | undefined {
  // Ids count up from the list's length, so the first project becomes `project-1`. An `id` in the
  // body would win, because the body is spread last.
  const add = (list: JsonObject[], kind: string): ServiceAnswer => {
    const added = { id: `${kind}-${list.length + 1}`, ...body };
    list.push(added);
    return { status: 201, body: added };
  };
  // The first three pieces are skipped, the empty one before the leading slash included:
  // `/v1/corvane/projects/project-1/members` gives `projects`, `project-1` and `members`.
  const [, , , what, id, part] = path.split("/");
  if (what === "export") return pack && { status: 200, ...pack };
  if (what === "tasks") {
    const task = tasks.find((known) => known.id === id);
    if (!task) return { status: 404, body: { detail: { message: "no such task" } } };
    // Changes the listed object itself, so the test sees the new state in `ledger.tasks`.
    task.state = body.to_state;
    return { status: 200, body: { decision_id: "d-1", allowed: true, rule_id: "" } };
  }
  if (part === "members") {
    return method === "GET" ? { status: 200, body: { members } } : add(members, "member");
  }
  if (part === "tasks") return add(tasks, "task");
  if (method === "GET") return { status: 200, body: { projects } };
  const exists = projects.some(({ name }) => name === body.name);
  return exists ? { status: 409 } : add(projects, "project");
}
