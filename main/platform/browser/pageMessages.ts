import { remoteErrorPrefix } from "../../../common/bridge.js";
import { refusalOf } from "../../../common/lib/refusals.js";
import { createMessageCodec } from "./messageCodec.js";
import type { LayerMessage, PageMessage } from "./pageScript.js";
import type { ProtocolSession } from "./protocol.js";

/** The document that sent a message. Only this document gets the answer. */
export interface Sender {
  contextId: number;
  answer(id: number, channel: string, answer: unknown): void;
  refuse(id: number, channel: string, error: unknown): void;
}

interface PageMessages {
  /** Sends to the document that the window shows now. Messages arrive in order. */
  push(message: LayerMessage): void;
}

/**
 * Long messages are sent in pieces of this length, so that others can be sent in between. Several
 * pieces are sent at once: while the page processes one, the browser can read the next.
 */
const PIECE_LENGTH = 128 * 1024;
const PIECES_UNDER_WAY = 3;

const codec = createMessageCodec();

/** The main process's end of the connection to the script that `pageScript` inserts into a page. */
export function createPageMessages(
  session: ProtocolSession,
  { binding, mark }: { binding: string; mark: string },
  receive: (message: PageMessage, sender: Sender) => void,
): PageMessages {
  /** By script context: the browser's reference to the page's `deliver` function. */
  const deliverers = new Map<number, string>();
  let topDeliverer: string | undefined;
  let lastMessageId = 0;

  session.on("Runtime.executionContextsCleared", () => {
    deliverers.clear();
    topDeliverer = undefined;
  });
  session.on("Runtime.consoleAPICalled", ({ args, executionContextId }) => {
    if (args[0]?.value !== mark || args[1]?.objectId === undefined) return;
    deliverers.set(executionContextId, args[1].objectId);
    // The script of the top document runs before those of its frames.
    topDeliverer ??= args[1].objectId;
  });
  session.on("Runtime.bindingCalled", ({ name, payload, executionContextId }) => {
    if (name !== binding) return;
    const deliverer = deliverers.get(executionContextId);
    const reply = (message: LayerMessage) => void deliver(deliverer, codec.encode(message));
    const refuse: Sender["refuse"] = (id, channel, error) =>
      reply(["failure", id, `${remoteErrorPrefix(channel)}${error}`, refusalOf(error)]);
    receive(codec.decode(payload) as PageMessage, {
      contextId: executionContextId,
      refuse,
      answer(id, channel, answer) {
        try {
          reply(["answer", id, answer]);
        } catch (error) {
          // Some values can't be sent, for example circular ones.
          refuse(id, channel, error);
        }
      },
    });
  });

  /** If the document no longer exists, delivery ends without an error. */
  async function deliver(deliverer: string | undefined, text: string): Promise<void> {
    if (deliverer === undefined) return;
    lastMessageId += 1;
    const messageId = lastMessageId;
    const underWay: Promise<void>[] = [];
    let gone = false;
    for (let start = 0; start < text.length && !gone; ) {
      const end = pieceEnd(text, start);
      const piece = [messageId, text.slice(start, end), end === text.length];
      const arrival = session.send("Runtime.callFunctionOn", {
        objectId: deliverer,
        functionDeclaration: "function (...piece) { this(...piece); }",
        arguments: piece.map((value) => ({ value })),
      });
      underWay.push(
        arrival.then(
          () => {},
          () => {
            gone = true;
          },
        ),
      );
      if (underWay.length === PIECES_UNDER_WAY) await underWay.shift();
      start = end;
    }
    await Promise.all(underWay);
  }

  let longPushes = 0;
  let lastPush = Promise.resolve();
  return {
    push(message) {
      const text = codec.encode(message);
      const deliverer = topDeliverer;
      if (longPushes === 0 && text.length <= PIECE_LENGTH) {
        void deliver(deliverer, text);
        return;
      }
      longPushes += 1;
      lastPush = lastPush
        .then(() => deliver(deliverer, text))
        .finally(() => {
          longPushes -= 1;
        });
    },
  };
}

/** Never splits a surrogate pair, because the browser would replace both halves. */
function pieceEnd(text: string, start: number): number {
  const end = start + PIECE_LENGTH;
  if (end >= text.length) return text.length;
  const last = text.charCodeAt(end - 1);
  return last >= 0xd800 && last <= 0xdbff ? end - 1 : end;
}
