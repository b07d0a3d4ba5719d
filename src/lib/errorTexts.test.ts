// @vitest-environment node
import { writeFile } from "node:fs/promises";
import { expect, test } from "vitest";
import { remoteErrorPrefix } from "../../common/bridge.js";
import { makeActBoard, TASK } from "../../main/board/acts/testing/actBoard.js";
import { withEventLogLock } from "../../main/record/appendLock.js";
import { realEffects } from "../../main/record/effects.js";
import { startHolder } from "../../main/record/testing/secondWriter.js";
import {
  classifyAcceptRefusal,
  cleanIpcError,
  runRefusalText,
  sentenceText,
  writeWarningOf,
} from "./errorTexts.js";

/** What the page gets when the main process throws this. */
const thrown = (error: unknown, channel = "board:appendPacketEvent") =>
  new Error(`${remoteErrorPrefix(channel)}${error}`);

const accept = (board: Awaited<ReturnType<typeof makeActBoard>>) =>
  board.act("accept", { state: "AUDITED" }).then(
    () => undefined,
    (error) => classifyAcceptRefusal(thrown(error)),
  );

test("each refusal of an accept is told apart by what the main process throws", async () => {
  expect(await accept(await makeActBoard("READY"))).toEqual({
    kind: "transition",
    message: "Illegal transition: READY --accept--> AUDITED",
    fromState: "READY",
  });

  const board = await makeActBoard();
  expect(await accept(board)).toMatchObject({
    kind: "not_verified",
    message: expect.stringMatching(/^accept requires verified work: /),
  });
  await board.dispatch("codex");
  await board.act("operator_hold", { operatorReason: "Wait." });
  expect(await accept(board)).toMatchObject({
    kind: "refused",
    message: expect.stringMatching(/^accept refused: lane codex/),
  });

  const holder = await startHolder(board.boardFolderPath);
  let now = 0;
  const pause = async () => {
    now += 1000;
  };
  const write = withEventLogLock(board.eventPath, async () => {}, {
    effects: { ...realEffects, now: () => now, pause },
  });
  const busy = await write.catch(thrown);
  holder.stdin.end();
  expect(classifyAcceptRefusal(busy)).toMatchObject({ kind: "busy" });

  await writeFile(board.filePath, `# ${TASK} - Mend\nState: RETURNED\n`);
  expect(await accept(board)).toMatchObject({ kind: "no_evidence" });
  expect(classifyAcceptRefusal(thrown(new Error("disk full")))).toBeNull();
});

test.each([
  [thrown(new Error("disk full")), "disk full."],
  [thrown(new TypeError("Gone!")), "Gone!"],
  [thrown(new Error("launchAgent: unknown agent kim")), "unknown agent kim."],
  [" Error:  no board… ", "no board…"],
  [new Error(""), ""],
])("%s reads: %j", (error, sentence) => {
  expect(sentenceText(error)).toBe(sentence);
});

test("a wrapper with nothing in it is shown, and no text stays none", () => {
  const wrapper = remoteErrorPrefix("run:start");
  expect(cleanIpcError(` ${wrapper}`)).toBe(wrapper.trim());
  expect(cleanIpcError(null)).toBeNull();
});

test.each([
  ["Codex was not started. Sign in first.", "Codex was not started. Sign in first."],
  ["Dispatch failed", null],
  ["The agent was not started.", null],
])("the refusal of a start in %j: %j", (message, refusal) => {
  expect(runRefusalText(thrown(new Error(message), "run:start"))).toBe(refusal);
});

test.each([
  [{ warning: " Saved, but late. " }, " Saved, but late. "],
  [{ warning: "  " }, undefined],
  [{ warning: 3 }, undefined],
  [undefined, undefined],
])("the warning of %j: %j", (answer, warning) => {
  expect(writeWarningOf(answer)).toBe(warning);
});
