/**
 * Unsent messages to other people, kept across restarts for the account that wrote them. A message
 * whose delivery wasn't confirmed keeps its id, so that sending it again doesn't deliver it twice.
 */
import { join } from "node:path";
import {
  DRAFT_TEXT_MAX,
  type DraftFailure,
  type DraftReadResult,
  type DraftResult,
  type StoredDraft,
} from "../../common/account/account.js";
import { isJsonObject, type JsonValue, parseJson } from "../../common/lib/json.js";
import { createKeyedQueue } from "../../common/lib/keyedQueue.js";
import type { Secrets } from "../platform/desktop.js";
import { sha256 } from "../platform/sha256.js";
import { readsAsDate } from "../platform/times.js";
import { readSealed, removeOwnFile, type SealedContent, writeSealed } from "./sealedFiles.js";

export interface DraftsPlace {
  /** The folder of the account's files. */
  folder: string;
  secrets: Secrets;
  /** Null while nobody is signed in. */
  accountEmail(): Promise<string | null>;
  now?(): number;
}

export const DRAFT_ENTRIES_MAX = 50;
export const DRAFT_MAX_AGE_MS = 14 * 24 * 3_600_000;
const DRAFTS_FILENAME = "message-drafts.bin";
const SCOPE = /^(team|slack):[\w.:-]{1,200}$/;
const MESSAGE_ID = /^[A-Za-z0-9-]{8,80}$/;

type Drafts = ReadonlyMap<string, StoredDraft>;
const NO_DRAFTS: Drafts = new Map();

const UNKNOWN_SCOPE = refusal("invalid_input", "Unknown draft location.");
const UNAVAILABLE = refusal(
  "unavailable",
  "This system has no secure storage, so drafts are kept only until the app closes.",
);

/**
 * Every operation reads or writes the whole file, so they run one at a time, in the order of the
 * calls.
 */
const turns = createKeyedQueue();

export function readDraft(place: DraftsPlace, scope: unknown): Promise<DraftReadResult> {
  return turns.run(place.folder, async () => {
    if (!isScope(scope)) return UNKNOWN_SCOPE;
    const account = await currentAccount(place);
    if (typeof account !== "string") return account;
    const drafts = prune(draftsOf(await readDraftFile(place), account), nowOf(place));
    return { ok: true, draft: drafts.get(scope) ?? null };
  });
}

/** Saving blank text deletes the draft, unless sending it had begun. */
export function saveDraft(
  place: DraftsPlace,
  scope: unknown,
  draft: unknown,
): Promise<DraftResult> {
  // Called before waiting in the queue, so that all saves during one unlock dialog share it.
  const look = isScope(scope) ? place.secrets.available({ anew: true }) : undefined;
  return turns.run(place.folder, async () => {
    if (!isScope(scope)) return UNKNOWN_SCOPE;
    await look;
    const { text, messageId } = isJsonObject(draft) ? draft : {};
    if (!isDraftText(text)) {
      return refusal("invalid_input", `Drafts are limited to ${DRAFT_TEXT_MAX} characters.`);
    }
    if (messageId !== undefined && !isMessageId(messageId)) {
      return refusal("invalid_input", "The message id could not be read.");
    }
    const account = await currentAccount(place);
    if (typeof account !== "string") return account;
    const notSaved = refusal("write_failed", "The draft could not be saved on this machine.");
    const content = await readDraftFile(place);
    if (content.state === "out_of_reach") {
      return content.reason === "unavailable" ? UNAVAILABLE : notSaved;
    }
    const now = nowOf(place);
    const others = [...draftsOf(content, account)].filter(([other]) => other !== scope);
    const savedAt = new Date(now).toISOString();
    const saved: StoredDraft = { text, ...(messageId && { messageId }), savedAt };
    const isKept = text.trim() !== "" || messageId !== undefined;
    const drafts = new Map(isKept ? [[scope, saved], ...others] : others);
    const isWritten = await writeDraftFile(place, account, prune(drafts, now));
    return isWritten ? { ok: true } : notSaved;
  });
}

/** Removes a delivered draft. If an id is given, only the message with that id. */
export function clearDraft(
  place: DraftsPlace,
  scope: unknown,
  messageId: unknown,
): Promise<DraftResult> {
  return turns.run(place.folder, async () => {
    if (!isScope(scope)) return UNKNOWN_SCOPE;
    const account = await currentAccount(place);
    if (typeof account !== "string") return account;
    const notRemoved = refusal("write_failed", "The delivered draft could not be removed.");
    const content = await readDraftFile(place);
    if (content.state === "out_of_reach") {
      return content.reason === "unavailable" ? UNAVAILABLE : notRemoved;
    }
    const drafts = new Map(draftsOf(content, account));
    const stored = drafts.get(scope);
    if (!stored || (messageId !== undefined && messageId !== stored.messageId)) return { ok: true };
    drafts.delete(scope);
    const isWritten = await writeDraftFile(place, account, prune(drafts, nowOf(place)));
    return isWritten ? { ok: true } : notRemoved;
  });
}

/** Removes the drafts of every account. */
export function clearAllDrafts({ folder }: Pick<DraftsPlace, "folder">): Promise<boolean> {
  return turns.run(folder, () => removeOwnFile(join(folder, DRAFTS_FILENAME)));
}

/** Distinguishes accounts in the file without storing their addresses. */
function draftAccountKey(email: string): string {
  return sha256(`ostrand.drafts.v1\n${email.trim().toLowerCase()}`);
}

async function currentAccount({
  secrets,
  accountEmail,
}: DraftsPlace): Promise<string | DraftFailure> {
  // Checked first, because without the key store it isn't known who is signed in.
  if (!(await secrets.available())) return UNAVAILABLE;
  const email = await accountEmail().catch(() => null);
  if (email?.trim()) return draftAccountKey(email);
  return refusal("signed_out", "Sign in to keep drafts across restarts.");
}

function readDraftFile({ folder, secrets }: DraftsPlace): Promise<SealedContent> {
  return readSealed(join(folder, DRAFTS_FILENAME), secrets);
}

/** The drafts of this account. Those of another one are ignored. */
function draftsOf(content: SealedContent, account: string): Drafts {
  if (content.state === "damaged" || content.state === "out_of_reach") {
    console.error("[messageDrafts] read failed:", content.state);
  }
  const file = content.state === "read" ? parseJson(content.text) : undefined;
  if (!isJsonObject(file) || file.v !== 1 || file.account !== account) return NO_DRAFTS;
  if (!isJsonObject(file.drafts)) return NO_DRAFTS;
  const drafts = new Map<string, StoredDraft>();
  for (const [scope, value] of Object.entries(file.drafts)) {
    const draft = storedDraftOf(value);
    if (draft && isScope(scope)) drafts.set(scope, draft);
  }
  return drafts;
}

function storedDraftOf(value: JsonValue | undefined): StoredDraft | undefined {
  if (!isJsonObject(value)) return undefined;
  const { text, messageId, savedAt } = value;
  if (!isDraftText(text) || typeof savedAt !== "string" || !readsAsDate(savedAt)) return undefined;
  if (messageId === undefined) return { text, savedAt };
  return isMessageId(messageId) ? { text, messageId, savedAt } : undefined;
}

/** Newest first, without drafts that are too old. */
function prune(drafts: Drafts, now: number): Drafts {
  const ageOf = ([, { savedAt }]: [string, StoredDraft]) => now - Date.parse(savedAt);
  const fresh = [...drafts].filter((entry) => ageOf(entry) <= DRAFT_MAX_AGE_MS);
  fresh.sort((one, other) => ageOf(one) - ageOf(other));
  return new Map(fresh.slice(0, DRAFT_ENTRIES_MAX));
}

async function writeDraftFile(
  { folder, secrets }: DraftsPlace,
  account: string,
  drafts: Drafts,
): Promise<boolean> {
  const file = join(folder, DRAFTS_FILENAME);
  if (drafts.size === 0) return removeOwnFile(file);
  const content = JSON.stringify({ v: 1, account, drafts: Object.fromEntries(drafts) });
  return writeSealed(file, content, secrets).then(
    () => true,
    () => false,
  );
}

function nowOf({ now = Date.now }: DraftsPlace): number {
  return now();
}

function isScope(value: unknown): value is string {
  return typeof value === "string" && SCOPE.test(value);
}

function isDraftText(value: unknown): value is string {
  return typeof value === "string" && value.length <= DRAFT_TEXT_MAX;
}

function isMessageId(value: unknown): value is string {
  return typeof value === "string" && MESSAGE_ID.test(value);
}

function refusal(reason: DraftFailure["reason"], message: string): DraftFailure {
  return { ok: false, reason, message };
}
