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

/** By task id: what went with a dispatch, the proof that a return answers it, and how it was screened. */
export type EvidenceLinks = Omit<WendrelLinksDocument, "version">;

export const NO_EVIDENCE_LINKS: EvidenceLinks = {
  injectionLinks: {},
  signalLinks: {},
  dispatchVerdicts: {},
};

/** The evidence links of one board. Every board has a TASK-0001, so none shares them. */
export interface EvidenceKeeper {
  links(): EvidenceLinks;
  /** Reads the board's copy, once. */
  load(): void;
  recordVerdict(taskId: string, verdict: DispatchVerdict): void;
  /** `lastReturn` was there before the dispatch, and answers nothing. */
  recordDispatch(taskId: string, link: WendrelDispatchLink, lastReturn: string | undefined): void;
  /** Binds new returns to their dispatches. One that fails is tried again the next time. */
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
  /** Injections whose return is being bound. */
  const inFlight = new Set<string>();
  const returnsBefore = new Map<string, string>();

  function change(changes: Partial<EvidenceLinks>): void {
    links = { ...links, ...changes };
    isSaved = false;
    saveSoon();
    onChange(links);
  }

  /** Never before the board's own copy was read: it would be lost. */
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

/** Tells one return from another. Nothing for what no agent returned. */
export function returnWatermark(signal: SignalRecord | null): string | undefined {
  if (!signal || isConsoleSignal(signal)) return undefined;
  return signal.report?.trim() || signal.verdict?.trim() ? signalWatermark(signal) : undefined;
}

/** Its hash is what the service signs, so not a character of it may change. */
function signalWatermark({ action, verdict, next, report }: SignalRecord): string {
  return JSON.stringify({
    action: action ?? "",
    verdict: verdict?.trim() ?? "",
    next: next?.trim() ?? "",
    report: report?.trim() ?? "",
  });
}
