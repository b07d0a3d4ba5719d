import { createStore, type StoreApi } from "zustand/vanilla";
import type { TavrinBridge } from "../../common/bridge.js";
import type {
  GuardRuleChange,
  GuardRulesRead,
  GuardRulesSaveResult,
} from "../../common/guard/guardSettings.js";
import { plainErrorText } from "../lib/errorTexts.js";
import { keepUnchanged } from "../lib/keepUnchanged.js";
import { sendAct } from "../lib/sendAct.js";
import { type UserMessage, userMessage } from "../lib/userMessage.js";
import { type GuardSettingsRead, guardSavedHeadline } from "./guardRules.js";

/**
 * Reads and changes the guard settings of one board. A change is based on the settings that were
 * read.
 */
export interface GuardSettings {
  read: GuardSettingsRead | null;
  loading: boolean;
  readError: string | null;
  saving: boolean;
  /** The result of the last change. */
  notice: GuardNotice | null;
  refresh: () => Promise<void>;
  /** `origin` identifies the control that made the change. */
  save: (changes: readonly GuardRuleChange[], origin: string) => Promise<void>;
}

export interface GuardNotice {
  origin: string;
  saved: boolean;
  message: UserMessage;
}

type Bridge = Pick<TavrinBridge, "readGuardRules" | "setGuardRules">;

export function createGuardSettings(
  bridge: Bridge,
  boardFolderPath: string,
): StoreApi<GuardSettings> {
  /** The number of the newest read or change. Answers to earlier ones are dropped. */
  let newest = 0;
  let isReadWanted = false;

  const store = createStore<GuardSettings>()((set, get) => ({
    read: null,
    loading: false,
    readError: null,
    saving: false,
    notice: null,

    async refresh() {
      // A read that runs during a change could show the old settings, so it waits.
      if (get().saving) {
        isReadWanted = true;
        return;
      }
      newest += 1;
      const mine = newest;
      set({ loading: true });
      const answer = await bridge
        .readGuardRules(boardFolderPath)
        .catch((error: unknown) => ({ ok: false as const, message: plainErrorText(error) }));
      if (mine !== newest) return;
      show(answer);
      set({ loading: false });
    },

    async save(changes, origin) {
      const { read, saving } = get();
      if (!read || saving || changes.length === 0) return;
      newest += 1;
      set({ saving: true, loading: false });
      const outcome = await sendAct(() =>
        bridge.setGuardRules({
          boardFolderPath,
          changes: [...changes],
          baseDigest: read.digest,
        }),
      );
      if (outcome.kind === "done") {
        const { answer } = outcome;
        if (answer.read) show(answer.read);
        const message = saveMessage(answer, changes, get().read);
        const saved = answer.ok && !isWithoutEffect(changes, get().read);
        set({ notice: { origin, saved, message } });
      } else {
        isReadWanted = true;
        set({ notice: { origin, saved: false, message: failureMessage(outcome.message) } });
      }
      set({ saving: false });
      if (isReadWanted) {
        isReadWanted = false;
        await get().refresh();
      }
    },
  }));

  function show(answer: GuardRulesRead): void {
    const { read } = store.getState();
    store.setState(
      answer.ok
        ? { read: keepUnchanged<GuardSettingsRead | null>(read, answer), readError: null }
        : { read: null, readError: answer.message },
    );
  }
  return store;
}

const NOT_CHANGED = "The guard's settings weren't changed";

function saveMessage(
  answer: GuardRulesSaveResult,
  changes: readonly GuardRuleChange[],
  read: GuardSettingsRead | null,
): UserMessage {
  if (!answer.ok) return userMessage({ headline: NOT_CHANGED, changed: answer.message });
  const { chainPosition, warning, notRecorded } = answer;
  return userMessage({
    headline: isWithoutEffect(changes, read)
      ? "Saved, but the guard goes on as shipped."
      : guardSavedHeadline(changes, read),
    changed:
      chainPosition === null
        ? "The change isn't on the board's record: the record couldn't take a new entry."
        : `The change is on the board's record (entry ${chainPosition}).`,
    ...(warning !== undefined && { why: warning }),
    ...(notRecorded !== undefined && { details: notRecorded }),
  });
}

/** The guard becomes milder only by an entry on the board's record. */
function isWithoutEffect(
  changes: readonly GuardRuleChange[],
  read: GuardSettingsRead | null,
): boolean {
  const unconfirmed = read?.unconfirmed.map(({ rule }) => rule) ?? [];
  return changes.some(({ rule }) => unconfirmed.includes(rule));
}

function failureMessage(details: string): UserMessage {
  return userMessage({
    headline: NOT_CHANGED,
    changed: "Nothing was saved.",
    next: "Try again.",
    details,
  });
}
