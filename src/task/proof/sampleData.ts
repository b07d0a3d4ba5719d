/*
 * Reads the loosely typed `preview` of a project and hands on only those parts whose whole shape
 * is right. For each part there is an interface and a matching checker built from small type
 * checks, so code that gets a part can use its required fields without testing them again.
 * `samplePreviewOf` runs the checkers independently of each other, so one broken part doesn't take
 * the others with it.
 */
import { isText } from "../../../common/lib/json.js";
import {
  either,
  isFlag,
  isNumber,
  listOf,
  objectOf,
  oneOf,
  optional,
} from "../../../common/lib/typeChecks.js";
import { SEVERITIES, type Severity } from "../../project/artifact.js";
import type { ProjectRecord } from "../../project/projectRecord.js";

/** The data from which a sample project's preview is made. */
interface SamplePreview {
  build?: SampleBuild;
  audit?: SampleAudit;
  broadcast?: SampleBroadcast;
  maintain?: SampleMaintain;
  evidence?: SampleEvidence;
}

export interface SampleBuild {
  appName: string;
  /**
   * `fieldsActive` may be a number or ready-made text; the checker accepts both.
   */
  status: { hipaa?: string; chainBound: boolean; fieldsActive?: number | string };
  kpis: readonly SampleKpi[];
}

export interface SampleKpi {
  label: string;
  value: string;
  sub?: string;
  tone: "ok" | "warn" | "neutral";
}

export interface SampleAudit {
  commit: string;
  agentsActive: number;
  tolvenaScore: number;
  findings: readonly SampleFinding[];
  /**
   * `findingRef` is only checked to be text, not to match the `ref` of a finding, so don't rely on
   * finding one by it.
   */
  disagreement?: { findingRef: string; takes: readonly SampleTake[] };
}

interface SampleFinding {
  severity: Severity;
  title: string;
  agent: string;
  ref: string;
  score: number;
}

export interface SampleTake {
  agent: string;
  latency: string;
  stance: "agree" | "disagree" | "neutral";
  body: string;
  /**
   * In a broadcast, `alignment` becomes the score of the take's row. The takes of an audit's
   * disagreement get no score from it.
   */
  tolvenDims?: { alignment: number; citation: number };
}

export interface SampleBroadcast {
  roundCurrent: number;
  roundTotal: number;
  agentCount: number;
  tolvenaScore: number;
  takes: readonly SampleTake[];
}

export interface SampleMaintain {
  systemName: string;
  uptimePct: number;
  alertsOpen: number;
  recentEvents: readonly SampleEvent[];
}

export interface SampleEvent {
  /**
   * Free text as far as the check goes. It is shown as it stands and isn't parsed as a time.
   */
  at: string;
  /**
   * An "alert" becomes an "audit" row in the chain; the other two become "signal" rows.
   */
  severity: "info" | "warn" | "alert";
  title: string;
  detail: string;
}

export interface SampleEvidence {
  format: string;
  packName: string;
  /**
   * Text that already has its unit, such as "1 KB", so it can't be summed.
   */
  totalBytes: string;
  artifacts: readonly { name: string; bytes: string; kind: string }[];
}

/** Incomplete parts are left out. */
export function samplePreviewOf({ preview }: Pick<ProjectRecord, "preview">): SamplePreview {
  // A part that fails its check spreads `false`, which adds nothing: its key is absent from the
  // result, not present with an undefined value.
  const { build, audit, broadcast, maintain, evidence } = preview;
  return {
    ...(isBuild(build) && { build }),
    ...(isAudit(audit) && { audit }),
    ...(isBroadcast(broadcast) && { broadcast }),
    ...(isMaintain(maintain) && { maintain }),
    ...(isEvidence(evidence) && { evidence }),
  };
}

/**
 * Must stay above `isAudit` and `isBroadcast`, which read this constant while the module loads.
 */
const isTakes = listOf(
  objectOf<SampleTake>({
    agent: isText,
    latency: isText,
    stance: oneOf("agree", "disagree", "neutral"),
    body: isText,
    tolvenDims: optional(objectOf({ alignment: isNumber, citation: isNumber })),
  }),
);

const isBuild = objectOf<SampleBuild>({
  appName: isText,
  status: objectOf<SampleBuild["status"]>({
    hipaa: optional(isText),
    chainBound: isFlag,
    fieldsActive: optional(either(isNumber, isText)),
  }),
  kpis: listOf(
    objectOf<SampleKpi>({
      label: isText,
      value: isText,
      sub: optional(isText),
      tone: oneOf("ok", "warn", "neutral"),
    }),
  ),
});

/**
 * The checks reach all the way down, so a single malformed finding or take rejects the entire
 * audit. A missing `disagreement` is fine, but a malformed one isn't.
 */
const isAudit = objectOf<SampleAudit>({
  commit: isText,
  agentsActive: isNumber,
  tolvenaScore: isNumber,
  findings: listOf(
    objectOf<SampleFinding>({
      severity: oneOf(...SEVERITIES),
      title: isText,
      agent: isText,
      ref: isText,
      score: isNumber,
    }),
  ),
  disagreement: optional(objectOf({ findingRef: isText, takes: isTakes })),
});

const isBroadcast = objectOf<SampleBroadcast>({
  roundCurrent: isNumber,
  roundTotal: isNumber,
  agentCount: isNumber,
  tolvenaScore: isNumber,
  takes: isTakes,
});

const isMaintain = objectOf<SampleMaintain>({
  systemName: isText,
  uptimePct: isNumber,
  alertsOpen: isNumber,
  recentEvents: listOf(
    objectOf<SampleEvent>({
      at: isText,
      severity: oneOf("info", "warn", "alert"),
      title: isText,
      detail: isText,
    }),
  ),
});

const isEvidence = objectOf<SampleEvidence>({
  format: isText,
  packName: isText,
  totalBytes: isText,
  artifacts: listOf(objectOf({ name: isText, bytes: isText, kind: isText })),
});
