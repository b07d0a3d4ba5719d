import type { ProtocolSession } from "./protocol.js";

export interface Frames {
  isTop(frameId: string): boolean;
  /** The address of the top frame, hash route included. */
  topAddress(): string;
  /** The address that the frame of a script context has now; absent when the frame is gone. */
  addressOf(contextId: number): string | undefined;
}

/**
 * Knows which address every frame of a page really shows: the sender of a request is judged by
 * that, never by what a page says about itself.
 */
export function trackFrames(session: ProtocolSession, topFrameId: string): Frames {
  const addresses = new Map<string, string>();
  const frameOfContext = new Map<number, string>();

  session.on("Page.frameNavigated", ({ frame }) => {
    addresses.set(frame.id, frame.url + (frame.urlFragment ?? ""));
  });
  session.on("Page.navigatedWithinDocument", ({ frameId, url }) => addresses.set(frameId, url));
  session.on("Page.frameDetached", ({ frameId }) => addresses.delete(frameId));
  session.on("Runtime.executionContextsCleared", () => frameOfContext.clear());
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) =>
    frameOfContext.delete(executionContextId),
  );
  session.on("Runtime.executionContextCreated", ({ context }) => {
    const frameId = context.auxData?.frameId;
    if (typeof frameId === "string") frameOfContext.set(context.id, frameId);
  });

  return {
    isTop: (frameId) => frameId === topFrameId,
    topAddress: () => addresses.get(topFrameId) ?? "",
    addressOf(contextId) {
      const frameId = frameOfContext.get(contextId);
      // A frame that went nowhere yet shows the empty document it began with.
      return frameId && (addresses.get(frameId) ?? "about:blank");
    },
  };
}
