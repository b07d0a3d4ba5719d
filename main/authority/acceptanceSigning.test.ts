/*
 * Runs signing and release against boards on disk and a test service that plays the signer. Each
 * test starts with a new signed-in account and new anchors, which the helpers `sign` and
 * `blockersOf` read from shared variables. The first test takes one board from unverified to
 * signed, re-opened and damaged, so its steps build on each other and their order matters. The
 * other two interfere while signing is under way: one changes the board, one the answer of the
 * service.
 */
import { readFile, writeFile } from "node:fs/promises";
import { beforeEach, expect, it } from "vitest";
import type { JsonObject } from "../../common/lib/json.js";
import { openTestAccount, type TestAccount } from "../account/testing/testAccount.js";
import { accountRefreshDependencies } from "../account/tokenRefresh.js";
import { makeReturnedWork, TASK } from "../board/acceptance/testing/returnedWork.js";
import { verifyReturnedPacket } from "../board/acceptance/verifyReturned.js";
import { appendBoardEventLine } from "../record/appendEvent.js";
import { makeBoard } from "../record/testing/boards.js";
import { readDependencyReleaseForIpc, signOperatorAcceptance } from "./acceptanceSigning.js";
import { type AcceptanceSigner, playAcceptanceSigner } from "./testing/acceptanceSigner.js";

const SIGN_PATH = "/v1/corvane/acceptances/sign";
const NEXT = "TASK-0043";
const AT = "2026-05-01T10:00:00.000Z";

let test: TestAccount;
let anchors: string[];
let signed: AcceptanceSigner["sign"];
beforeEach(async () => {
  test = await openTestAccount();
  await test.signIn();
  ({ anchors, sign: signed } = await playAcceptanceSigner(test.service));
});

/**
 * `more` is spread last, so a test can replace any of the options above it, such as `enabled` or
 * `anchors`.
 */
const sign = (boardFolderPath: string, more: object = {}) =>
  signOperatorAcceptance(
    { boardFolderPath, taskId: TASK },
    {
      ...accountRefreshDependencies(test.account),
      apiBase: test.service.origin,
      enabled: true,
      anchors,
      ...more,
    },
  );

/**
 * Gives a list of reasons if the chain could be verified, and a single text if the whole request
 * was refused. The last check of the first test expects the text.
 */
const blockersOf = async (boardFolderPath: string, dependsOn = [TASK]) => {
  const request = { boardFolderPath, tasks: [{ taskId: NEXT, dependsOn }] };
  const answer = await readDependencyReleaseForIpc(request, { anchors });
  return answer.ok ? answer.releases[0]?.blockers.map(({ reason }) => reason) : answer.reason;
};

it("releases tasks that depend on signed work, until that work is reopened", async () => {
  const { request, dispatch, eventPath } = await makeReturnedWork();
  const { boardFolderPath: board } = request;
  expect(await sign(board, { enabled: false })).toEqual({ status: "disabled" });
  expect(await sign(board)).toMatchObject({
    status: "not_signed",
    reason: expect.stringMatching(/^Not signed: only verified work can be signed: no verif/),
  });
  await verifyReturnedPacket(request);
  expect(await blockersOf(board)).toEqual([`${TASK} has no signed acceptance yet`]);
  expect(await sign(board)).toMatchObject({ status: "recorded", receiptId: "r-1" });

  // With the service closed, the release has to come from the board alone. The ids also show that
  // lower case, a leading space and a duplicate do no harm.
  test.service.close();
  expect(await blockersOf(board, [` ${TASK.toLowerCase()}`, TASK])).toEqual([]);
  expect(await blockersOf(board, [NEXT])).toEqual(["a task cannot depend on itself"]);

  const log = await readFile(eventPath, "utf8");
  const receipt = JSON.parse(log.trimEnd().split("\n").at(-1) ?? "");
  const other = await makeBoard();
  // The chain fields are removed because the other board's append makes its own. The copy is then
  // properly chained there, and what gives it away is the board named in the receipt.
  const { chainPrev, chainHash, chainPosition, ...copied } = receipt;
  await appendBoardEventLine(other, { ...copied, id: "before" });
  await appendBoardEventLine(other, copied);
  expect(await blockersOf(other)).toEqual([
    `${TASK}: its receipt does not match this board (the receipt names a different board)`,
  ]);

  // A later entry without a real receipt must not displace the valid one before it.
  await appendBoardEventLine(board, { ...copied, id: "forged", signed: {} });
  expect(await blockersOf(board)).toEqual([]);
  await dispatch();
  expect(await blockersOf(board)).toEqual([`${TASK} was re-opened after its signed acceptance`]);

  // `log` was read before the last two entries were added and was intact then, so the changed
  // receipt id is the one thing that can break the chain.
  await writeFile(eventPath, log.replace('"receiptId":"r-1"', '"receiptId":"r-2"'));
  expect(await blockersOf(board)).toMatch("cannot be verified, so no dependent task is released");
});

it("records no receipt for work that changed while the service was signing", async () => {
  const { request, records } = await makeReturnedWork();
  await verifyReturnedPacket(request);
  const { boardFolderPath: board } = request;
  const { arrived, release } = test.service.hold(SIGN_PATH);
  // Not awaited here: the answer is held back until `release()`, so waiting for it now would hang.
  // The change below lands after the evidence was collected and before the receipt arrives.
  const signing = sign(board);
  await arrived;
  const change = { id: "c-1", type: "request_changes" as const, taskId: TASK, at: AT };
  await appendBoardEventLine(board, change);
  release();
  expect(await signing).toMatchObject({
    status: "not_signed",
    retryable: true,
    reason: expect.stringContaining("re-opened while the acceptance was being signed"),
  });
  expect((await records()).at(-1)?.id).toBe("c-1");
});

it("trusts no receipt but the one that it asked for", async () => {
  const { request } = await makeReturnedWork();
  await verifyReturnedPacket(request);
  const answers: [(body: JsonObject) => { status: number; body?: JsonObject }, string][] = [
    [
      (body) => ({ status: 200, body: signed(body, { chain_position: 1 }) }),
      "the receipt chain_position does not match",
    ],
    [(body) => ({ status: 200, body: signed(body, { tenant_id: undefined }) }), "identity fields"],
    [
      (body) => {
        // Changed after signing, unlike the two cases above, where the signature covers the wrong
        // values.
        const answer = signed(body);
        return {
          status: 200,
          body: { ...answer, receipt: { ...Object(answer.receipt), accepted_at: "" } },
        };
      },
      "the signature does not verify",
    ],
    [() => ({ status: 422 }), "refused the evidence"],
    [() => ({ status: 503 }), "isn't signing acceptances right now"],
    [() => ({ status: 307 }), "couldn't be reached"],
  ];
  // None of these answers leads to a record, so one verified board serves all the cases.
  for (const [answer, reason] of answers) {
    test.service.before.set(SIGN_PATH, async ({ body }) => answer(body));
    const result = await sign(request.boardFolderPath);
    expect(result).toMatchObject({ reason: expect.stringContaining(reason) });
  }
  // Otherwise the last handler, with its 307, would also answer the request below.
  test.service.before.delete(SIGN_PATH);
  expect(await sign(request.boardFolderPath, { anchors: [] })).toMatchObject({
    reason: expect.stringContaining("not a pinned Ostrand platform key"),
  });
});
