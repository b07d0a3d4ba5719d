import { useMemo } from "react";
import { useKeyedBridgeRead } from "../../lib/useKeyedBridgeRead.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import type { ChainRecordRow } from "../../record/chainRecordRow.js";
import {
  buildProjectChainFeed,
  type ChainedProject,
  type ProjectChainStats,
  projectChainStats,
} from "./projectChainFeed.js";

interface ProjectChain {
  /** Newest first. Null until the list is ready. */
  records: readonly ChainRecordRow[] | null;
  stats: ProjectChainStats | undefined;
  /** The list couldn't be built, and there is no earlier one to show. */
  hasFailed: boolean;
}

/**
 * The project's linked list. It is built again when its data changes; until then, the last one
 * stays.
 */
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
