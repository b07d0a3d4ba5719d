/*
 * Runs thread messages and source changes against the real projects store and checks the chat, the
 * source and the canon that they leave behind. The desktop bridge is replaced by a stub whose
 * `missionAppendEvent` accepts or refuses log entries. Each test creates its own project and reads
 * it again through `get` after each step.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { projectsStore } from "../../project/projectsStore.js";
import { submitThreadMessage, updateTaskSource } from "./threadInput.js";

/**
 * Shortens the chat to pairs that don't depend on the clock: the label up to its first " · ", then
 * the pill's text or, without a pill, the first line of the body. The first message is skipped, so
 * the pairs begin with what the test added.
 */
const said = (projectId: string) =>
  projectsStore
    .getState()
    .get(projectId)
    ?.chat.slice(1)
    .map(({ label, body, pill }) => [label.split(" · ")[0], pill?.text ?? body.split("\n")[0]]);

beforeEach(() => {
  vi.stubGlobal("tavrin", { missionAppendEvent: async () => ({ ok: true }) });
  localStorage.setItem("tavrin-desktop.boardFolderPath", "/board");
});

// The empty text must give neither a "You" entry nor an answer, so the source notice is the one
// pair expected after the attachment.
test("changes the source for an attachment alone, without a message from the operator", async () => {
  const { create, get } = projectsStore.getState();
  const { id } = create({ ask: "Sort", workflow: "build" });
  await submitThreadMessage(id, "", { folder: "/work/shop", files: [] });
  expect(said(id)).toEqual([["Ostrand", "Task target set"]]);
  expect(get(id)?.source).toMatchObject({ kind: "folder", target: "/work/shop" });
  expect(get(id)?.canon?.currentState[0]?.detail).toBe("folder /work/shop");
  await updateTaskSource(id, undefined);
  expect(get(id)?.source).toBeUndefined();
  expect(said(id)?.at(-1)).toEqual(["Ostrand", "Task source cleared"]);
});

test("keeps a message that the board's log refuses, and says so in the thread", async () => {
  const { id } = projectsStore.getState().create({ ask: "Sort", workflow: "build" });
  // Replaces the accepting stub from `beforeEach`. The expected order shows that the message and
  // its answer are stored before the log's refusal is known.
  vi.stubGlobal("tavrin", {
    missionAppendEvent: () => Promise.reject(new Error("The board folder is missing.")),
  });
  await submitThreadMessage(id, "Downwards.");
  expect(said(id)).toEqual([
    ["You", "Downwards."],
    ["Ostrand", expect.stringMatching(/^On the task record\./)],
    ["Task log", "Project history needs attention"],
  ]);
});

test("keeps the work where it is when texts or links are attached, and keeps all texts", async () => {
  const { create, get } = projectsStore.getState();
  const source = { kind: "repo", target: "/work/shopB" } as const;
  const { id } = create({ ask: "Fix it", workflow: "build", source });
  await submitThreadMessage(id, "Here is the error log.", { pasted: "line 1\nline 2", files: [] });
  const link = { kind: "repo", target: "https://github.com/a/shopA.git" } as const;
  const big = { name: "big.log", text: "begin", truncated: true };
  await submitThreadMessage(id, "", { link, files: [big, { name: ".env", text: "A=1" }] });
  expect(get(id)?.source).toMatchObject(source);
  expect(get(id)?.chat.at(-1)?.body).toBe(
    "Repo\nhttps://github.com/a/shopA.git · only the beginning of big.log is kept; left out, because such files usually hold secrets: .env",
  );
  // Unlike the link before it, a folder moves the target. The explicit change to `/work/shopD`
  // then replaces that target, so `/work/shopC` can be found in the context alone.
  await submitThreadMessage(id, "", { folder: "/work/shopC", files: [] });
  await updateTaskSource(id, { kind: "repo", target: "/work/shopD" });
  expect(get(id)?.source).toMatchObject({ kind: "repo", target: "/work/shopD" });
  for (const text of ["line 1\nline 2", "shopA.git", "begin", "/work/shopC"]) {
    expect(get(id)?.source?.context).toContain(text);
  }
  await updateTaskSource(id, undefined);
  expect(get(id)?.chat.at(-1)?.body).toBe(
    "Task source cleared.\nYour agents no longer get the texts that you had attached.",
  );
});
