/** Counts the completed audits of each day, in one small file per day. */
import { mkdir } from "node:fs/promises";
import path from "node:path";
import type { AgentAuditResult, AuditUsage } from "../../../common/hosted/audits.js";
import { isJsonObject, membersOf, parseJson } from "../../../common/lib/json.js";
import { createKeyedQueue } from "../../../common/lib/keyedQueue.js";
import { readBytes, writeFileAtomic } from "../../platform/wholeFiles.js";

/** Audits themselves aren't audited. */
export const MAX_AUDIT_DEPTH = 1;
export const DAILY_AUTO_AUDIT_LIMIT = 25;
/** Per day. */
export const MAX_AUDITS_PER_MISSION = 5;

interface AuditUsageState {
  date: string;
  dailyUsed: number;
  perMission: Map<string, number>;
}

/** Prevents audits that run in parallel from overwriting each other's count. */
const counts = createKeyedQueue();

/** A file that can't be read counts as empty, so that it doesn't prevent an audit. */
export async function readUsageState(folder: string, nowIso: string): Promise<AuditUsageState> {
  const date = dayOf(nowIso);
  const bytes = await readBytes(usageFile(folder, nowIso)).catch(() => undefined);
  const stored = membersOf(parseJson(bytes?.toString("utf8") ?? ""));
  if (stored.date !== date) return { date, dailyUsed: 0, perMission: new Map() };
  const { dailyUsed, perMission } = stored;
  const missions = Object.entries(isJsonObject(perMission) ? perMission : {}).flatMap(
    ([mission, used]) => (typeof used === "number" ? [[mission, used] as const] : []),
  );
  return {
    date,
    dailyUsed: typeof dailyUsed === "number" ? dailyUsed : 0,
    perMission: new Map(missions),
  };
}

/**
 * Writes the counts back unchanged. This shows in advance that an audit can be counted, before it
 * is paid for.
 */
export function proveUsageWritable(folder: string, nowIso: string): Promise<void> {
  return counts.run(folder, async () => {
    await writeUsage(folder, nowIso, await readUsageState(folder, nowIso));
  });
}

export function incrementUsage(folder: string, missionId: string, nowIso: string): Promise<void> {
  return counts.run(folder, async () => {
    const state = await readUsageState(folder, nowIso);
    state.dailyUsed += 1;
    state.perMission.set(missionId, (state.perMission.get(missionId) ?? 0) + 1);
    await writeUsage(folder, nowIso, state);
  });
}

async function writeUsage(folder: string, nowIso: string, state: AuditUsageState): Promise<void> {
  await mkdir(folder, { recursive: true });
  const { perMission, ...day } = state;
  const content = { ...day, perMission: Object.fromEntries(perMission) };
  await writeFileAtomic(usageFile(folder, nowIso), JSON.stringify(content, null, 2));
}

type CapReason = Extract<AgentAuditResult, { kind: "skipped" }>["reason"];

/** The first limit that is reached. */
export function checkCaps(
  { dailyUsed, perMission }: AuditUsageState,
  missionId: string,
  depth: number,
): CapReason | undefined {
  if (depth >= MAX_AUDIT_DEPTH) return "depth_limit";
  if (dailyUsed >= DAILY_AUTO_AUDIT_LIMIT) return "daily_limit";
  if ((perMission.get(missionId) ?? 0) >= MAX_AUDITS_PER_MISSION) return "mission_limit";
  return undefined;
}

export function usageSnapshot(state: AuditUsageState, missionId: string): AuditUsage {
  return {
    date: state.date,
    dailyUsed: state.dailyUsed,
    dailyLimit: DAILY_AUTO_AUDIT_LIMIT,
    missionUsed: state.perMission.get(missionId) ?? 0,
    missionLimit: MAX_AUDITS_PER_MISSION,
  };
}

function usageFile(folder: string, nowIso: string): string {
  return path.join(folder, `autoAuditUsage-${dayOf(nowIso)}.json`);
}

function dayOf(iso: string): string {
  return iso.slice(0, 10);
}
