import { useMemo } from "react";
import { useKeyedBridgeRead } from "../../lib/useKeyedBridgeRead.js";
import type { ChainRecordRow } from "../../record/recordRow.js";
import type { ProjectRecord } from "../project/projectRecord.js";
import {
  buildProjectChainFeed,
  type ChainedProject,
  type ProjectChainStats,
  projectChainStats,
} from "./projectChainFeed.js";

interface ProjectChain {
  /** Newest first. Null: not built yet. */
  records: readonly ChainRecordRow[] | null;
  stats: ProjectChainStats | undefined;
  /** There is nothing to show, and there won't be. */
  hasFailed: boolean;
}

/** The project's record list, made anew when something in it changes. Until then the last one stays. */
export function useProjectChain({ id, title, chat, preview }: ProjectRecord): ProjectChain {
  const chained = useMemo(() => ({ id, title, chat, preview }), [id, title, chat, preview]);
  const { value: records, error } = useKeyedBridgeRead(chained, buildOrTell, {
    identity: ({ id }) => id,
  });
  const stats = useMemo(() => records && projectChainStats(records), [records]);
  return { records, stats: stats ?? undefined, hasFailed: error !== null && !records };
}

async function buildOrTell(project: ChainedProject): Promise<ChainRecordRow[]> {
  try {
    return await buildProjectChainFeed(project);
  } catch (error) {
    console.warn("[useProjectChain] chain reconstruction failed", error);
    throw error;
  }
}
