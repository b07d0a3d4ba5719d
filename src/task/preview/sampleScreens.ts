/*
 * Turns the invented data of a sample project into one common screen shape, whatever kind of
 * sample it is. `sampleScreenOf` finds the kind, prepares the chain values as text and hands both
 * to the matching builder. The builders are pure functions that format numbers and choose tones,
 * so the component that shows a screen needs no knowledge of the kinds. Chain head and record
 * count come from the stats passed in; the other values come from the sample data or are fixed
 * texts.
 */
import type { Tone } from "../../components/ui/tone.js";
import { SEVERITIES, type Severity } from "../../project/artifact.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import type { ProjectChainStats } from "../proof/projectChainFeed.js";
import {
  type SampleAudit,
  type SampleBroadcast,
  type SampleBuild,
  type SampleEvent,
  type SampleEvidence,
  type SampleKpi,
  type SampleMaintain,
  type SampleTake,
  samplePreviewOf,
} from "../proof/sampleData.js";
import { previewSlug } from "./previewLabels.js";

/** An invented screen as plain data, so that one component can show all of them. */
export interface SampleScreen {
  address: string;
  title: string;
  /**
   * Exactly three, which the tuple type enforces on each builder.
   */
  facts: readonly [string, string, string];
  tiles: readonly SampleKpi[];
  /**
   * Empty for the build screen, which has facts and tiles only.
   */
  cards: readonly SampleCard[];
}

/**
 * A titled list of entries, with an optional note. Of the builders, only the audit screen sets
 * one, for a disagreement.
 */
interface SampleCard {
  heading: string;
  entries: readonly SampleEntry[];
  note?: { title: string; text: string };
}

/**
 * Only the title is required. Builders leave out what a kind lacks, as the evidence screen does
 * with badge and text.
 */
export interface SampleEntry {
  badge?: { text: string; tone: Tone };
  title: string;
  /** Shown beside the title, less prominently. */
  meta?: string;
  text?: string;
}

/**
 * Chain values already formatted for display, with placeholders filled in, so builders needn't
 * handle missing stats.
 */
interface Chain {
  head: string;
  records: string;
}

/**
 * The `.invalid` ending is reserved and never resolves, so the address can't lead to a real site.
 */
const HOST = "sample.ostrand.invalid";

/** Undefined if the project isn't a sample. */
export function sampleScreenOf(
  project: Pick<ProjectRecord, "id" | "preview">,
  stats: Pick<ProjectChainStats, "chainHead" | "totalRecords"> | undefined,
): SampleScreen | undefined {
  // Whether a screen results depends on the project alone, not on the stats. A caller can
  // therefore pass undefined stats just to ask whether the project is a sample.
  const { build, audit, broadcast, maintain, evidence } = samplePreviewOf(project);
  // Tests `stats` itself, not the number, so a chain with no records shows "0" and the dash is
  // kept for stats that aren't there yet. The head shows dots in that case, and also when the
  // stats have no head.
  const chain = {
    head: stats?.chainHead ?? "····",
    records: stats ? String(stats.totalRecords) : "—",
  };
  // The first kind present wins, so the order decides if the data ever holds more than one.
  if (build) return buildScreen(build, project, chain);
  if (audit) return auditScreen(audit, project, chain);
  if (broadcast) return broadcastScreen(broadcast, project, chain);
  if (maintain) return maintainScreen(maintain, project, chain);
  return evidence && evidenceScreen(evidence, project, chain);
}

type Project = Pick<ProjectRecord, "id">;

/**
 * Shared by the audit, broadcast, maintain and evidence screens. The build screen fills the head
 * into a tile of its own data instead.
 */
function headTile({ head }: Chain): SampleKpi {
  return { label: "CHAIN_HEAD", value: head, sub: "sample chain head", tone: "neutral" };
}

/**
 * Always shows two decimals, so 0.9 reads "0.90".
 */
function trustTile(score: number): SampleKpi {
  return {
    label: "TRUST_SCORE",
    value: score.toFixed(2),
    sub: "cross-agent confidence",
    tone: "warn",
  };
}

/**
 * Takes its tiles from the sample data. Only the value of the tile labelled CHAIN_HEAD is replaced
 * by the chain's head, while its other fields stay, so renaming that label in the data would leave
 * the invented value on screen.
 */
function buildScreen({ status, kpis }: SampleBuild, project: Project, chain: Chain): SampleScreen {
  // These defaults apply to undefined only, so a count of 0 active fields still shows as 0.
  const { hipaa = "—", chainBound, fieldsActive = "—" } = status;
  return {
    address: `${previewSlug(project)}.${HOST} / patient/new`,
    title: "PATIENT_INTAKE",
    facts: [
      `⚊ HIPAA: ${hipaa}`,
      `⌬ CHAIN: ${chainBound ? "BOUND" : "—"}`,
      `⊡ FIELDS: ${fieldsActive} ACTIVE`,
    ],
    tiles: kpis.map((kpi) => (kpi.label === "CHAIN_HEAD" ? { ...kpi, value: chain.head } : kpi)),
    cards: [],
  };
}

const SEVERITY_BADGES: Readonly<Record<Severity, Tone>> = {
  P0: "alarm",
  P1: "pending",
  P2: "verified",
  P3: "neutral",
};

/**
 * Builds the findings card and, only if there is a disagreement, a second card with the takes on
 * it. The data holds at most one disagreement, which is why its tile shows just "1" or "0".
 */
function auditScreen(audit: SampleAudit, { id }: Project, chain: Chain): SampleScreen {
  const { commit, agentsActive, tolvenaScore, findings, disagreement } = audit;
  // Counts the first three severities only, while the tile's value counts all findings. Two
  // findings of the first severity and one of the fourth give "3" above a breakdown that adds up
  // to 2.
  const counts = SEVERITIES.slice(0, 3).map(
    (severity) =>
      `${findings.filter((finding) => finding.severity === severity).length} ${severity}`,
  );
  return {
    address: `${HOST} / audits / ${id}`,
    title: "AUDIT_REPORT",
    facts: [
      `⚊ COMMIT: ${commit}`,
      `⌬ CHAIN: ${chain.records} RECORDS`,
      `⊡ AGENTS: ${agentsActive} ACTIVE`,
    ],
    tiles: [
      trustTile(tolvenaScore),
      { label: "FINDINGS", value: `${findings.length}`, sub: counts.join(" · "), tone: "warn" },
      {
        label: "DISAGREEMENTS",
        value: disagreement ? "1" : "0",
        sub: "cross-agent splits",
        tone: "warn",
      },
      headTile(chain),
    ],
    cards: [
      {
        heading: "FINDINGS",
        entries: findings.map(({ severity, title, agent, ref, score }) => ({
          badge: { text: severity, tone: SEVERITY_BADGES[severity] },
          title,
          meta: `${agent} · ${ref}`,
          text: `confidence ${score.toFixed(2)}`,
        })),
      },
      ...(disagreement
        ? [
            {
              heading: `DISAGREEMENT · ${disagreement.findingRef}`,
              entries: disagreement.takes.map(takeEntry),
              note: {
                title: "Chain receipt",
                text: "This disagreement is recorded on the proof chain — open the Proof record tab to inspect the linked hashes.",
              },
            },
          ]
        : []),
    ],
  };
}

/**
 * Used for the takes of both a disagreement and a broadcast round. Only a disagreeing take gets a
 * badge; for the others the spread of `false` adds no key.
 */
function takeEntry({ agent, latency, stance, body, tolvenDims: dims }: SampleTake): SampleEntry {
  // Stays undefined without dims and is then filtered out, so no empty second line remains. With
  // 0.9 and 0.75 the line reads "align=0.90" and "cite=0.75".
  const scores =
    dims && `Trust dims: align=${dims.alignment.toFixed(2)}  cite=${dims.citation.toFixed(2)}`;
  return {
    title: `${agent} · ${latency}`,
    ...(stance === "disagree" && { badge: { text: "DISAGREE", tone: "pending" } }),
    text: [body, scores].filter(Boolean).join("\n"),
  };
}

function broadcastScreen(round: SampleBroadcast, { id }: Project, chain: Chain): SampleScreen {
  const { roundCurrent, roundTotal, agentCount, tolvenaScore, takes } = round;
  // Counts come from the takes themselves, but the "of N agents" texts use `agentCount`. The
  // sample data has to keep the two in step.
  const count = (stance: SampleTake["stance"]) =>
    takes.filter((take) => take.stance === stance).length;
  // Kept in a variable because value, subtitle and tone of one tile depend on it and must agree.
  const disagreed = count("disagree");
  return {
    address: `${HOST} / broadcasts / ${id}`,
    title: `BROADCAST_ROUND_${roundCurrent}`,
    facts: [
      `⚊ ROUND: ${roundCurrent} / ${roundTotal}`,
      `⌬ CHAIN: ${chain.records} RECORDS`,
      `⊡ AGENTS: ${agentCount} OF ${agentCount}`,
    ],
    tiles: [
      trustTile(tolvenaScore),
      { label: "AGREED", value: `${count("agree")}`, sub: `of ${agentCount} agents`, tone: "ok" },
      {
        label: "DISAGREED",
        value: `${disagreed}`,
        sub: disagreed > 0 ? "flagged drift" : "no splits",
        tone: disagreed > 0 ? "warn" : "ok",
      },
      headTile(chain),
    ],
    cards: [{ heading: "TAKES", entries: takes.map(takeEntry) }],
  };
}

const EVENT_TONES: Readonly<Record<SampleEvent["severity"], Tone>> = {
  info: "verified",
  warn: "pending",
  alert: "alarm",
};

/**
 * Shows system health from the sample's uptime, open alerts and recent events. The incident tile
 * takes the time of the first event in the list, so the order of the events matters; with no
 * events it shows a dash.
 */
function maintainScreen(system: SampleMaintain, { id }: Project, chain: Chain): SampleScreen {
  const { alertsOpen, recentEvents } = system;
  // One decimal, so 99 reads "99.0%". The fact line and the tile share this text and can't differ.
  const uptime = `${system.uptimePct.toFixed(1)}%`;
  return {
    address: `${HOST} / maintain / ${id}`,
    title: "HEALTH_WATCH",
    facts: [`⚊ UPTIME: ${uptime}`, "⌬ CHAIN: ACTIVE", `⊡ ALERTS: ${alertsOpen} OPEN`],
    tiles: [
      { label: "UPTIME_30D", value: uptime, sub: "rolling window", tone: "ok" },
      {
        label: "ALERTS_OPEN",
        value: `${alertsOpen}`,
        sub: "awaiting operator",
        tone: alertsOpen > 0 ? "warn" : "ok",
      },
      {
        label: "LAST_INCIDENT",
        value: recentEvents[0]?.at ?? "—",
        sub: "auto-resolved",
        tone: "warn",
      },
      headTile(chain),
    ],
    cards: [
      {
        heading: "RECENT_EVENTS",
        entries: recentEvents.map(({ at, severity, title, detail }) => ({
          badge: { text: severity, tone: EVENT_TONES[severity] },
          title,
          meta: at,
          text: detail,
        })),
      },
    ],
  };
}

/**
 * Lists the artifacts of a pack as a manifest. The number of artifacts is counted from the list,
 * but `totalBytes` is shown as given and not summed from the entries, so a change to the artifacts
 * in the data needs a matching total.
 */
function evidenceScreen(pack: SampleEvidence, { id }: Project, chain: Chain): SampleScreen {
  const { format, packName, totalBytes, artifacts } = pack;
  return {
    address: `${HOST} / evidence / ${id}`,
    title: "EVIDENCE_PACK",
    facts: [`⚊ FORMAT: ${format}`, `⌬ HEAD: ${chain.head}`, `⊡ ARTIFACTS: ${artifacts.length}`],
    tiles: [
      { label: "ARTIFACTS", value: `${artifacts.length}`, sub: "in manifest", tone: "ok" },
      { label: "TOTAL_BYTES", value: totalBytes, sub: "compressed", tone: "ok" },
      headTile(chain),
      { label: "SIGNATURE", value: "PENDING", sub: "HSM Q3", tone: "warn" },
    ],
    cards: [
      {
        heading: `MANIFEST · ${packName}`,
        entries: artifacts.map(({ name, bytes, kind }) => ({
          title: name,
          meta: `${bytes} · ${kind}`,
        })),
      },
    ],
  };
}
