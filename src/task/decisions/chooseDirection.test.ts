/*
 * Runs the recording of a chosen direction against a real project store and temporary board
 * folders, with only the signing service and the hosted write-through replaced. Each test creates
 * its own project through `choose`, which makes the choice and then returns the stored project and
 * the thread messages that the choice added. The tests compare what reached the canon, the thread
 * and the board's override records, including a failed ruling that is repeated later.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { readAuthoritySnapshot } from "../../../main/authority/authoritySources.js";
import { fileOperatorOverride } from "../../../main/authority/disputes.js";
import { makeActBoard } from "../../../main/board/acts/testing/actBoard.js";
import * as wendrel from "../../board/wendrelClient.js";
import { BOARD_FOLDER_STORAGE_KEY } from "../../lib/bridge.js";
import type { Artifact } from "../../project/artifact.js";
import { projectsStore } from "../../project/projectsStore.js";
import { chooseDirection, chosenArtifactId, repeatRuling } from "./chooseDirection.js";

const { create, get } = projectsStore.getState();
const artifact = (id: string, summary: string): Artifact => ({
  ...{ id, summary, author: "codex", createdAt: "" },
  ...{ kind: "prose", payload: { text: "" } },
});
const candidates = [artifact("a", "Keep the table"), artifact("b", "Use a queue")];
/**
 * Returns undefined unless a test queues an answer, and the code under test takes undefined as no
 * answer.
 */
const tavrinDecisionWriteThrough = vi.fn();

beforeEach(() => {
  localStorage.clear();
  // Puts back the spied signing functions, so that a test which turns signing on doesn't leave it
  // on for the next.
  vi.restoreAllMocks();
  vi.stubGlobal("tavrin", { fileOperatorOverride, tavrinDecisionWriteThrough });
});

async function choose(artifactId = "a", from = candidates) {
  // The title is longer than a board question may be, so each ruling filed here also exercises the
  // cut.
  const { id } = create({ ask: "Store deliveries", title: "T".repeat(300), workflow: "build" });
  const project = () => get(id) ?? expect.fail("The project is gone.");
  await chooseDirection(project(), from, artifactId);
  // Reads the project again, because the choice changes the store and not the record passed in.
  // The slice drops the message that was in the chat before the choice.
  return { project: project(), told: project().chat.slice(1) };
}

test("records a choice as a decision and as a ruling on the board", async () => {
  const { boardFolderPath } = await makeActBoard();
  localStorage.setItem(BOARD_FOLDER_STORAGE_KEY, boardFolderPath);
  const { project, told } = await choose();
  expect(project.canon?.decisions).toMatchObject([
    { decisionText: "Keep the table", alternatives: ["Use a queue"], origin: "choose" },
  ]);
  expect(chosenArtifactId(project, candidates)).toBe("a");
  expect(chosenArtifactId(project, [])).toBeUndefined();
  expect(told.map(({ pill }) => pill?.text)).toEqual(["Direction chosen", "Recorded locally"]);
  expect(told[0]?.body).toBe(
    "Chose: Keep the table\n\nConsidered alternatives (preserved): Use a queue",
  );
  const { operatorOverrides: overrides } = await readAuthoritySnapshot(boardFolderPath);
  expect(overrides).toMatchObject([{ verdict: "Keep the table — chosen over: Use a queue" }]);
  // The fixed words before the title take 20 characters, so 260 of the 300 title characters remain
  // and the summary is cut off.
  expect(overrides[0]?.question).toHaveLength(280);
});

test("replaces a choice when the operator changes his mind between the same results", async () => {
  const { project } = await choose();
  // With only "b" among the results, the earlier choice of "a" belongs to another comparison and
  // stays.
  await chooseDirection(project, candidates.slice(1), "b");
  const now = () => get(project.id)?.canon?.decisions.map(({ decisionText }) => decisionText);
  expect(now()).toEqual(["Keep the table", "Use a queue"]);
  // Now both results are compared, so the earlier decisions for "a" and "b" both give way to the
  // new one.
  await chooseDirection(project, candidates, "b");
  expect(now()).toEqual(["Use a queue"]);
});

test("records a single result without alternatives, and can repeat a refused ruling", async () => {
  // Filing a ruling in this folder fails, which leads to the message that the choice is in the
  // thread only.
  localStorage.setItem(BOARD_FOLDER_STORAGE_KEY, "/nowhere");
  const { project, told } = await choose("b", candidates.slice(1));
  expect(told[0]?.body).toBe("Chose: Use a queue");
  expect(told[1]).toMatchObject({ label: "Ostrand · decision (thread only)" });
  expect(told).toHaveLength(2);

  const { boardFolderPath } = await makeActBoard();
  localStorage.setItem(BOARD_FOLDER_STORAGE_KEY, boardFolderPath);
  await repeatRuling(project, "b");
  const { operatorOverrides } = await readAuthoritySnapshot(boardFolderPath);
  expect(operatorOverrides).toMatchObject([{ verdict: "Use a queue" }]);
  // Repeating files the ruling alone and appends no second decision.
  expect(get(project.id)?.canon?.decisions).toHaveLength(1);
});

test("stores the address of the signed decision, and the hosted service's receipt", async () => {
  vi.spyOn(wendrel, "isWendrelConfigured").mockReturnValue(true);
  vi.spyOn(wendrel, "wendrelVerifyUrl").mockReturnValue("https://e/verify");
  const receipt = { recordId: "r", recordHash: "h", boundInjectionId: "i", keyId: "key-12345" };
  const recordDecision = vi.spyOn(wendrel, "recordDecision");
  recordDecision.mockResolvedValueOnce({ ...receipt, boundAt: undefined });
  const decision = { allowed: true };
  const written = { ok: true, tavrinProjectId: "tp", taskId: "tt", taskNumber: "1", decision };
  tavrinDecisionWriteThrough.mockResolvedValueOnce(written);
  // No board folder is saved in this test, so the messages after the first come from signing.
  const { project, told } = await choose();
  expect(project.canon?.decisions).toMatchObject([
    { signedRecordId: "r", verifyUrl: "https://e/verify", tavrinTaskId: "tt" },
  ]);
  expect(project.decisionProofs).toMatchObject([
    { artifactId: "a", decisionText: "Keep the table (chosen over: Use a queue)", taskId: "tt" },
  ]);
  expect(told.at(-1)?.body).toContain("key key-12…");

  recordDecision.mockResolvedValueOnce(null);
  // This refusal stays out of the thread, so the last message is still the one about the missing
  // signature.
  tavrinDecisionWriteThrough.mockResolvedValueOnce({ ok: false, reason: "no-operator-jwt" });
  expect((await choose()).told.at(-1)?.pill?.text).toBe("No signed proof");
});
