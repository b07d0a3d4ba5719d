import type {
  MissionAudit,
  MissionEventType,
  MissionLine,
  MissionResponse,
  MissionTransmission,
  ReplayedMission,
  SynthesizedResponse,
} from "../../common/authority/missions.js";
import {
  type JsonObject,
  type JsonValue,
  membersOf,
  objectsIn,
  textsIn,
} from "../../common/lib/json.js";

/**
 * Combines the lines of a log into one mission. Null when no line says which project it belongs to.
 */
export function replayMission(events: readonly MissionLine[]): ReplayedMission | null {
  const init = events.find(({ type }) => type === "mission_init");
  if (!init) return null;
  const transmissions = new Map<string, Folded>();
  for (const event of events) {
    const transmissionId = textOf(event.transmissionId);
    const known = transmissions.get(transmissionId);
    if (event.type === "mission_init") continue;
    if (event.type === "broadcast") {
      if (!known) transmissions.set(transmissionId, beginTransmission(event));
    } else if (known) {
      effectOf(event.type)?.(known, event);
    } else {
      console.warn(`[missionStore] event for unknown transmission ${transmissionId}`);
    }
  }
  return {
    id: textOf(init.missionId),
    name: textOf(init.name),
    tenantId: textOf(init.tenantId),
    projectId: textOf(init.projectId),
    ...(typeof init.taskId === "string" && { taskId: init.taskId }),
    chainHead: textOf(init.chainHead),
    transmissions: [...transmissions.values()].map(endTransmission),
  };
}

/**
 * Agents and other programs choose these keys, so they are kept in maps and not as members of an
 * object.
 */
interface Folded {
  transmission: MissionTransmission;
  responses: Map<string, MissionResponse>;
  audits: Map<string, MissionAudit>;
}

function beginTransmission(event: MissionLine): Folded {
  const { hash, recordCount, scope, isPlaceholder } = membersOf(event.bundle);
  return {
    transmission: {
      id: textOf(event.transmissionId),
      kind: "broadcast",
      text: textOf(event.text),
      targets: textsIn(event.targets),
      bundle: {
        hash: textOf(hash),
        recordCount: numberOf(recordCount) ?? 0,
        scope: textOf(scope),
        isPlaceholder: isPlaceholder === true,
      },
      responses: {},
      dispatchedAt: textOf(event.dispatchedAt),
      from: textOf(event.from),
      dispatchStatus: "queued",
    },
    responses: new Map(),
    audits: new Map(),
  };
}

function endTransmission({ transmission, responses, audits }: Folded): MissionTransmission {
  return {
    ...transmission,
    responses: Object.fromEntries(responses),
    ...(audits.size > 0 && { audits: Object.fromEntries(audits) }),
  };
}

type Effect = (folded: Folded, event: MissionLine) => void;

function effectOf(type: MissionLine["type"]): Effect | undefined {
  return typeof type === "string" && Object.hasOwn(EFFECTS, type) ? EFFECTS[type] : undefined;
}

const EFFECTS: Readonly<Partial<Record<MissionEventType, Effect>>> = {
  response({ responses }, event) {
    const agent = textOf(event.agent);
    const ctxUtilization = numberOf(event.ctxUtilization);
    responses.set(agent, {
      id: textOf(event.responseId),
      agent,
      state: "responded",
      body: textOf(event.body),
      findings: objectsIn(event.findings),
      ...(ctxUtilization !== undefined && { ctxUtilization }),
      respondedAt: textOf(event.respondedAt),
    });
  },
  synth_attach({ transmission }, event) {
    transmission.synthesized = synthesizedOf(membersOf(event.synthesized));
    transmission.synthStatus = "ready";
    delete transmission.synthError;
  },
  dispatch_status({ transmission }, event) {
    transmission.dispatchStatus = textOf(event.status);
    if (event.status === "failed") transmission.dispatchError = textOf(event.error);
    else delete transmission.dispatchError;
  },
  synth_status({ transmission }, event) {
    transmission.synthStatus = textOf(event.status);
    const hasFailed = event.status === "failed" || event.status === "auth_missing";
    if (hasFailed) transmission.synthError = textOf(event.error);
    else delete transmission.synthError;
  },
  operator_action({ transmission }, event) {
    const id = textOf(event.actionId);
    transmission.actions ??= [];
    if (transmission.actions.some((action) => action.id === id)) return;
    const [label, actor, at] = [event.label, event.actor, event.at].map(textOf);
    transmission.actions.push({ id, label: label ?? "", actor: actor ?? "", at: at ?? "" });
  },
  audit_invoked({ audits }, event) {
    const id = textOf(event.auditId);
    audits.set(id, {
      id,
      auditorAgent: textOf(event.auditorAgent),
      targetAgent: textOf(event.targetAgent),
      sourceResponseId: textOf(event.sourceResponseId),
      invokedAt: textOf(event.at),
      state: "invoked",
    });
  },
  audit_completed: endAudit((event) => ({
    state: "completed",
    completedAt: textOf(event.at),
    outcome: textOf(event.outcome),
    findingsCount: numberOf(event.findingsCount),
    escalatedCount: numberOf(event.escalatedCount),
  })),
  audit_failed: endAudit((event) => ({
    state: "failed",
    failedAt: textOf(event.at),
    error: textOf(event.error),
    errorMessage: textOf(event.message),
  })),
  audit_skipped: endAudit((event) => ({
    state: "skipped",
    skippedAt: textOf(event.at),
    reason: textOf(event.reason),
    dailyUsed: numberOf(event.dailyUsed),
    dailyLimit: numberOf(event.dailyLimit),
    missionUsed: numberOf(event.missionUsed),
    missionLimit: numberOf(event.missionLimit),
  })),
};

/** The line that began the audit may be missing. */
function endAudit(
  endOf: (event: MissionLine) => Pick<MissionAudit, "state"> & Partial<MissionAudit>,
): Effect {
  return ({ audits }, event) => {
    const id = textOf(event.auditId);
    const unknown = "(unknown)";
    const known = audits.get(id) ?? {
      id,
      auditorAgent: unknown,
      targetAgent: unknown,
      sourceResponseId: unknown,
      invokedAt: textOf(event.at),
    };
    audits.set(id, { ...known, ...endOf(event) });
  };
}

function synthesizedOf(value: JsonObject): SynthesizedResponse {
  const overall = numberOf(membersOf(value.score).overall);
  return {
    id: textOf(value.id),
    body: textOf(value.body),
    respondedAt: textOf(value.respondedAt),
    ...(overall !== undefined && { score: { overall } }),
    findings: Array.isArray(value.findings) ? value.findings : [],
  };
}

function textOf(value: JsonValue | undefined): string {
  return typeof value === "string" ? value : "";
}

function numberOf(value: JsonValue | undefined): number | undefined {
  return typeof value === "number" ? value : undefined;
}
