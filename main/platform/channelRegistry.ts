/*
 * Connects code that offers a channel with code that calls it by name. A channel has at most one
 * handler, whose answer `request` returns, and any number of listeners, which `send` calls without
 * an answer. The two are kept apart, so one name can have both.
 */
import type { ChannelHandler, ChannelListener, ChannelRequest, Channels } from "./desktop.js";

/** The registered handlers, and a function to call them. */
export interface ChannelRegistry {
  channels: Channels;
  /** The handler's answer. Rejects with the handler's error, or when the channel has no handler. */
  request(channel: string, request: ChannelRequest, payloads: unknown[]): Promise<unknown>;
  send(channel: string, request: ChannelRequest, payloads: unknown[]): void;
  handledChannels(): string[];
}

export function createChannelRegistry(): ChannelRegistry {
  const handlers = new Map<string, ChannelHandler>();
  const listeners = new Map<string, ChannelListener[]>();
  return {
    channels: {
      handle(channel, handler) {
        // Without this, a second handler would silently replace the first.
        if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
        handlers.set(channel, handler);
      },
      listen(channel, listener) {
        // A new array leaves a running `send` alone: a listener added meanwhile is first called by
        // the next one.
        listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      },
    },
    async request(channel, request, payloads) {
      const handler = handlers.get(channel);
      // Inside an async function, this reaches the caller as a rejected promise.
      if (!handler) throw new Error(`No handler is registered for "${channel}".`);
      return handler(request, ...payloads);
    },
    send(channel, request, payloads) {
      // Listeners run in the order they were added, and a channel without any is no error.
      for (const listener of listeners.get(channel) ?? []) listener(request, ...payloads);
    },
    handledChannels: () => [...handlers.keys()],
  };
}
