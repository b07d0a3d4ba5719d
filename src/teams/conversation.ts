/*
 * Builds the store behind one conversation, which loads messages by page, saves the typed text as
 * a draft and delivers a message under an id that stays the same on each retry. Loading and
 * sending both go through `run`, so they share one busy flag and one error. An unconfirmed message
 * is kept in `pendingMessages` and in the stored draft, and `loadDraft` looks in that order.
 * `open` has to come first, because a delivery stops before posting when the conversation isn't
 * open.
 */
import { createStore, type StoreApi } from "zustand/vanilla";
import type { TavrinBridge } from "../../common/bridge.js";
import { redactSecrets } from "../../common/lib/redaction.js";
import { plainErrorText } from "../lib/errorTexts.js";
import {
  forgetPendingMessage,
  type PendingMessage,
  pendingMessageKey,
  readPendingMessage,
  rememberPendingMessage,
} from "./pendingMessages.js";
import { isChainHash, MESSAGE_MAX, parseTeamActivity, type TeamMessage } from "./teamAnswers.js";
import type { Teams } from "./teamsClient.js";

/** The messages of one workspace, and the message being written. */
interface Conversation {
  /** Oldest first. */
  messages: readonly TeamMessage[];
  /** Pass this to `refresh` to load older messages. Null when there are none. */
  olderCursor: number | null;
  text: string;
  busy: boolean;
  error: string | null;
  /**
   * A message that was sent but not confirmed. It may have been delivered, so until that is known,
   * only this same message can be sent again.
   */
  pending: PendingMessage | null;
  /** Says why the draft will be lost when the app restarts. */
  draftNotice: string | null;

  /**
   * Loads the messages and the draft. Call the returned function when the conversation is closed.
   */
  open: () => () => void;
  write: (text: string) => void;
  refresh: (before?: number) => Promise<void>;
  send: () => Promise<void>;
}

/**
 * Each change restarts this wait, so the draft is saved once typing has paused for 600 ms.
 */
const DRAFT_SAVE_DELAY_MS = 600;

interface Place {
  workspaceId: string;
  sessionGeneration: number;
}

export function createConversation(
  drafts: Pick<TavrinBridge, "draftRead" | "draftSave" | "draftClear">,
  call: Teams["call"],
  { workspaceId, sessionGeneration }: Place,
): StoreApi<Conversation> {
  const key = pendingMessageKey(sessionGeneration, workspaceId);
  const scope = `team:${workspaceId}`;
  let isOpen = false;
  // Until the stored draft has been read, `write` saves nothing. The first typed letters could
  // otherwise replace a draft that nobody has seen yet, along with its message id.
  let isDraftLoaded = false;
  let saving: ReturnType<typeof setTimeout> | undefined;

  const store = createStore<Conversation>()((set, get) => ({
    messages: [],
    olderCursor: null,
    text: "",
    busy: false,
    error: null,
    pending: null,
    draftNotice: null,

    open() {
      isOpen = true;
      void loadDraft();
      void get().refresh();
      return () => {
        isOpen = false;
        clearTimeout(saving);
      };
    },

    write(text) {
      set({ text });
      clearTimeout(saving);
      if (!isDraftLoaded || get().pending) return;
      saving = setTimeout(
        () => void drafts.draftSave({ scope, draft: { text } }).catch(() => undefined),
        DRAFT_SAVE_DELAY_MS,
      );
    },

    refresh: (before) => run("Conversation is unavailable.", () => readPage(before)),

    async send() {
      const { pending, text } = get();
      // A pending message goes before whatever is in the field. `newMessage` gives undefined for a
      // blank or overlong text, and then no request is made.
      const message = pending ?? newMessage(text);
      if (message) await run("Delivery was not confirmed.", () => deliver(message));
    },
  }));

  // A call made while another is running is dropped, not queued. Failures end up in `error`, with
  // `unsaid` for those that bring no text of their own, so callers needn't catch anything.
  async function run(unsaid: string, act: () => Promise<void>): Promise<void> {
    if (store.getState().busy) return;
    store.setState({ busy: true, error: null });
    await act().catch((error: unknown) =>
      store.setState({ error: plainErrorText(error) || unsaid }),
    );
    store.setState({ busy: false });
  }

  async function readPage(before?: number): Promise<void> {
    const data = await call({
      action: "activity",
      workspaceId,
      ...(before !== undefined && { before }),
    });
    const page = parseTeamActivity(data);
    // Without `before` the page replaces the list, including older pages loaded earlier. With it
    // the page goes in front: 5, 6 on screen and 3, 4 loaded give 3, 4, 5, 6.
    store.setState(({ messages }) => ({
      messages: before === undefined ? page.messages : [...page.messages, ...messages],
      olderCursor: page.before,
    }));
  }

  async function loadDraft(): Promise<void> {
    const known = readPendingMessage(key);
    if (known) store.setState({ pending: known, text: known.text });
    else await drafts.draftRead({ scope }).then(takeDraft, () => undefined);
    isDraftLoaded = true;
  }

  // A draft with a message id was already sent once, so it becomes the pending message and
  // replaces what is in the field. A plain draft fills the field only if that is still empty,
  // which keeps text typed while the draft was being read.
  function takeDraft(answer: Awaited<ReturnType<TavrinBridge["draftRead"]>>): void {
    if (!answer.ok) {
      if (answer.reason === "unavailable") store.setState({ draftNotice: answer.message });
      return;
    }
    const { text = "", messageId } = answer.draft ?? {};
    if (messageId !== undefined) {
      const pending = { id: messageId, text };
      rememberPendingMessage(key, pending);
      store.setState({ pending, text });
    } else if (store.getState().text === "") {
      store.setState({ text });
    }
  }

  /**
   * Credentials are removed before the message gets its id: the service must confirm exactly the
   * text that was stored.
   */
  function newMessage(written: string): PendingMessage | undefined {
    const { text } = redactSecrets(written.trim());
    if (text === "") return undefined;
    if (text.length <= MESSAGE_MAX) return { id: crypto.randomUUID(), text };
    // The redacted text goes back into the field, so the operator shortens what would really be
    // sent. Exactly 4,000 units still pass.
    store.setState({ text, error: "Use a message between 1 and 4,000 characters." });
    return undefined;
  }

  // The message is remembered and its draft saved before the first request, so whatever fails
  // later, a retry finds the same id and text. Both records go only after the answer has repeated
  // the two. A draft that can't be saved doesn't stop the delivery.
  async function deliver(message: PendingMessage): Promise<void> {
    const { id: messageId, text } = message;
    // A delayed save of the draft would overwrite the message's id.
    clearTimeout(saving);
    rememberPendingMessage(key, message);
    store.setState({ pending: message, text });
    await drafts.draftSave({ scope, draft: { text, messageId } }).catch(() => undefined);

    // A missing hash counts as null and is sent on as `expectedPrev`; any other value must be a
    // well-formed hash.
    const { chainHash = null } = await call({ action: "head", workspaceId });
    if (chainHash !== null && !isChainHash(chainHash)) {
      throw new Error("Refresh the workspace before sending.");
    }
    // If the conversation was closed during the request above, nothing is posted. The message
    // stays pending, and the next opening offers the retry.
    if (!isOpen) return;
    const answer = await call({
      action: "message",
      workspaceId,
      text,
      messageId,
      expectedPrev: chainHash,
    });
    if (answer.messageId !== messageId || answer.text !== text) {
      throw new Error("Delivery was not confirmed. Retry uses the same message id.");
    }
    forgetPendingMessage(key, messageId);
    void drafts.draftClear({ scope, messageId }).catch(() => undefined);
    store.setState({ pending: null, text: "" });
    // Called directly, because `refresh` would find the store busy and return at once. If only
    // this step fails, the message is already confirmed and no longer pending.
    await readPage();
  }
  return store;
}
