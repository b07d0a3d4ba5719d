/**
 * Where the page's requests reach their subjects. Each subject has one module here that answers
 * its channels, and stands in the list of `allHandlers.ts`:
 *
 *     // main/shell/handlers/sourceHandlers.ts
 *     export function sourceHandlers(shell: Shell): RequestHandlers {
 *       return {
 *         "board:scanSource": (_request, input) => scanSource(readScanInput(input)),
 *         "board:makeRepository": (_request, { path }) => makeRepository(path),
 *       };
 *     }
 *
 * The types come from `common/bridge.ts`: put the answer's type there in place of `unknown`.
 * Payloads are `unknown` and the handler's to check, except on the channels of `PAYLOAD_SCHEMAS`,
 * where the one payload arrives checked and typed. An absent argument is `undefined`, never null.
 * What a handler throws reaches the page as the error's message, so it is a sentence for the
 * operator. The sender guard stands before all of them.
 */
import {
  type ChannelAnswer,
  MESSAGE_CHANNELS,
  type MessageChannel,
  REQUEST_CHANNELS,
  type RequestChannel,
} from "../../../common/bridge.js";
import type { ChannelListener, ChannelRequest, Channels } from "../../platform/desktop.js";
import { type CheckedPayloads, PAYLOAD_SCHEMAS, validatedHandle } from "../ipcValidation.js";

type Answer<C extends RequestChannel> = ChannelAnswer<C> | Promise<ChannelAnswer<C>>;
type CheckedChannel = keyof CheckedPayloads;

type CheckedHandlers = {
  [C in CheckedChannel]?: (request: ChannelRequest, payload: CheckedPayloads[C]) => Answer<C>;
};
type PlainHandlers = {
  [C in Exclude<RequestChannel, CheckedChannel>]?: (
    request: ChannelRequest,
    ...payloads: unknown[]
  ) => Answer<C>;
};

export interface RequestHandlers extends CheckedHandlers, PlainHandlers {}

export type MessageListeners = { [C in MessageChannel]?: ChannelListener };

export const NOT_PART_YET = "This isn't part of Ostrand yet. Nothing was changed.";

/** Registers every channel of the bridge. One without a handler refuses with `NOT_PART_YET`. */
export function registerRequestChannels(
  registry: Pick<Channels, "handle">,
  subjects: readonly RequestHandlers[],
): void {
  const handlers: RequestHandlers = {};
  for (const subject of subjects) {
    for (const channel of Object.keys(subject)) {
      if (Object.hasOwn(handlers, channel)) throw new Error(`Two handlers answer '${channel}'.`);
    }
    Object.assign(handlers, subject);
  }
  for (const channel of REQUEST_CHANNELS) {
    if (isChecked(channel)) registerChecked(registry, channel, handlers);
    else registry.handle(channel, handlers[channel] ?? refuse);
  }
}

/** A message has no answer, so one without a listener leaves its trace in the log only. */
export function registerMessageChannels(
  registry: Pick<Channels, "listen">,
  listeners: MessageListeners,
): void {
  for (const channel of MESSAGE_CHANNELS) {
    const ignore = () => console.warn(`ipc: nothing listens to '${channel}' yet`);
    registry.listen(channel, listeners[channel] ?? ignore);
  }
}

function registerChecked<C extends CheckedChannel>(
  registry: Pick<Channels, "handle">,
  channel: C,
  handlers: CheckedHandlers,
): void {
  const handler = handlers[channel];
  if (handler) validatedHandle(registry, channel, PAYLOAD_SCHEMAS[channel], handler);
  else registry.handle(channel, refuse);
}

function isChecked(channel: RequestChannel): channel is CheckedChannel {
  return Object.hasOwn(PAYLOAD_SCHEMAS, channel);
}

function refuse(): never {
  throw new Error(NOT_PART_YET);
}
