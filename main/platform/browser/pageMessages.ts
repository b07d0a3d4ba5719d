import { remoteErrorPrefix } from "../../../common/bridge.js";
import { refusalOf } from "../../../common/lib/refusals.js";
import { createMessageCodec } from "./messageCodec.js";
import type { LayerMessage, PageMessage } from "./pageScript.js";
import type { ProtocolSession } from "./protocol.js";

/** A document that sent something: a request is answered to it, or to nobody. */
export interface Sender {
  contextId: number;
  answer(id: number, channel: string, answer: unknown): void;
  refuse(id: number, channel: string, error: unknown): void;
}

interface PageMessages {
  /** Sends to the document that the window shows now. Pushes arrive in order. */
  push(message: LayerMessage): void;
}

/**
 * Long messages go in pieces of this many characters, so that others find room between them. A few
 * are under way at once: while the page takes one, the browser can read the next.
 */
const PIECE_LENGTH = 128 * 1024;
const PIECES_UNDER_WAY = 3;

const codec = createMessageCodec();

/** The layer's end of the messages between it and the script that `pageScript` puts into a page. */
export function createPageMessages(
  session: ProtocolSession,
  { binding, mark }: { binding: string; mark: string },
  receive: (message: PageMessage, sender: Sender) => void,
): PageMessages {
  /** By context: the page's `deliver`, as the browser names it. */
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
    // The top document's script runs before that of any frame in it.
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
          // Some values can't be sent: a circle, for example.
          refuse(id, channel, error);
        }
      },
    });
  });

  /** A document that is gone ends the delivery quietly. */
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

/** Never between the two halves of one character: the browser would replace both. */
function pieceEnd(text: string, start: number): number {
  const end = start + PIECE_LENGTH;
  if (end >= text.length) return text.length;
  const last = text.charCodeAt(end - 1);
  return last >= 0xd800 && last <= 0xdbff ? end - 1 : end;
}
