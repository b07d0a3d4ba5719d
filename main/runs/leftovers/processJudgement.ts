/*
 * Gives each process of an inventory a class with its evidence and a sentence that explains it.
 * Indexes by id, by parent and by recorded run are built once from the whole table, and then each
 * process goes through the same ordered checks, where the first that applies decides. Processes
 * that no check settles are tested for signs of abandonment. Nothing is ended here. The samples
 * should be a complete table, because a parent that is absent from it counts as gone.
 */
import { addTo } from "../../../common/lib/groups.js";
import type {
  ProcessEvidence,
  ProcessJudgement,
  ProcessSample,
  ProtectedBy,
} from "../../../common/runs/leftovers.js";
import { ancestorPids } from "../../platform/processTable.js";
import { attributeOwnChild, type OwnChild } from "./ownChildren.js";
import type { ProcessInventory } from "./processInventory.js";

/**
 * Judges every process in the table. Reasons to protect a process are checked first, and a value
 * that can't be read never counts against it.
 */

interface JudgementContext {
  selfPid: number;
  /**
   * At most one record is used for each id. If several have the same one, the last counts.
   */
  ownChildren: readonly OwnChild[];
  /**
   * In milliseconds. It should be the time at which the samples were taken, since idle hours are
   * measured up to it.
   */
  now: number;
  idleHoursThreshold?: number;
}

const IDLE_HOURS = 6;
/**
 * Up to and including this much CPU time, a process counts as never having worked.
 */
const CPU_FLOOR_SECONDS = 0.01;

/**
 * Names must be in lower case, because the name is converted before the lookup. They have no
 * ".exe", as `Get-Process` leaves it out.
 */
const SYSTEM_CRITICAL_NAMES: ReadonlySet<string> = new Set([
  ...["system", "system idle process", "secure system", "registry", "memory compression", "smss"],
  ...["csrss", "wininit", "winlogon", "services", "lsass", "lsaiso", "svchost", "dwm", "explorer"],
  ...["fontdrvhost", "runtimebroker", "sihost", "ctfmon", "audiodg", "wudfhost"],
  ...["launchd", "kernel_task", "init", "systemd", "kthreadd"],
]);

/**
 * The companion's tool server is recognised by its module, because different programs can run it.
 */
const MCP_RAIL_MARKERS = ["tavrin.mcp", "tavrin-cli", "tavrin.cli"];

type Verdict = Pick<ProcessJudgement, "class" | "runId" | "protectedBy" | "evidence" | "summary">;

/**
 * The order of the checks matters. This process, its ancestors and system processes are spared
 * before any record of a run is considered, so even a matching record can't turn them into
 * leftovers.
 */
export function classifyProcesses(
  { samples }: Pick<ProcessInventory, "samples">,
  context: JudgementContext,
): ProcessJudgement[] {
  const { selfPid } = context;
  const byPid = new Map(samples.map((sample) => [sample.pid, sample]));
  const children = buildChildIndex(samples);
  const ancestors = ancestorPids(samples, selfPid);
  const ownRecords = new Map(context.ownChildren.map((record) => [record.pid, record]));

  const judge = (sample: ProcessSample): Verdict => {
    const { pid, name } = sample;
    const shown = `pid ${pid} (${name})`;
    // The texts name at most three children but give the full count.
    const live = children.get(pid) ?? [];
    const names = live
      .slice(0, 3)
      .map((child) => `${child.name}(${child.pid})`)
      .join(", ");

    if (pid === selfPid) return spared("self", "this Ostrand process");
    if (ancestors.has(pid)) {
      return spared("ancestor-of-self", `${shown} is an ancestor of this Ostrand process`);
    }
    // The ids are tested as well as the names, so these processes are spared even if their name
    // came back empty.
    if (pid === 0 || pid === 4 || SYSTEM_CRITICAL_NAMES.has(name.toLowerCase())) {
      return spared("system-critical", `${name} is a system-critical process`);
    }

    // A record found by id alone proves nothing, since the id may have been given to another
    // process. `attributeOwnChild` decides that.
    const own = ownRecords.get(pid);
    const attribution = own && attributeOwnChild(own, sample);
    // The process is a leftover even if it has descendants, which are ended together with it.
    if (own && attribution?.ours && !own.ownerLives) {
      return leftover(shown, own, attribution.evidence, live.length, names);
    }
    // Comes after the check for leftovers, because otherwise a leftover run with children would be
    // protected by them.
    if (live.length > 0) {
      return spared(
        "has-live-children",
        `${shown} is the parent of ${live.length} live process(es): ${names}`,
      );
    }
    if (subtreeServesMcpRail(pid, children, byPid)) {
      return spared("mcp-rail", `${shown} serves the MCP rail`);
    }
    // The id is enough here, without proof that the process is the recorded one. In doubt, it is
    // spared.
    if (own?.ownerLives) {
      return spared(
        "live-corvane-child",
        `pid ${pid} is run ${own.runId}, owned by live Ostrand instance ${own.ownerPid}`,
      );
    }
    // Returns before the parent is looked at, so a missing parent alone doesn't make such a
    // process an orphan. One readable value is enough to go on.
    if (sample.startedAt === null && sample.cpuSeconds === null) {
      return {
        class: "insufficient-evidence",
        protectedBy: "evidence-unreadable",
        evidence: [],
        summary: `${shown}: start time and CPU time are both unreadable on this host, so no verdict is offered`,
      };
    }

    const evidence = abandonmentEvidence(sample, byPid, context);
    // A single piece of evidence is enough for an orphan, and all that were found go into the
    // summary.
    if (evidence.length === 0) {
      return { class: "foreign-active", evidence, summary: `${shown} shows no orphan evidence` };
    }
    const details = evidence.map(({ detail }) => detail).join("; ");
    return { class: "foreign-orphan", evidence, summary: `${shown} — ${details}` };
  };

  return samples.map((sample) => {
    // The command line is left out of the judgement. Where it proves a run, the evidence quotes at
    // most its first 200 characters.
    const { commandLine: _, ...facts } = sample;
    return { ...facts, ...judge(sample) };
  });
}

function leftover(
  shown: string,
  { runId, ownerPid }: OwnChild,
  proof: readonly ProcessEvidence[],
  childCount: number,
  childNames: string,
): Verdict {
  // The proof is copied into a new list, because it may be the record's own, which the later
  // `push` would change.
  const evidence: ProcessEvidence[] = [
    ...proof,
    {
      kind: "owner-instance-gone",
      detail: `its owning Ostrand instance (pid ${ownerPid}) is no longer running`,
    },
  ];
  const children = `${childCount} live child process(es)`;
  if (childCount > 0) {
    const detail = `it has ${children}: ${childNames} — reclaiming it stops them with it`;
    evidence.push({ kind: "live-children", detail });
  }
  const ending = childCount > 0 ? `, with ${children}` : "";
  return {
    class: "corvane-orphan",
    runId,
    evidence,
    summary: `${shown} is an Ostrand run child (${runId}) whose owning instance ${ownerPid} is gone${ending}`,
  };
}

function spared(protectedBy: ProtectedBy, summary: string): Verdict {
  return { class: "protected", protectedBy, evidence: [], summary };
}

/** Each test is independent. Values that can't be read are no evidence. */
function abandonmentEvidence(
  { ppid, startedAt, cpuSeconds, handles }: ProcessSample,
  byPid: ReadonlyMap<number, ProcessSample>,
  { now, idleHoursThreshold = IDLE_HOURS }: JudgementContext,
): ProcessEvidence[] {
  const evidence: ProcessEvidence[] = [];
  // An unknown parent or the id 0 is no evidence. Any other id must be absent from the whole
  // table, not just from the children index.
  if (ppid !== null && ppid !== 0 && !byPid.has(ppid)) {
    const detail = `parent pid ${ppid} is not among the ${byPid.size} live processes`;
    evidence.push({ kind: "parent-gone", detail });
  }
  // Without a start time this is NaN, and neither test applies.
  const hours = (now - Date.parse(startedAt ?? "")) / 3_600_000;
  // Written as a negation so that NaN returns here too. With `hours < idleHoursThreshold`, a
  // process without a start time would go on to the tests below.
  if (!(hours >= idleHoursThreshold)) return evidence;
  if (cpuSeconds !== null && cpuSeconds <= CPU_FLOOR_SECONDS) {
    const detail = `started ${startedAt}, ${cpuSeconds.toFixed(2)}s CPU accumulated in ${hours.toFixed(1)} hours`;
    evidence.push({ kind: "no-cpu-since-start", detail });
  }
  // Only a count that was read as 0 qualifies. Null, as on Linux and macOS, doesn't.
  if (handles === 0) {
    const detail = `zero open handles, idle ${hours.toFixed(1)} hours`;
    evidence.push({ kind: "idle-handles", detail });
  }
  return evidence;
}

type ChildIndex = ReadonlyMap<number, ProcessSample[]>;

/**
 * The running children of each process. If the relation can't be verified, the parent is protected.
 */
function buildChildIndex(samples: readonly ProcessSample[]): ChildIndex {
  const byPid = new Map(samples.map((sample) => [sample.pid, sample]));
  const children = new Map<number, ProcessSample[]>();
  for (const sample of samples) {
    const parent = sample.ppid === null ? undefined : byPid.get(sample.ppid);
    // A process listed as its own parent would otherwise count as its own living child and be
    // protected by it.
    if (!parent || parent.pid === sample.pid) continue;
    // The child is older than its parent, whose id must have belonged to another process before.
    if (Date.parse(sample.startedAt ?? "") < Date.parse(parent.startedAt ?? "")) continue;
    // Children with the same start time get here, and so do those where either time is unreadable,
    // because a comparison with NaN is false. In both cases the parent keeps its protection.
    addTo(children, parent.pid, sample);
  }
  return children;
}

function subtreeServesMcpRail(
  pid: number,
  children: ChildIndex,
  byPid: ReadonlyMap<number, ProcessSample>,
): boolean {
  // Reused ids can make processes look like each other's ancestors. Remembering the visited ones
  // keeps the walk from running forever.
  const seen = new Set<number>();
  const open = [pid];
  // Compared with undefined, because the id 0 is valid and would end a plain truth test too early.
  for (let current = open.pop(); current !== undefined; current = open.pop()) {
    if (seen.has(current)) continue;
    seen.add(current);
    // An unreadable command line becomes empty text, which contains no marker. The markers are in
    // lower case to match the conversion.
    const commandLine = byPid.get(current)?.commandLine?.toLowerCase() ?? "";
    if (MCP_RAIL_MARKERS.some((marker) => commandLine.includes(marker))) return true;
    open.push(...(children.get(current) ?? []).map((child) => child.pid));
  }
  return false;
}
