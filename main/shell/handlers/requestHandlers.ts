/**
 * Where the page's requests reach their subjects. To add one, give it a row in
 * `common/bridge.ts`, and its channel a handler in the module of its subject:
 *
 *     // main/shell/handlers/sourceHandlers.ts
 *     export function sourceHandlers(shell: Shell) {
 *       return {
 *         "board:scanSource": (_request, input) => scanSource(readScanInput(input)),
 *         "board:makeRepository": (_request, { path }) => makeRepository(path),
 *       } satisfies RequestHandlers;
 *     }
 *
 * A channel that is misspelt or has no handler doesn't compile. A new module adds its line to
 * `allHandlers.ts`.
 *
 * Payloads are `unknown` and the handler's to check, except on the channels of `PAYLOAD_SCHEMAS`,
 * where the one payload arrives checked and typed. An absent argument is `undefined`, never null.
 * What a handler throws reaches the page as the error's message, so it is a sentence for the
 * operator. The sender guard stands before all of them.
 */
import {
  type ChannelAnswers,
  type MessageChannel,
  REQUESTS,
  type RequestChannel,
} from "../../../common/bridge.js";
import type { ChannelListener, ChannelRequest, Channels } from "../../platform/desktop.js";
import { type CheckedPayloads, PAYLOAD_SCHEMAS, validatedHandle } from "../ipcValidation.js";

type Answer<C extends RequestChannel> = ChannelAnswers[C] | Promise<ChannelAnswers[C]>;
type CheckedChannel = keyof CheckedPayloads;

type CheckedHandlers = {
  [C in CheckedChannel]: (request: ChannelRequest, payload: CheckedPayloads[C]) => Answer<C>;
};
type PlainHandlers = {
  [C in Exclude<RequestChannel, CheckedChannel>]: (
    request: ChannelRequest,
    ...payloads: unknown[]
  ) => Answer<C>;
};

export interface AllRequestHandlers extends CheckedHandlers, PlainHandlers {}

/** The handlers of one subject. */
export interface RequestHandlers extends Partial<AllRequestHandlers> {}

export type MessageListeners = { [C in MessageChannel]: ChannelListener };

export function registerRequestChannels(
  registry: Pick<Channels, "handle">,
  handlers: RequestHandlers,
): void {
  for (const [channel] of Object.values(REQUESTS)) {
    if (isChecked(channel)) registerChecked(registry, channel, handlers);
    else if (handlers[channel]) registry.handle(channel, handlers[channel]);
  }
}

export function registerMessageChannels(
  registry: Pick<Channels, "listen">,
  listeners: MessageListeners,
): void {
  for (const [channel, listener] of Object.entries(listeners)) registry.listen(channel, listener);
}

function registerChecked<C extends CheckedChannel>(
  registry: Pick<Channels, "handle">,
  channel: C,
  handlers: Partial<CheckedHandlers>,
): void {
  const handler = handlers[channel];
  if (handler) validatedHandle(registry, channel, PAYLOAD_SCHEMAS[channel], handler);
}

function isChecked(channel: RequestChannel): channel is CheckedChannel {
  return Object.hasOwn(PAYLOAD_SCHEMAS, channel);
}
