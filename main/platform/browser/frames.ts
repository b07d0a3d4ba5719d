import type { ProtocolSession } from "./protocol.js";

export interface Frames {
  isTop(frameId: string): boolean;
  /** The address of the top frame, including the hash. */
  topAddress(): string;
  /**
   * The current address of the frame to which a script context belongs. Undefined when the frame no
   * longer exists.
   */
  addressOf(contextId: number): string | undefined;
}

/**
 * Tracks the real address of every frame. Requests are accepted or refused by this address, never
 * by what a page says about itself.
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
      // A frame that hasn't navigated yet shows an empty document.
      return frameId && (addresses.get(frameId) ?? "about:blank");
    },
  };
}
