/*
 * Connects channel names with the functions that answer them. A request goes to the one handler of
 * its channel and comes back as a message with the same id, so that the sender can match the two.
 * A sent message goes to the listeners of its channel in the order they were added, and gets no
 * answer.
 */
import { remoteErrorPrefix } from "../../../common/bridge.js";
import type { ChannelHandler, ChannelListener, ChannelRequest, Channels } from "../desktop.js";
import type { LayerMessage } from "./pageScript.js";

export interface ChannelRegistry {
  channels: Channels;
  /** Always answers: with what the handler gave, or with why there is none. */
  request(
    id: number,
    channel: string,
    payloads: unknown[],
    request: ChannelRequest,
  ): Promise<LayerMessage>;
  send(channel: string, payloads: unknown[], request: ChannelRequest): void;
}

export function createChannelRegistry(): ChannelRegistry {
  const handlers = new Map<string, ChannelHandler>();
  const listeners = new Map<string, ChannelListener[]>();
  return {
    channels: {
      handle(channel, handler) {
        if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
        handlers.set(channel, handler);
      },
      listen(channel, listener) {
        // Builds a new array instead of appending, so a listener added while `send` walks the old
        // one first hears the next message.
        listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      },
    },
    async request(id, channel, payloads, request) {
      try {
        const handler = handlers.get(channel);
        if (!handler) throw new Error(`No handler is registered for "${channel}".`);
        // The `await` has to stay inside the `try`, so that a rejected promise also becomes a
        // failure message.
        return ["answer", id, await handler(request, ...payloads)];
      } catch (error) {
        return ["failure", id, `${remoteErrorPrefix(channel)}${error}`];
      }
    },
    send(channel, payloads, request) {
      for (const listener of listeners.get(channel) ?? []) listener(request, ...payloads);
    },
  };
}
