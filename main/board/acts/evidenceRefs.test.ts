/*
 * Checks how evidence references get into a packet and what they change for a later close. The
 * first test follows one packet through a refused close, two appends and a close that passes, and
 * each append has to send the hash of the text as the step before left it. The second test checks
 * that a refused reference leaves the packet's text untouched.
 */
import { writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { sha256 } from "../../platform/sha256.js";
import { appendEvidenceRef } from "./evidenceRefs.js";
import { makeActBoard, TASK } from "./testing/actBoard.js";

test("a reference is added whole, and makes a task with none ready to be closed", async () => {
  const { boardFolderPath, filePath, act, packet, records } = await makeActBoard();
  await writeFile(filePath, `# ${TASK} - Mend\nState: RETURNED\n`);
  await expect(act("close", { state: "CLOSED" })).rejects.toThrow(
    "close requires at least one evidence reference in the packet before writing.",
  );
  // The line breaks, the outer blank and the trailing `).` are there to be cleaned away: the
  // reference must end up on one line of the list.
  const request = {
    boardFolderPath,
    filePath,
    taskId: TASK,
    evidenceRef: " docs/audits/\nreport.md).",
    note: "Read\nthis.",
    expectedHash: sha256(await packet()),
  };
  const first = await appendEvidenceRef(request);
  expect(await packet()).toMatch(
    /^# TASK-0042 - Mend\nState: RETURNED\n\n## Evidence References\n\n- docs\/audits\/ report.md\n {2}- task: TASK-0042\n {2}- added_at: \S+Z\n {2}- note: Read this.\n$/,
  );
  expect(first.hash).toBe(sha256(await packet()));

  // The request still carries the hash from before the first append, so sending it twice can't add
  // the reference twice.
  await expect(appendEvidenceRef(request)).rejects.toThrow("Packet changed on disk.");
  const next = { ...request, expectedHash: first.hash, evidenceRef: "docs/report.md" };
  await appendEvidenceRef(next);
  // An append never extends an earlier section, so two references give two headings.
  expect((await packet()).match(/^## Evidence References$/gm)).toHaveLength(2);
  await act("close", { state: "CLOSED" });
  expect(await records()).toEqual([]);
});

test("a reference that says nothing, or that is meant for another task, is refused", async () => {
  const { boardFolderPath, filePath, packet } = await makeActBoard();
  const before = await packet();
  const request = { boardFolderPath, filePath, taskId: TASK, evidenceRef: "docs/report.md" };
  // `]).` isn't blank, but cleaning leaves nothing of it.
  for (const [changes, message] of [
    [{ evidenceRef: "])." }, "evidenceRef must be a non-empty string"],
    [{ taskId: "TASK-0041" }, "taskId/filePath mismatch: TASK-0041 does not identify packet"],
  ] as const) {
    await expect(appendEvidenceRef({ ...request, ...changes })).rejects.toThrow(message);
  }
  expect(await packet()).toBe(before);
});
