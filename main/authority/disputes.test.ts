/*
 * Runs disputes and operator rulings through real board folders on disk, and checks who decides
 * and which stored files count. Most tests file a dispute, change a canon, dispute or ruling file,
 * resolve, and then look at the verdict or the layer where the cascade stopped. The board's event
 * record is the measure for the files: one that doesn't agree with its entry is still listed, but
 * decides nothing. The helpers share one board variable, which is set anew before each test.
 */
import { appendFile, cp, mkdir, readdir, readFile, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { appendBoardEventLine } from "../record/appendEvent.js";
import { walkAnchoredEventChain } from "../record/headRecords.js";
import { makeBoard } from "../record/testing/boards.js";
import { readAuthoritySnapshot } from "./authoritySources.js";
import { fileDispute, fileOperatorOverride, resolveDisputeOnDisk } from "./disputes.js";
import { questionHash, resolveDispute } from "./disputeVerdict.js";
import { contentHash } from "./provenDecisions.js";

const QUESTION = "Should sessions be stored on the server?";
/**
 * The first position shares "sessions", "server" and "database" with the rule that many tests
 * write, and the second shares no word with it. That rule therefore decides for claude by a clear
 * margin.
 */
const CANDIDATES = [
  { agent: "claude", position: "Store sessions in the server database" },
  { agent: "codex", position: "Put everything into signed browser tokens" },
];

/**
 * The helpers read this variable when they are called. A test that assigns another board to it in
 * the middle therefore sends all later calls there.
 */
let board: string;
beforeEach(async () => {
  board = await makeBoard();
});

/**
 * The members of "more" come last, so they can replace any default, even the board's path. The
 * task is given in lower case but stored as TASK-0007, which a test below relies on when it edits
 * the file.
 */
const dispute = (question = QUESTION, more: object = {}) =>
  fileDispute({
    boardFolderPath: board,
    taskId: "task-0007",
    question,
    candidates: CANDIDATES,
    ...more,
  });
const resolve = (disputeId: string) => resolveDisputeOnDisk({ boardFolderPath: board, disputeId });
/**
 * Gives no dispute id, so the ruling is filed for the question alone.
 */
const rule = (question: string, verdict: string) =>
  fileOperatorOverride({ boardFolderPath: board, question, verdict });

async function writeCanon(name: string, text: string | Buffer) {
  await mkdir(path.join(board, "canon"), { recursive: true });
  await writeFile(path.join(board, "canon", name), text);
}

describe("what decides a dispute", () => {
  it("is a written rule that clearly supports one side", async () => {
    await writeCanon(
      "b-auth.md",
      "# Auth\n\n## Sessions\n\nSessions are stored in the server database.\n",
    );
    // This document is considered first, although it was written second. Its rule has the words of
    // codex's position, so codex could win if the different tag didn't rule the document out.
    await writeCanon("a-other.md", "Tags: billing\n\n## Sessions\n\nSigned browser tokens.\n");
    const { id } = await dispute(QUESTION, { tags: ["Auth"] });
    const resolution = await resolve(id);
    expect(resolution).toMatchObject({
      cascadeStop: "project_canon",
      verdict: { kind: "candidate", candidateAgent: "claude" },
      prevResolutionHash: null,
    });
    // One excerpt for each step: the override layer has none because no ruling is registered, then
    // come the two documents in order. The tag is shown as it was filed, though it is compared in
    // lower case.
    expect(resolution.trace.map((step) => step.excerpt)).toEqual([
      undefined,
      "tag mismatch (canon: [billing], dispute: [Auth])",
      "Sessions\n\nSessions are stored in the server database.",
    ]);
  });

  // Each row has one word that turns the meaning round: "not", "Don’t" with a curved apostrophe,
  // "over", "avoids", and in the last row "No" in the position instead of the rule. Counting
  // common words alone would favour codex, who has "auth", "JWT" and "tokens" in common with the
  // rule, so the verdict has to be left to the operator.
  it.each([
    ["## Auth uses sessions, not JWT", "Auth with JWT tokens"],
    ["## Auth\n\nDon’t use JWT tokens.", "Auth with JWT tokens"],
    ["## Prefer sessions over JWT tokens for auth", "Auth with JWT tokens"],
    ["## Auth avoids JWT tokens", "Auth with JWT tokens"],
    ["## Auth uses JWT tokens", "No JWT tokens for auth"],
  ])("is the operator where common words mislead: %s", async (written, position) => {
    await writeCanon("auth.md", written);
    const claude = { agent: "claude", position: "Keep a session cookie" };
    const candidates = [claude, { agent: "codex", position }];
    const { id } = await dispute("Should auth use sessions or JWT tokens?", { candidates });
    expect((await resolve(id)).verdict.kind).toBe("operator_required");
  });

  it("is also a rule that Windows PowerShell wrote", async () => {
    // A byte order mark, two bytes for each character and Windows line ends. It is passed as a
    // buffer, because a string would be written as UTF-8. Read wrongly, the file would show no
    // heading and the canon layer couldn't decide.
    const text = "\ufeff## Sessions\r\n\r\nSessions are stored in the server database.\r\n";
    await writeCanon("auth.md", Buffer.from(text, "utf16le"));
    expect((await resolve((await dispute()).id)).cascadeStop).toBe("project_canon");
  });

  it("is the operator if nothing else does, and later his ruling", async () => {
    const { id } = await dispute();
    expect((await resolve(id)).verdict.kind).toBe("operator_required");
    // The first resolution stopped at "escalate" and is now found by its question hash. Its
    // verdict, that the operator is required, is taken over, so only the layer differs.
    expect((await resolve(id)).cascadeStop).toBe("prior_decision");
    // Letter case, double spaces and the missing question mark don't change the hash, so this
    // ruling meets the dispute. Overrides are asked before prior decisions, and so it wins over
    // the two stored resolutions.
    await rule(" should sessions be  stored on the SERVER ", "On the server");
    expect((await resolve(id)).verdict).toEqual({ kind: "override", verdict: "On the server" });

    const { chained } = await walkAnchoredEventChain(path.join(board, ".tavrin", "events.jsonl"));
    // Each call to resolve leaves an entry of its own, even if the verdict was taken from an
    // earlier resolution.
    expect(chained.map(({ type }) => type)).toEqual([
      "dispute_filed",
      "resolution_recorded",
      "resolution_recorded",
      "operator_override_filed",
      "resolution_recorded",
    ]);
  });
});

describe("a question from which a secret was removed", () => {
  const questionWith = (password: string) =>
    `May the admin page ship with password=${password} for a day?`;

  // Once the passwords are gone the two questions are the same text, so a hash of the text alone
  // would give the second dispute the first one's ruling. The dispute's id is part of the hash in
  // this case and keeps them apart.
  it("inherits neither a ruling nor a verdict, and its own ruling replaces no other", async () => {
    const [first, second] = [
      await dispute(questionWith("Winter-2024")),
      await dispute(questionWith("hunter2")),
    ];
    expect(first.question).toBe(second.question);
    const ruleOn = ({ id, question }: typeof first, verdict: string) =>
      fileOperatorOverride({ boardFolderPath: board, disputeId: id, question, verdict });
    await ruleOn(first, "Yes");
    expect((await resolve(first.id)).verdict).toEqual({ kind: "override", verdict: "Yes" });
    // Had the first dispute's ruling or resolution matched, the cascade would have stopped at an
    // earlier layer.
    expect((await resolve(second.id)).cascadeStop).toBe("escalate");
    await ruleOn(second, "No");
    expect((await resolve(second.id)).verdict).toEqual({ kind: "override", verdict: "No" });
    expect((await resolve(first.id)).verdict).toEqual({ kind: "override", verdict: "Yes" });
    // Two rulings on one question would leave only the newer in the file. Here both must remain,
    // since their hashes differ.
    const { operatorOverrides, resolutions } = await readAuthoritySnapshot(board);
    expect(operatorOverrides).toMatchObject([{ isOnRecord: true }, { isOnRecord: true }]);
    expect(resolutions.every(({ isOnRecord }) => isOnRecord)).toBe(true);
  });

  it("doesn't inherit the ruling that an earlier version filed for all that read alike", async () => {
    const { id, question } = await dispute(questionWith("hunter2"));
    await rule(question, "Yes");
    const overridesFile = path.join(board, ".tavrin", "operator-overrides.json");
    const [ruling] = JSON.parse(await readFile(overridesFile, "utf8")).overrides;
    // Without a dispute id, questionHash covers only the text that is left, which is the same for
    // every password. The ruling filed above serves as a template for the other members.
    const old = { ...ruling, id: "override-old", questionHash: questionHash(question) };
    await writeFile(overridesFile, JSON.stringify({ version: 1, overrides: [old] }));
    await appendBoardEventLine(board, {
      id: "r-old",
      type: "operator_override_filed",
      overrideId: old.id,
      questionHash: old.questionHash,
      filedBy: old.filedBy,
      at: old.at,
    });
    const { operatorOverrides } = await readAuthoritySnapshot(board);
    // The ruling is valid and on record, so the next line shows that the hash alone keeps it from
    // this dispute.
    expect(operatorOverrides).toMatchObject([{ isOnRecord: true }]);
    expect((await resolve(id)).cascadeStop).toBe("escalate");
  });
});

describe("an earlier decision", () => {
  // The two questions have enough words in common to pass the overlap minimum of 0.40. The earlier
  // one is therefore named in the trace, but without the same hash it can't decide.
  const RETRIES = "Should the payment webhook be retried with exponential delays?";
  const REFUNDS = "Should the refund webhook use exponential delays?";

  it("applies only to the same question, not to a similar one", async () => {
    await rule(RETRIES, "Yes: stop after three attempts");
    await resolve((await dispute(RETRIES)).id);
    const { id } = await dispute(REFUNDS);
    const { cascadeStop, trace } = await resolve(id);
    expect(cascadeStop).toBe("escalate");
    expect(trace.find(({ layer }) => layer === "prior_decision")).toMatchObject({
      matched: false,
      excerpt: expect.stringContaining(`not the same one: "${RETRIES}"`),
    });
  });

  it("doesn't apply if its verdict came from another question", async () => {
    const { id } = await dispute(REFUNDS);
    // The copy keeps the question hash of the real resolution, and its far date puts it before
    // that one. If it counted, its override verdict would be found first. Decisions that stopped
    // at "prior_decision" are left out of the search.
    const wrong = {
      ...(await resolve(id)),
      id: "resolution-wrong",
      cascadeStop: "prior_decision",
      verdict: { kind: "override", verdict: "Yes: stop after three attempts" },
      resolvedAt: "2999-01-01T00:00:00.000Z",
    };
    const file = path.join(board, ".tavrin", "disputes", "RESOLUTION-wrong.json");
    await writeFile(file, JSON.stringify({ kind: "resolution", ...wrong }));
    expect((await resolve(id)).verdict.kind).toBe("operator_required");
  });

  it("doesn't apply if it came from a rule that forbids the winner", async () => {
    await writeCanon("a.md", "## Sessions\n\nSessions are stored in the server database.\n");
    const { id } = await dispute();
    await resolve(id);
    // Without the canon the rule can't decide again, so only the stored resolution could still
    // name a winner.
    await rm(path.join(board, "canon"), { recursive: true });
    const folder = path.join(board, ".tavrin", "disputes");
    const [name = ""] = (await readdir(folder)).filter((file) => file.startsWith("RESOLUTION"));
    const stored = await readFile(path.join(folder, name), "utf8");
    // Changes only the rule's excerpt in the trace, which resolutionHash doesn't cover. "never" is
    // among the words that say what not to do, so a canon decision with this excerpt is ignored.
    await writeFile(path.join(folder, name), stored.replace("are stored", "are never stored"));
    expect((await resolve(id)).verdict.kind).toBe("operator_required");
  });

  // The rule is harmless in both rows, and only the winner's position differs. The "no" in the
  // second makes the decision drop out, so nothing is left before "escalate".
  it.each([
    ["Keep sessions on the server", "prior_decision"],
    ["Keep no sessions on the server", "escalate"],
  ])("for “%s”, taken from a rule, leads to: %s", async (position, layer) => {
    await writeCanon("a.md", "## Sessions\n\nSessions are stored in the server database.\n");
    const earlier = await resolve((await dispute()).id);
    const verdict = {
      kind: "candidate",
      candidateAgent: "claude",
      candidatePosition: position,
    } as const;
    const candidates = [
      { agent: "claude", position },
      { agent: "codex", position: "Use tokens" },
    ];
    const again = await dispute(QUESTION, { candidates });
    // Calls the cascade directly with all other sources empty. Only the prior decision can settle
    // the dispute, and no stored file has to agree with the changed verdict.
    const sources = { canonDocs: [], operatorOverrides: [], frameworkRefs: [] };
    const priorDecisions = [{ ...earlier, verdict }];
    expect(resolveDispute(again, { ...sources, priorDecisions }).cascadeStop).toBe(layer);
  });

  it("for one side applies only if the new dispute has that side", async () => {
    await writeCanon("a.md", "## Sessions\n\nSessions are stored in the server database.\n");
    await resolve((await dispute()).id);
    await rm(path.join(board, "canon"), { recursive: true });
    // Differs from the winning position only in its capital letter and the full stop, which the
    // comparison ignores.
    const claude = { agent: "claude", position: "store sessions in the server database." };
    const codex = { agent: "codex", position: "Keep none at all" };
    const decided = async (candidates: object[]) =>
      (await resolve((await dispute(QUESTION, { candidates })).id)).verdict;
    expect(await decided([claude, codex])).toMatchObject({ candidateAgent: "claude" });
    // The agent is the same but holds another position, so the old verdict has no side here. The
    // resolution just made by the line above can't help either, because it was itself taken from a
    // prior decision.
    expect(await decided([codex, { ...claude, position: "Ask the browser" }])).toMatchObject({
      kind: "operator_required",
    });
  });
});

describe("a position with a secret", () => {
  const sides = (password: string) => ({
    candidates: [{ agent: "claude", position: `Ship it with password=${password}` }, CANDIDATES[1]],
  });
  const folder = () => path.join(board, ".tavrin", "disputes");

  // Both disputes have the same question, and claude's positions read alike once the passwords are
  // removed. The second dispute would inherit the verdict if a position with a removed passage
  // could count as the same side.
  it("is stored without it, and its verdict settles no other dispute", async () => {
    await writeCanon("a.md", "## Sessions\n\nShip it with password.\n");
    const { id } = await dispute(QUESTION, sides("Winter24"));
    expect((await resolve(id)).verdict).toMatchObject({ candidateAgent: "claude" });
    await rm(path.join(board, "canon"), { recursive: true });
    const other = await dispute(QUESTION, sides("Summer25"));
    expect((await resolve(other.id)).verdict.kind).toBe("operator_required");
    // Reads every file in the folder, the resolutions as well as the disputes, because a
    // resolution repeats the winner's position and the rule's scores.
    const files = (await readdir(folder())).map((name) => readFile(path.join(folder(), name)));
    expect((await Promise.all(files)).join()).not.toMatch(/Winter24|Summer25/);
  });

  it("stays in force as an earlier version stored it, and isn't shown", async () => {
    const { id, taskId, question, filedBy, filedAt: at, ...more } = await dispute();
    const [name = ""] = await readdir(folder());
    const words = { taskId, question, ...more, ...sides("Winter24"), filedBy, filedAt: at };
    const stored = { kind: "dispute", id: "dispute-earlier", ...words };
    // Overwrites the dispute that was just filed, so the folder holds a single one, with the
    // password still in its position.
    await writeFile(path.join(folder(), name), JSON.stringify(stored));
    await appendBoardEventLine(board, {
      ...{ id: "d-1", type: "dispute_filed", disputeId: stored.id, taskId, question, filedBy, at },
      type: "dispute_filed",
      contentHash: contentHash(stored),
    });
    const { disputes } = await readAuthoritySnapshot(board);
    expect(disputes).toMatchObject([{ isOnRecord: true }]);
    expect(JSON.stringify(disputes)).not.toContain("Winter24");
    expect((await resolve(stored.id)).cascadeStop).toBe("escalate");
  });
});

describe("what isn't on the board's record", () => {
  const rulings = () => path.join(board, ".tavrin", "operator-overrides.json");
  const isOnRecord = async () =>
    (await readAuthoritySnapshot(board)).operatorOverrides.map((ruling) => ruling.isOnRecord);
  // Replaces the first occurrence only. If the text isn't found, the file stays as it is, and the
  // checks that follow fail.
  const change = async (file: string, from: string, to: string) =>
    writeFile(file, (await readFile(file, "utf8")).replace(from, to));

  // The record remembers that the question was ruled on, even if the file no longer has the ruling
  // in that form. The dispute then goes to the operator and not to the older verdict "Thirty",
  // which was stored as a resolution.
  it("decides nothing: a ruling that was written or changed by hand, or that was replaced", async () => {
    const { id } = await dispute();
    await rule(QUESTION, "Thirty");
    await resolve(id);
    const replaced = await readFile(rulings(), "utf8");
    await rule(QUESTION, "Three");
    const inForce = await readFile(rulings(), "utf8");
    // The three cases are the whole older file, the ruling in force with other words, and the
    // ruling in force with another id. The second has the words of the older ruling, but they
    // don't belong to its entry.
    for (const forged of [
      replaced,
      inForce.replace("Three", "Thirty"),
      inForce.replace('"id": "override-', '"id": "override-0'),
    ]) {
      await writeFile(rulings(), forged);
      expect(await isOnRecord()).toEqual([false]);
      // Nor does the earlier verdict, which the operator has corrected.
      expect((await resolve(id)).verdict.kind).toBe("operator_required");
    }
    // Deleting the file doesn't bring the older verdict back either.
    await rm(rulings());
    expect((await resolve(id)).verdict.kind).toBe("operator_required");
    // The exact content counts again at once, so a failed check leaves no lasting mark.
    await writeFile(rulings(), inForce);
    expect(await isOnRecord()).toEqual([true]);
    expect((await resolve(id)).verdict).toEqual({ kind: "override", verdict: "Three" });
  });

  it("decides nothing: a resolution with another winner", async () => {
    await writeCanon("a.md", "## Sessions\n\nSessions are stored in the server database.\n");
    await resolve((await dispute()).id);
    await rm(path.join(board, "canon"), { recursive: true });
    const folder = path.join(board, ".tavrin", "disputes");
    const [name = ""] = (await readdir(folder)).filter((file) => file.startsWith("RESOLUTION"));
    // The file now names codex as the winner, while the entry on the record was made for claude.
    await change(
      path.join(folder, name),
      '"candidateAgent": "claude"',
      '"candidateAgent": "codex"',
    );
    const { resolutions } = await readAuthoritySnapshot(board);
    expect(resolutions).toMatchObject([{ isOnRecord: false }]);
    // Asks the same question again without the canon. A resolution that counted would have stopped
    // this at "prior_decision".
    expect((await resolve((await dispute()).id)).cascadeStop).toBe("escalate");
  });

  // Each row changes one part of the stored dispute. In the last row the id itself changes, so the
  // requests below use the id that is shown and not the one that was filed.
  it.each([
    ["question", "on the server?", "on no server?"],
    ["task", "TASK-0007", "TASK-0008"],
    ["position", "Store sessions", "Drop sessions"],
    ["evidence", "docs/a.md", "docs/b.md"],
    ["id", '"id": "dispute-', '"id": "dispute-0'],
  ])("can't be settled: a dispute with another %s", async (_, from, to) => {
    const [claude, codex] = CANDIDATES;
    // Adds evidence to claude's position, so that the "evidence" row has something to change.
    const candidates = [{ ...claude, referencedEvidence: ["docs/a.md"] }, codex];
    const { id, question } = await dispute(QUESTION, { candidates });
    const folder = path.join(board, ".tavrin", "disputes");
    const [name = ""] = await readdir(folder);
    const content = await readFile(path.join(folder, name), "utf8");
    await change(path.join(folder, name), from, to);
    const [shown] = (await readAuthoritySnapshot(board)).disputes;
    expect(shown?.isOnRecord).toBe(false);
    const request = { boardFolderPath: board, disputeId: shown?.id ?? "", question };
    const refusal = "doesn't have this dispute";
    // Neither way of settling it is open: no resolution is made and no ruling is accepted for this
    // dispute.
    await expect(resolve(request.disputeId)).rejects.toThrow(refusal);
    await expect(fileOperatorOverride({ ...request, verdict: "Yes" })).rejects.toThrow(refusal);
    await writeFile(path.join(folder, name), content);
    expect((await resolve(id)).cascadeStop).toBe("escalate");
  });

  it("doesn't include a dispute of an earlier version, whose entry leaves out its positions", async () => {
    const { id: disputeId, taskId, question, filedBy, filedAt: at } = await dispute();
    const earlier = board;
    // The new board gets the dispute's file but has no entry for it, so the dispute is refused
    // until one is appended.
    board = await makeBoard();
    await cp(path.join(earlier, ".tavrin", "disputes"), path.join(board, ".tavrin", "disputes"), {
      recursive: true,
    });
    await expect(resolve(disputeId)).rejects.toThrow("doesn't have this dispute");
    const type = "dispute_filed";
    // This entry has no contentHash. The members it does have are enough to put the dispute on
    // record.
    const entry = { id: "d-1", type, disputeId, taskId, question, filedBy, at } as const;
    await appendBoardEventLine(board, entry);
    expect((await resolve(disputeId)).cascadeStop).toBe("escalate");
  });

  it("doesn't include a ruling of an earlier version, whose entry leaves out its words", async () => {
    const { id: overrideId, questionHash, filedBy, at } = await rule(QUESTION, "On the server");
    const file = await readFile(rulings(), "utf8");
    board = await makeBoard();
    await writeFile(rulings(), file);
    // The file is copied unchanged, but the new board's record knows nothing of the ruling.
    expect(await isOnRecord()).toEqual([false]);
    const type = "operator_override_filed";
    // It names the ruling and the question's hash but not the verdict, and is still accepted.
    const entry = { id: "r-1", type, overrideId, questionHash, filedBy, at } as const;
    await appendBoardEventLine(board, entry);
    expect(await isOnRecord()).toEqual([true]);
  });
});

it("simultaneous actions lose no ruling and don't fork the chain", async () => {
  // The number makes each question different, so none of the eight rulings replaces another.
  const questions = Array.from({ length: 8 }, (_, index) => `What about matter number ${index}x?`);
  const disputes = await Promise.all(questions.map((question) => dispute(question)));
  await Promise.all([
    ...disputes.map(({ id }) => resolve(id)),
    ...questions.map((question) => rule(question, "Mine")),
  ]);
  const { operatorOverrides, resolutions } = await readAuthoritySnapshot(board);
  expect(operatorOverrides).toHaveLength(8);
  const links = resolutions.map(({ prevResolutionHash }) => prevResolutionHash);
  // The list is newest first, so each resolution must point to the next one in it and the oldest
  // to nothing. For r3, r2, r1 the links are r2, r1, null. In a fork, two resolutions would have
  // the same predecessor.
  expect(links).toEqual([...resolutions.slice(1).map(({ hash }) => hash), null]);
});

it("writes nothing and accuses nobody while the record doesn't verify", async () => {
  await dispute();
  await rule(QUESTION, "Thirty");
  // Half a line, as a write that was cut off would leave it. The record can't be verified from
  // here on.
  await appendFile(path.join(board, ".tavrin", "events.jsonl"), '{"id":"half');
  await expect(dispute("Which runner should it use?")).rejects.toThrow();
  const { disputes, operatorOverrides } = await readAuthoritySnapshot(board);
  // Null means that nobody can tell, unlike false, which would say that a file disagrees with the
  // record. Two entries in all also show that the refused dispute wasn't stored.
  expect([...disputes, ...operatorOverrides].map(({ isOnRecord }) => isOnRecord)).toEqual([
    null,
    null,
  ]);
});

it("decides nothing while the rulings can't be read", async () => {
  const { id } = await dispute();
  const file = path.join(board, ".tavrin", "operator-overrides.json");
  // The text breaks off inside a member's name, so it isn't valid JSON.
  await writeFile(file, '{"version": 1, "overr');
  const refusal = `The operator's rulings can't be read: ${file}. Mend the file or move it away; nothing was changed.`;
  await expect(resolve(id)).rejects.toThrow(refusal);
  await expect(rule(QUESTION, "Mine")).rejects.toThrow(refusal);
  // Filing a ruling rewrites this file, so it has to refuse first, or the operator's earlier
  // rulings would be lost. Reading a snapshot doesn't fail and shows no rulings.
  expect(await readFile(file, "utf8")).toBe('{"version": 1, "overr');
  expect((await readAuthoritySnapshot(board)).operatorOverrides).toEqual([]);
});

it("ignores incomplete resolutions", async () => {
  const { id } = await dispute();
  // Has no verdict, question hash or hash of its own. It must neither decide nor become the
  // predecessor of the next resolution, which is why the link below is null.
  const half = { kind: "resolution", id: "resolution-1", disputeId: id };
  await writeFile(
    path.join(board, ".tavrin", "disputes", "RESOLUTION-1.json"),
    JSON.stringify(half),
  );
  expect(await resolve(id)).toMatchObject({ cascadeStop: "escalate", prevResolutionHash: null });
});

// Each change replaces one valid default of the dispute helper, so the refusal can only come from
// that member. " short " is too short with or without its spaces: five or seven characters, where
// eight are needed.
it.each([
  [{ taskId: "TASK-1-A-B" }, "fileDispute: taskId must match TASK-XXXX; got TASK-1-A-B"],
  [{ question: " short " }, "fileDispute: question must be at least 8 characters"],
  [{ candidates: [CANDIDATES[0]] }, "fileDispute: at least 2 candidate positions required"],
  [{ candidates: ["a", "b"] }, "fileDispute: each candidate needs string agent + position"],
  [{ boardFolderPath: "board" }, "boardFolderPath must be an absolute path"],
])("refuses %j and writes nothing", async (change, refusal) => {
  await expect(dispute(QUESTION, change)).rejects.toThrow(refusal);
  expect(await readdir(board)).not.toContain("disputes");
});
