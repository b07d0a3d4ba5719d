/*
 * Rebuilds the state of a mission by applying the events of its log in order. A mission_init gives
 * the name and project, a broadcast opens a transmission, and later events find that transmission
 * by its id and change it through a table of effects keyed by event type. Responses and audits
 * gather in maps during the pass and become plain objects at its end. The order of the lines
 * matters: an event that comes before its broadcast is dropped with a warning.
 */
import type {
  MissionAudit,
  MissionEventType,
  MissionLine,
  MissionResponse,
  MissionTransmission,
  ReplayedMission,
  SynthesizedResponse,
} from "../../common/authority/missions.js";
import { isProjectId } from "../../common/board/canon.js";
import {
  type JsonObject,
  type JsonValue,
  membersOf,
  objectsIn,
  textOrEmpty,
  textsIn,
} from "../../common/lib/json.js";

/**
 * Combines the lines of a log into one mission. Null when no line says which project it belongs to.
 * The id is that of the log's file, whatever its lines say.
 */
export function replayMission(id: string, events: readonly MissionLine[]): ReplayedMission | null {
  // The first mission_init counts, wherever it stands in the log. Later ones are skipped in the
  // loop.
  const init = events.find(({ type }) => type === "mission_init");
  if (!init || !isProjectId(init.projectId)) return null;
  const transmissions = new Map<string, Folded>();
  for (const event of events) {
    const transmissionId = textOrEmpty(event.transmissionId);
    const known = transmissions.get(transmissionId);
    if (event.type === "mission_init") continue;
    if (event.type === "broadcast") {
      // A repeated broadcast is ignored, because starting again would lose the responses and
      // audits gathered so far.
      if (!known) transmissions.set(transmissionId, beginTransmission(event));
    } else if (known) {
      // A type without an effect is passed over silently, so a log with unfamiliar events can
      // still be replayed.
      effectOf(event.type)?.(known, event);
    } else {
      console.warn(`[missionStore] event for unknown transmission ${transmissionId}`);
    }
  }
  return {
    id,
    name: textOrEmpty(init.name),
    tenantId: textOrEmpty(init.tenantId),
    projectId: init.projectId,
    ...(typeof init.taskId === "string" && { taskId: init.taskId }),
    chainHead: textOrEmpty(init.chainHead),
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

/**
 * The empty `responses` member only completes the type. The real ones gather in the map, and
 * endTransmission puts them in its place.
 */
function beginTransmission(event: MissionLine): Folded {
  const { hash, recordCount, scope, isPlaceholder } = membersOf(event.bundle);
  return {
    transmission: {
      id: textOrEmpty(event.transmissionId),
      kind: "broadcast",
      text: textOrEmpty(event.text),
      targets: textsIn(event.targets),
      bundle: {
        hash: textOrEmpty(hash),
        recordCount: numberOf(recordCount) ?? 0,
        scope: textOrEmpty(scope),
        isPlaceholder: isPlaceholder === true,
      },
      responses: {},
      dispatchedAt: textOrEmpty(event.dispatchedAt),
      from: textOrEmpty(event.from),
      dispatchStatus: "queued",
    },
    responses: new Map(),
    audits: new Map(),
  };
}

/**
 * Object.fromEntries defines own members, so even an agent called `__proto__` becomes an ordinary
 * key. Assigning to that key would change the prototype instead.
 */
function endTransmission({ transmission, responses, audits }: Folded): MissionTransmission {
  return {
    ...transmission,
    responses: Object.fromEntries(responses),
    ...(audits.size > 0 && { audits: Object.fromEntries(audits) }),
  };
}

type Effect = (folded: Folded, event: MissionLine) => void;

function effectOf(type: MissionLine["type"]): Effect | undefined {
  // The type comes from the log. Without hasOwn, a type such as "toString" would find a function
  // inherited from Object.prototype.
  return typeof type === "string" && Object.hasOwn(EFFECTS, type) ? EFFECTS[type] : undefined;
}

const EFFECTS: Readonly<Partial<Record<MissionEventType, Effect>>> = {
  response({ responses }, event) {
    const agent = textOrEmpty(event.agent);
    const ctxUtilization = numberOf(event.ctxUtilization);
    // An agent has one response per transmission, and a later one replaces the earlier.
    responses.set(agent, {
      id: textOrEmpty(event.responseId),
      agent,
      state: "responded",
      body: textOrEmpty(event.body),
      findings: objectsIn(event.findings),
      ...(ctxUtilization !== undefined && { ctxUtilization }),
      respondedAt: textOrEmpty(event.respondedAt),
    });
  },
  synth_attach({ transmission }, event) {
    transmission.synthesized = synthesizedOf(membersOf(event.synthesized));
    transmission.synthStatus = "ready";
    // A response that arrives after a failed attempt must not be shown with the old error.
    delete transmission.synthError;
  },
  dispatch_status({ transmission }, event) {
    transmission.dispatchStatus = textOrEmpty(event.status);
    // The error lasts only as long as the status: "failed" sets it, and the next other status
    // removes it.
    if (event.status === "failed") transmission.dispatchError = textOrEmpty(event.error);
    else delete transmission.dispatchError;
  },
  synth_status({ transmission }, event) {
    transmission.synthStatus = textOrEmpty(event.status);
    // Both of these states carry an error to show, and any other status clears it.
    const hasFailed = event.status === "failed" || event.status === "auth_missing";
    if (hasFailed) transmission.synthError = textOrEmpty(event.error);
    else delete transmission.synthError;
  },
  operator_action({ transmission }, event) {
    const id = textOrEmpty(event.actionId);
    transmission.actions ??= [];
    // Unlike with responses, the first action with an id stays and repeats are dropped.
    if (transmission.actions.some((action) => action.id === id)) return;
    // The array has three elements, so the fallbacks in the next line never apply. They are there
    // for the compiler.
    const [label, actor, at] = [event.label, event.actor, event.at].map(textOrEmpty);
    transmission.actions.push({ id, label: label ?? "", actor: actor ?? "", at: at ?? "" });
  },
  audit_invoked({ audits }, event) {
    const id = textOrEmpty(event.auditId);
    // Starting an audit again under the same id replaces the whole entry, including any end it had
    // reached.
    audits.set(id, {
      id,
      auditorAgent: textOrEmpty(event.auditorAgent),
      targetAgent: textOrEmpty(event.targetAgent),
      sourceResponseId: textOrEmpty(event.sourceResponseId),
      invokedAt: textOrEmpty(event.at),
      state: "invoked",
    });
  },
  audit_completed: endAudit((event) => ({
    state: "completed",
    completedAt: textOrEmpty(event.at),
    outcome: textOrEmpty(event.outcome),
    findingsCount: numberOf(event.findingsCount),
    escalatedCount: numberOf(event.escalatedCount),
  })),
  audit_failed: endAudit((event) => ({
    state: "failed",
    failedAt: textOrEmpty(event.at),
    error: textOrEmpty(event.error),
    errorMessage: textOrEmpty(event.message),
  })),
  audit_skipped: endAudit((event) => ({
    state: "skipped",
    skippedAt: textOrEmpty(event.at),
    reason: textOrEmpty(event.reason),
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
  // The end is spread last, so its state replaces "invoked" while the names from the beginning
  // stay. If the beginning is missing, the time of the end also stands in for `invokedAt`.
  return ({ audits }, event) => {
    const id = textOrEmpty(event.auditId);
    const unknown = "(unknown)";
    const known = audits.get(id) ?? {
      id,
      auditorAgent: unknown,
      targetAgent: unknown,
      sourceResponseId: unknown,
      invokedAt: textOrEmpty(event.at),
    };
    audits.set(id, { ...known, ...endOf(event) });
  };
}

function synthesizedOf(value: JsonObject): SynthesizedResponse {
  // A score without a numeric `overall` is left out entirely, while an overall of 0 is kept.
  const overall = numberOf(membersOf(value.score).overall);
  return {
    id: textOrEmpty(value.id),
    body: textOrEmpty(value.body),
    respondedAt: textOrEmpty(value.respondedAt),
    ...(overall !== undefined && { score: { overall } }),
    findings: Array.isArray(value.findings) ? value.findings : [],
  };
}

/**
 * Nothing is converted: the text "5" gives undefined, not 5.
 */
function numberOf(value: JsonValue | undefined): number | undefined {
  return typeof value === "number" ? value : undefined;
}
