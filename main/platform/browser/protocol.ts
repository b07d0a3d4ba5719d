import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** A connection to the browser itself or to one page, for sending commands and receiving events. */
export interface ProtocolSession {
  send<Method extends keyof Commands>(
    method: Method,
    ...params: Commands[Method]["paramsType"]
  ): Promise<Commands[Method]["returnType"]>;
  on<Name extends keyof Events>(
    event: Name,
    listener: (...params: Events[Name]) => void,
  ): () => void;
}

export interface ProtocolConnection extends ProtocolSession {
  /** The connection to a page, by the id that the browser returned for it. */
  session(sessionId: string): ProtocolSession;
}

/** The browser refused a command, or ended without answering it. */
class ProtocolError extends Error {
  override name = "ProtocolError";
}

type Message = {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
};

type Listener = (params: unknown) => void;

interface Party {
  session: ProtocolSession;
  hear(method: string, params: unknown): void;
}

/**
 * Speaks the browser's debugging protocol over a pair of pipes: JSON messages, each followed by a
 * zero byte.
 */
export function connectProtocol(input: Writable, output: Readable): ProtocolConnection {
  const waiting = new Map<
    number,
    { sessionId: string; resolve(result: unknown): void; reject(error: Error): void }
  >();
  const parties = new Map<string, Party>();
  let lastId = 0;
  let closed = false;

  function createParty(sessionId: string): Party {
    const listeners = new Map<string, Set<Listener>>();
    const send = (method: string, params: unknown = {}) =>
      new Promise<unknown>((resolve, reject) => {
        if (closed) return reject(new ProtocolError(`${method}: the browser has ended.`));
        lastId += 1;
        waiting.set(lastId, { sessionId, resolve, reject });
        const address = sessionId === "" ? {} : { sessionId };
        input.write(`${JSON.stringify({ id: lastId, method, params, ...address })}\0`);
      });
    const on = (event: string, listener: Listener) => {
      const added = listeners.get(event) ?? new Set();
      listeners.set(event, added.add(listener));
      return () => added.delete(listener);
    };
    return {
      // The type table of the protocol defines the arguments and result of each method.
      session: { send, on } as ProtocolSession,
      hear(method, params) {
        for (const listener of [...(listeners.get(method) ?? [])]) {
          try {
            listener(params);
          } catch (error) {
            // The error is thrown later, so that the following messages are still processed.
            queueMicrotask(() => {
              throw error;
            });
          }
        }
      },
    };
  }

  function party(sessionId: string): Party {
    const known = parties.get(sessionId);
    if (known) return known;
    const created = createParty(sessionId);
    parties.set(sessionId, created);
    return created;
  }

  function forget(sessionId: string): void {
    parties.delete(sessionId);
    for (const [id, command] of waiting) {
      if (command.sessionId !== sessionId) continue;
      waiting.delete(id);
      command.reject(new ProtocolError("The page is gone."));
    }
  }

  function receive(message: Message): void {
    if (message.id !== undefined) {
      const command = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) command?.reject(new ProtocolError(message.error.message));
      else command?.resolve(message.result);
    } else if (message.method !== undefined) {
      parties.get(message.sessionId ?? "")?.hear(message.method, message.params);
    }
  }

  const close = () => {
    if (closed) return;
    closed = true;
    for (const command of waiting.values()) {
      command.reject(new ProtocolError("The browser has ended."));
    }
    waiting.clear();
  };
  readMessages(output, (text) => receive(JSON.parse(text)));
  output.on("close", close);
  output.on("error", close);
  // Writing to a browser that is shutting down fails. `close` then informs all waiting callers.
  input.on("error", close);

  const browser = party("").session;
  browser.on("Target.detachedFromTarget", ({ sessionId }) => forget(sessionId));
  return { ...browser, session: (sessionId) => party(sessionId).session };
}

/** Long messages arrive in many chunks. They are joined only once, when the last one is there. */
function readMessages(output: Readable, receive: (text: string) => void): void {
  let chunks: Buffer[] = [];
  output.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      chunks.push(chunk.subarray(start, end));
      const text = Buffer.concat(chunks).toString("utf8");
      chunks = [];
      start = end + 1;
      receive(text);
    }
    if (start < chunk.length) chunks.push(chunk.subarray(start));
  });
}
