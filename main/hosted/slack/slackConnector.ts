/**
 * Stores the Slack channels that the operator connected, in one sealed file. Anybody who has a
 * channel's address can post there, so addresses are sent to Slack only.
 */
import { randomBytes } from "node:crypto";
import path from "node:path";
import type {
  SlackConnection,
  SlackConnectorAdded,
  SlackConnectorRemoved,
} from "../../../common/hosted/slack.js";
import { isJsonObject, membersOf, parseJson } from "../../../common/lib/json.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import {
  readSealed,
  removeOwnFile,
  type SealedContent,
  writeSealed,
} from "../../account/sealedFiles.js";
import type { Secrets } from "../../platform/desktop.js";
import { parseUrl } from "../../platform/parseUrl.js";

/**
 * Passed to each operation, so this module holds no folder or key store itself. With `isEnabled`
 * false the list is empty and adding is refused, but removal still works.
 */
export interface SlackPlace {
  dataFolder: string;
  secrets: Secrets;
  isEnabled: boolean;
}

/**
 * The stored form. `webhookUrl` must not get into the SlackConnection values that are handed out.
 */
interface SlackConnector extends SlackConnection {
  webhookUrl: string;
  addedAt: string;
}

export const SLACK_OFF_MESSAGE = "Slack posting is not enabled in this build.";
const SLACK_MAX_CONNECTORS = 5;
const SLACK_HOST = "hooks.slack.com";

/** Each write stores all connections again, so writes run one at a time. */
const turns = createKeyedQueue();

/**
 * Reads in the same queue as the writes, so it can't meet a file that is half replaced by an add
 * or a removal.
 */
export async function describeSlackConnectors(place: SlackPlace): Promise<SlackConnection[]> {
  if (!place.isEnabled) return [];
  const connectors = await turns.run(fileOf(place), () => readConnectors(place));
  // Copies the two public fields one by one. Returning the entries themselves would satisfy the
  // type too, but would carry the addresses along.
  return connectors.map(({ id, label }) => ({ id, label }));
}

/**
 * Gives the whole entry, address included. Undefined can mean an unknown id as well as a file that
 * couldn't be read.
 */
export async function findConnector(
  place: SlackPlace,
  id: string,
): Promise<SlackConnector | undefined> {
  const connectors = await turns.run(fileOf(place), () => readConnectors(place));
  return connectors.find((connector) => connector.id === id);
}

export function addSlackConnector(
  place: SlackPlace,
  request: unknown,
): Promise<SlackConnectorAdded> {
  // Reading, checking and writing share one turn. With four channels stored, two adds running side
  // by side would both read four and both write five, and the later write would drop the other's
  // channel.
  return turns.run(fileOf(place), async () => {
    if (!place.isEnabled) return refusal(SLACK_OFF_MESSAGE);
    const { label, webhookUrl } = membersOf(request);
    const problem = labelProblem(label) ?? slackWebhookProblem(webhookUrl);
    if (problem) return refusal(problem);
    if (!(await place.secrets.available())) {
      return refusal(
        "This system has no secure storage, so a Slack webhook cannot be kept safely.",
      );
    }
    // `content` is kept next to the list made from it, because an unreadable file also gives an
    // empty list. replaceConnectors needs the state to tell the two apart.
    const content = await readSealed(fileOf(place), place.secrets);
    const connectors = connectorsOf(content);
    const address = String(webhookUrl).trim();
    if (connectors.some((connector) => connector.webhookUrl === address)) {
      return refusal("That webhook is already connected.");
    }
    if (connectors.length >= SLACK_MAX_CONNECTORS) {
      return refusal(`Up to ${SLACK_MAX_CONNECTORS} Slack channels can be connected.`);
    }
    // Eight random bytes give 16 hex digits, the length that isConnectorId demands. If one changes
    // without the other, new entries are dropped at the next read.
    const connector = { id: `slk_${randomBytes(8).toString("hex")}`, label: String(label).trim() };
    const added = { ...connector, webhookUrl: address, addedAt: new Date().toISOString() };
    // The answer contains `connector`, with id and label, and not `added`, which holds the
    // address.
    return (await replaceConnectors(place, content, [...connectors, added]))
      ? { ok: true, connector }
      : refusal("The Slack connection could not be saved.");
  });
}

/** Works even while posting is switched off, so that a secret can always be removed. */
export function removeSlackConnector(
  place: SlackPlace,
  id: unknown,
): Promise<SlackConnectorRemoved> {
  return turns.run(fileOf(place), async () => {
    if (!isConnectorId(id)) return refusal("Unknown Slack connection.");
    const content = await readSealed(fileOf(place), place.secrets);
    // An id that isn't stored leaves the list as it was, and the result is still ok, so removing
    // the same channel twice does no harm.
    const others = connectorsOf(content).filter((connector) => connector.id !== id);
    return (await replaceConnectors(place, content, others))
      ? { ok: true }
      : refusal("The Slack connection could not be removed.");
  });
}

/**
 * Used for ids from outside and for those in the file, so both follow one pattern.
 */
export function isConnectorId(value: unknown): value is string {
  return typeof value === "string" && /^slk_[0-9a-f]{16}$/.test(value);
}

function refusal(message: string): { ok: false; message: string } {
  return { ok: false, message };
}

// The file

function fileOf({ dataFolder }: SlackPlace): string {
  return path.join(dataFolder, "slack-connectors.bin");
}

async function readConnectors(place: SlackPlace): Promise<SlackConnector[]> {
  const content = await readSealed(fileOf(place), place.secrets);
  // Logs the state alone, so nothing from the file gets into the log. The caller then sees an
  // empty list.
  if (content.state === "damaged" || content.state === "out_of_reach") {
    console.warn("[slackConnector] read failed:", content.state);
  }
  return connectorsOf(content);
}

/**
 * Any state but "read" gives an empty list. Entries that fail connectorOf are left out one by one,
 * and the next write stores the list without them.
 */
function connectorsOf(content: SealedContent): SlackConnector[] {
  const stored = content.state === "read" ? membersOf(parseJson(content.text)).connectors : [];
  return Array.isArray(stored) ? stored.flatMap(connectorOf) : [];
}

function connectorOf(stored: unknown): SlackConnector[] {
  if (!isJsonObject(stored)) return [];
  const { id, label, webhookUrl, addedAt } = stored;
  // Stored entries must pass the same checks as new input, so a tightened rule also applies to
  // channels that were connected earlier.
  if (!isConnectorId(id) || labelProblem(label) || slackWebhookProblem(webhookUrl)) return [];
  if (typeof addedAt !== "string") return [];
  return [{ id, label: String(label), webhookUrl: String(webhookUrl), addedAt }];
}

/**
 * False when nothing was changed. If the file can't be read at the moment, it isn't replaced,
 * because it contains the other connections.
 */
async function replaceConnectors(
  place: SlackPlace,
  content: SealedContent,
  connectors: readonly SlackConnector[],
): Promise<boolean> {
  // Just this state stops the write. A damaged file goes on and is replaced or removed.
  if (content.state === "out_of_reach") return false;
  const file = fileOf(place);
  // Without connections the file is deleted, so no sealed empty list stays behind.
  if (connectors.length === 0) return removeOwnFile(file);
  return writeSealed(file, JSON.stringify({ connectors }), place.secrets).then(
    () => true,
    () => false,
  );
}

// Validation of the operator's input. No refusal repeats the address

function slackWebhookProblem(value: unknown): string | undefined {
  if (typeof value !== "string" || !value.trim()) {
    return "Paste the incoming webhook URL from your Slack app.";
  }
  const url = parseUrl(value.trim());
  if (!url) return "That is not a URL.";
  // Tests the path alone: two groups of 6 to 20 capitals or digits, then 16 to 64 letters or
  // digits. An added `?x=1` leaves origin and path unchanged and is caught by the last comparison,
  // where `href` is four characters longer than the two together.
  const parts = /^\/services\/[A-Z0-9]{6,20}\/[A-Z0-9]{6,20}\/[A-Za-z0-9]{16,64}$/;
  // The origin contains scheme, host and port. Anything else would make the address longer.
  const isIncomingWebhook =
    url.origin === `https://${SLACK_HOST}` &&
    parts.test(url.pathname) &&
    url.href === url.origin + url.pathname;
  return isIncomingWebhook
    ? undefined
    : `Only Slack incoming webhook URLs (https://${SLACK_HOST}/services/…) are accepted.`;
}

/**
 * Undefined means that the label is fine. Length is measured after trimming, in UTF-16 units, so
 * an emoji outside the basic plane counts as two of the 60. With the `u` flag a proper surrogate
 * pair is read as one character, so \p{Cs} matches just a lone half.
 */
function labelProblem(value: unknown): string | undefined {
  if (typeof value !== "string") return "Name the channel this webhook posts to.";
  const label = value.trim();
  if (label.length < 1 || label.length > 60 || /[\x00-\x1f\x7f<>]/.test(label)) {
    return "Use a short channel name (1–60 characters, no angle brackets).";
  }
  // The label goes on the board's record, which another program reads too.
  return /\p{Cs}/u.test(label)
    ? "The channel name has a broken character. Type it again."
    : undefined;
}
