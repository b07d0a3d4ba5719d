/*
 * Runs the connector store and the posting of messages together, with a temporary folder, a fake
 * key store and a local server in place of Slack. The tests share `slack` and `isLocked`, which
 * are set up anew before each one. The usual path is connect, then approve, which prepares a
 * message and makes a board, then sendApprovedSlackMessage. Assertions look at the returned
 * outcome, at the bodies that reached the server and at the board's record.
 */
import { readFile } from "node:fs/promises";
import { beforeEach, expect, it, onTestFinished, test, vi } from "vitest";
import { createFakeDesktop } from "../../platform/testing/fakeDesktop.js";
import { makeFolder } from "../../platform/testing/folders.js";
import { serveLocally } from "../../platform/testing/localServer.js";
import { eventPathOf } from "../../record/headRecords.js";
import { makeBoard } from "../../record/testing/boards.js";
import {
  addSlackConnector,
  describeSlackConnectors,
  removeSlackConnector,
} from "./slackConnector.js";
import { prepareSlackMessage, sendApprovedSlackMessage } from "./slackPosts.js";

/**
 * Fits the accepted pattern with parts of 8, 8 and 24 characters, so each bad address below can
 * differ from it in one point.
 */
const ADDRESS = `https://hooks.slack.com/services/T0000000/B0000000/${"x".repeat(24)}`;
/**
 * Holds what has to change on the way to Slack: an ampersand, a channel mention and a line end.
 */
const TEXT = "Done & <!channel>\r\n";

let isLocked: boolean;
/**
 * The type comes from the sending function, which needs more than the connector functions do, so
 * one object serves them all.
 */
let slack: Parameters<typeof sendApprovedSlackMessage>[0];
beforeEach(async () => {
  isLocked = false;
  const { secrets } = createFakeDesktop();
  slack = {
    dataFolder: await makeFolder("slack-"),
    isEnabled: true,
    outsideBase: null,
    approvals: new Map(),
    secrets: {
      ...secrets,
      // Both overrides read `isLocked` at the time of the call, so a test can lock and unlock the
      // store midway.
      available: async () => !isLocked,
      async unseal(bytes) {
        if (isLocked) throw new Error("The keyring is locked.");
        return secrets.unseal(bytes);
      },
    },
  };
});

/**
 * Returns the new id or the refusal's text, so the refusal test can match on the same value.
 */
const connect = async (label = "team", webhookUrl = ADDRESS) => {
  const added = await addSlackConnector(slack, { label, webhookUrl });
  return added.ok ? added.connector.id : added.message;
};

/**
 * The returned array fills up as requests arrive, so a test can look at it again after a later
 * step. Setting `outsideBase` is what directs the posts to this server.
 */
async function serveSlack(status: number, body: string) {
  const bodies: string[] = [];
  const server = await serveLocally(async (request, response) => {
    let text = "";
    for await (const chunk of request) text += chunk;
    bodies.push(text);
    response.writeHead(status).end(body);
  });
  onTestFinished(() => server.close());
  slack.outsideBase = server.origin;
  return bodies;
}

/**
 * Returns exactly the argument that sending takes. A failed preparation throws, so the test stops
 * there and not at a misleading later assertion.
 */
async function approve(connectorId: string, text = TEXT) {
  const prepared = await prepareSlackMessage(slack, { connectorId, text });
  if (!prepared.ok) throw new Error(prepared.message);
  const { approvalId, digest } = prepared;
  return { connectorId, text, approvalId, digest, boardFolderPath: await makeBoard() };
}

test("a locked key store loses no connection, even while posting is switched off", async () => {
  // The second address needs the extra "y", since a repeated one is refused as already connected.
  // With 25 characters its last part is still in range.
  const [first, second] = [await connect("one"), await connect("two", `${ADDRESS}y`)];
  isLocked = true;
  expect(await removeSlackConnector({ ...slack, isEnabled: false }, first)).toEqual({
    ok: false,
    message: "The Slack connection could not be removed.",
  });
  // The list can be read again now, and its two entries show that the failed removal left the file
  // alone.
  isLocked = false;
  expect(await describeSlackConnectors(slack)).toHaveLength(2);
  expect(await removeSlackConnector({ ...slack, isEnabled: false }, first)).toEqual({ ok: true });
  expect(await describeSlackConnectors(slack)).toEqual([{ id: second, label: "two" }]);
});

// Each row breaks one rule: query, port, user name, host, angle bracket, lone surrogate.
it.each([
  ["team", `${ADDRESS}?x=1`, /^Only Slack incoming/],
  ["team", ADDRESS.replace("slack.com", "slack.com:444"), /^Only Slack incoming/],
  ["team", ADDRESS.replace("https://", "https://a@"), /^Only Slack incoming/],
  ["team", ADDRESS.replace("hooks", "hook"), /^Only Slack incoming/],
  ["a<b", ADDRESS, /^Use a short channel name/],
  ["a\ud800", ADDRESS, /broken character/],
])("connects no %j at %s", async (label, address, message) => {
  const refusal = await connect(label, address);
  expect(refusal).toMatch(message);
  // The refusal must not repeat any part of the address, which would be enough to post with.
  expect(refusal).not.toContain("T0000000");
});

test("a post says exactly what was approved, once, and the record holds neither text nor address", async () => {
  const bodies = await serveSlack(200, "ok");
  const approved = await approve(await connect());
  const sent = await sendApprovedSlackMessage(slack, approved);
  expect(sent).toEqual({ status: "delivered", outcomeRecorded: true });
  // The escaped brackets make Slack show the mention as text and notify nobody. The line end is
  // gone.
  expect(bodies).toEqual([
    '{"text":"Done &amp; &lt;!channel&gt;","unfurl_links":false,"unfurl_media":false}',
  ]);
  const record = await readFile(eventPathOf(approved.boardFolderPath), "utf8");
  expect(record).toContain(approved.digest);
  expect(record).not.toMatch(/Done|hooks/);
  expect(await sendApprovedSlackMessage(slack, approved)).toMatchObject({
    message: "That approval was already used or never issued. Preview the message again.",
  });
  // Still one body: the second attempt was refused before anything was sent.
  expect(bodies).toHaveLength(1);
});

test("an approval is good for its own text and for five minutes", async () => {
  const bodies = await serveSlack(200, "ok");
  const id = await connect();
  // Keeps the approval id and digest that belong to TEXT, and swaps just the text.
  const changed = { ...(await approve(id)), text: "Other" };
  expect(await sendApprovedSlackMessage(slack, changed)).toMatchObject({
    message: "The message changed after it was approved. Preview and approve the new text.",
  });
  const old = await approve(id);
  // Moves the clock on by 300,000 ms, the full lifetime. Faking nothing but Date leaves real
  // timers running for file and network work.
  vi.useFakeTimers({ now: Date.now() + 5 * 60_000, toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  expect(await sendApprovedSlackMessage(slack, old)).toMatchObject({
    message: "That approval expired. Preview the message again.",
  });
  expect(bodies).toEqual([]);
});

// "rejected" stands for an error status, "unreported" for an answer that doesn't settle whether
// the message was posted. A plain error word is passed on as the detail, while HTML is replaced by
// the status. A 200 has to say "ok" to count as delivered.
it.each([
  [404, "channel_not_found", { status: "rejected", detail: "channel_not_found" }],
  [500, "<html>", { status: "rejected", detail: "http_500" }],
  [200, "", { status: "unreported", detail: "unexpected_response" }],
  [307, "", { status: "unreported", detail: "network_error" }],
])("reports Slack's answer %s %j correctly", async (status, body, outcome) => {
  await serveSlack(status, body);
  const sent = await sendApprovedSlackMessage(slack, await approve(await connect()));
  expect(sent).toEqual({ ...outcome, outcomeRecorded: true });
});
