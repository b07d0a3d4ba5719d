import type {
  DispatchVerdict,
  WendrelDispatchLink,
  WendrelLinksDocument,
} from "../../common/board/evidenceLinks.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { sha256Hex } from "../lib/sha256.js";
import { isConsoleSignal } from "./agentReturn.js";
import type { PacketRecord, SignalRecord } from "./packetRecord.js";
import { bindSignalResponse } from "./wendrelClient.js";

/**
 * Three lists by task id: what was sent with a dispatch, the proof that a return answers it, and
 * the result of the text check.
 */
export type EvidenceLinks = Omit<WendrelLinksDocument, "version">;

export const NO_EVIDENCE_LINKS: EvidenceLinks = {
  injectionLinks: {},
  signalLinks: {},
  dispatchVerdicts: {},
};

/**
 * The evidence links of one board. They are kept apart because every board has its own TASK-0001.
 */
export interface EvidenceKeeper {
  links(): EvidenceLinks;
  /** Reads the links stored with the board. Later calls do nothing. */
  load(): void;
  recordVerdict(taskId: string, verdict: DispatchVerdict): void;
  /**
   * `lastReturn` identifies the return that existed before the dispatch, so that it isn't taken for
   * the answer.
   */
  recordDispatch(taskId: string, link: WendrelDispatchLink, lastReturn: string | undefined): void;
  /** Links new returns to their dispatches. If that fails, the next call tries again. */
  bindReturns(packets: readonly PacketRecord[]): void;
}

type LinksBridge = Pick<TavrinBridge, "loadWendrelLinks" | "saveWendrelLinks">;

const SAVE_AFTER_MS = 500;

export function createEvidenceKeeper(
  bridge: LinksBridge,
  folderPath: string,
  onChange: (links: EvidenceLinks) => void,
  bind = bindSignalResponse,
): EvidenceKeeper {
  let links = NO_EVIDENCE_LINKS;
  let loading: "no" | "now" | "done" = "no";
  let isSaved = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const bound = new Set<string>();
  /** The dispatches whose return is being linked now. */
  const inFlight = new Set<string>();
  const returnsBefore = new Map<string, string>();

  function change(changes: Partial<EvidenceLinks>): void {
    links = { ...links, ...changes };
    isSaved = false;
    saveSoon();
    onChange(links);
  }

  /**
   * Waits until the board's stored links were read, because saving earlier would overwrite them.
   */
  function saveSoon(): void {
    if (loading !== "done" || isSaved) return;
    clearTimeout(timer);
    timer = setTimeout(save, SAVE_AFTER_MS);
  }

  function save(): void {
    isSaved = true;
    bridge.saveWendrelLinks(folderPath, { version: 2, ...links }).catch(() => undefined);
  }

  async function load(): Promise<void> {
    loading = "now";
    const stored = await bridge.loadWendrelLinks(folderPath).catch((error: unknown) => {
      console.warn(`[wendrel] links sidecar load failed: ${errorMessageOf(error)}`);
      return null;
    });
    loading = "done";
    if (stored) {
      for (const taskId of Object.keys(stored.signalLinks)) bound.add(taskId);
      links = {
        injectionLinks: { ...stored.injectionLinks, ...links.injectionLinks },
        signalLinks: { ...stored.signalLinks, ...links.signalLinks },
        dispatchVerdicts: { ...stored.dispatchVerdicts, ...links.dispatchVerdicts },
      };
      onChange(links);
    }
    saveSoon();
  }

  async function bindReturn(taskId: string, signal: SignalRecord, injectionId: string) {
    inFlight.add(injectionId);
    const watermark = signalWatermark(signal);
    const link = await bind({
      originalInjectionId: injectionId,
      responseHash: await sha256Hex(watermark),
      responseRecordedAt: signal.at ?? undefined,
    });
    inFlight.delete(injectionId);
    if (!link || links.injectionLinks[taskId]?.injectionId !== injectionId) return;
    bound.add(taskId);
    returnsBefore.delete(taskId);
    change({ signalLinks: { ...links.signalLinks, [taskId]: link } });
  }

  globalThis.addEventListener?.("beforeunload", () => {
    if (loading === "done" && !isSaved) save();
  });

  return {
    links: () => links,
    load() {
      if (loading === "no") void load();
    },
    recordVerdict(taskId, verdict) {
      change({ dispatchVerdicts: { ...links.dispatchVerdicts, [taskId]: verdict } });
    },
    recordDispatch(taskId, link, lastReturn) {
      bound.delete(taskId);
      if (lastReturn === undefined) returnsBefore.delete(taskId);
      else returnsBefore.set(taskId, lastReturn);
      const { [taskId]: _, ...signalLinks } = links.signalLinks;
      change({ injectionLinks: { ...links.injectionLinks, [taskId]: link }, signalLinks });
    },
    bindReturns(packets) {
      for (const { id, lastSignal } of packets) {
        const injection = links.injectionLinks[id];
        if (!injection || bound.has(id) || inFlight.has(injection.injectionId)) continue;
        const watermark = returnWatermark(lastSignal);
        if (!lastSignal || watermark === undefined || watermark === returnsBefore.get(id)) continue;
        void bindReturn(id, lastSignal, injection.injectionId);
      }
    },
  };
}

/** A text that identifies a return. Undefined for a signal that isn't an agent's return. */
export function returnWatermark(signal: SignalRecord | null): string | undefined {
  if (!signal || isConsoleSignal(signal)) return undefined;
  return signal.report?.trim() || signal.verdict?.trim() ? signalWatermark(signal) : undefined;
}

/** The service signs the hash of this text, so its format must never change. */
function signalWatermark({ action, verdict, next, report }: SignalRecord): string {
  return JSON.stringify({
    action: action ?? "",
    verdict: verdict?.trim() ?? "",
    next: next?.trim() ?? "",
    report: report?.trim() ?? "",
  });
}
