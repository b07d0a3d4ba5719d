import type { Refusal } from "../../../common/lib/refusals.js";
import type { PageTransport } from "../desktop.js";
import type { PageKey } from "./menuKeys.js";
import { createMessageCodec, type MessageCodec } from "./messageCodec.js";
import { takeShortcuts } from "./shortcutsInPage.js";
import { tameBrowser } from "./tameBrowser.js";

/** Messages from a page to the main process. */
export type PageMessage =
  | [kind: "request", id: number, channel: string, payloads: unknown[]]
  | [kind: "send", channel: string, payloads: unknown[]]
  | [kind: "key", index: number]
  | [kind: "pressedInVain"]
  | [kind: "newWindow", address: string]
  | [kind: "noticeClicked" | "noticeClosed", id: string]
  | [kind: "state", state: PageState];

interface PageState {
  focused: boolean;
  dark: boolean;
}

/** Messages from the main process, passed to a page's `deliver` function. */
export type LayerMessage =
  | [kind: "answer", id: number, answer: unknown]
  | [kind: "failure", id: number, message: string, refusal: Refusal | null]
  | [kind: "push", channel: string, payload: unknown]
  | [kind: "blocked", blocked: boolean]
  | [kind: "notice", id: string, title: string, body: string];

/** Receives one piece of a message. `last` marks the final piece. */
type Deliver = (messageId: number, piece: string, last: boolean) => void;

interface PageScriptOptions {
  /**
   * The name of the global function that leads to the main process. It is removed before the page's
   * own scripts run.
   */
  binding: string;
  /** Marks the console message that passes on `deliver`. Pages can't guess it. */
  mark: string;
  keys: readonly PageKey[];
  /** The text of the bridge script. */
  bridge: string;
}

/**
 * The script that runs first in every document of a window. Its functions are inserted as text from
 * this file, so they can use only their arguments and the page's globals.
 */
export function pageScript({ binding, mark, keys, bridge }: PageScriptOptions): string {
  return `(() => {
    // Some compilers wrap named functions in a call of this helper.
    const __name = (named) => named;
    const codec = (${createMessageCodec})();
    const send = globalThis[${JSON.stringify(binding)}];
    delete globalThis[${JSON.stringify(binding)}];
    const tell = (message) => send(codec.encode(message));
    const block = (${createBlock})(tell);
    const { transport, deliver } = (${createPageTransport})(codec, tell, block);
    console.debug(${JSON.stringify(mark)}, deliver);
    (${takeShortcuts})(tell, ${JSON.stringify(keys)}, ${process.platform === "darwin"});
    (${tameBrowser})(tell);
    (${reportState})(tell);
    ((transport) => {${bridge}
    })(transport);
  })()`;
}

/** The same for a page without access to the main process. */
export function tamePageScript(): string {
  return `(() => {
    const __name = (named) => named;
    (${takeShortcuts})(() => {}, [], ${process.platform === "darwin"});
    (${tameBrowser})(() => {});
  })()`;
}

/**
 * While a dialog is open, its window takes no clicks and no keys. It still gets the focus, which
 * brings the dialog back. Comes before all other listeners.
 */
function createBlock(tell: (message: PageMessage) => void): (blocked: boolean) => void {
  let isBlocked = false;
  const pressed = ["pointerdown", "pointerup", "mousedown", "mouseup", "click", "auxclick"];
  for (const type of [...pressed, "contextmenu", "keydown", "keyup", "beforeinput", "drop"]) {
    const drop = (event: Event) => {
      if (!isBlocked) return;
      event.preventDefault();
      event.stopImmediatePropagation();
      if (type === "pointerdown" || type === "keydown") tell(["pressedInVain"]);
    };
    addEventListener(type, drop, true);
  }
  return (blocked) => {
    isBlocked = blocked;
  };
}

function createPageTransport(
  codec: MessageCodec,
  tell: (message: PageMessage) => void,
  block: (blocked: boolean) => void,
): { transport: PageTransport; deliver: Deliver } {
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const unfinished = new Map<number, string>();
  let lastId = 0;

  function receive(message: LayerMessage): void {
    switch (message[0]) {
      case "answer":
        waiting.get(message[1])?.resolve(message[2]);
        waiting.delete(message[1]);
        break;
      case "failure":
        waiting.get(message[1])?.reject(Object.assign(new Error(message[2]), message[3]));
        waiting.delete(message[1]);
        break;
      case "push":
        hear(message[1], message[2]);
        break;
      case "blocked":
        block(message[1]);
        break;
      case "notice": {
        const [, id, title, body] = message;
        const icon = document.querySelector<HTMLLinkElement>("link[rel~=icon]")?.href ?? "";
        const notice = new Notification(title, { body, icon, tag: id });
        notice.onclick = () => tell(["noticeClicked", id]);
        notice.onclose = () => tell(["noticeClosed", id]);
      }
    }
  }

  /** If one listener fails, the others must still get the message. */
  function hear(channel: string, payload: unknown): void {
    for (const listener of [...(listeners.get(channel) ?? [])]) {
      try {
        listener(payload);
      } catch (error) {
        reportError(error);
      }
    }
  }

  return {
    transport: {
      request: (channel, ...payloads) =>
        new Promise((resolve, reject) => {
          lastId += 1;
          tell(["request", lastId, channel, payloads]);
          waiting.set(lastId, { resolve, reject });
        }),
      send: (channel, ...payloads) => tell(["send", channel, payloads]),
      on(channel, listener) {
        const added = listeners.get(channel) ?? new Set();
        const entry: typeof listener = (payload) => listener(payload);
        listeners.set(channel, added.add(entry));
        return () => {
          added.delete(entry);
        };
      },
    },
    deliver(messageId, piece, last) {
      const text = (unfinished.get(messageId) ?? "") + piece;
      if (last) {
        unfinished.delete(messageId);
        receive(codec.decode(text) as LayerMessage);
      } else {
        unfinished.set(messageId, text);
      }
    },
  };
}

function reportState(tell: (message: PageMessage) => void): void {
  if (window !== window.top) return;
  const darkQuery = matchMedia("(prefers-color-scheme: dark)");
  let focused = false;
  const report = () => {
    focused = document.hasFocus();
    tell(["state", { focused, dark: darkQuery.matches }]);
  };
  for (const type of ["focus", "blur", "resize", "visibilitychange"]) {
    addEventListener(type, () => setTimeout(report), true);
  }
  // `hasFocus` may change only after the event, on a busy machine long after it.
  setInterval(() => focused !== document.hasFocus() && report(), 250);
  darkQuery.addEventListener("change", report);
  report();
  // Without this, the browser closes the window before anybody is asked.
  addEventListener("beforeunload", (event) => {
    event.preventDefault();
    event.returnValue = true;
  });
}
