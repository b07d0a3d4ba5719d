/**
 * A small log of errors in this page. It stays on this computer, and the operator can copy it. The
 * functions here are called while something else is already failing, so they never throw.
 */
import { isJsonObject, parseJson } from "../../common/lib/json.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { readStored, writeStored } from "./storedValues.js";

const STORAGE_KEY = "corvane.runtime.diagnostics.v1";
const MAX_EVENTS = 80;

export interface DiagnosticEvent {
  at: string;
  type: string;
  detail?: unknown;
}

export function appendDiagnosticEvent(type: string, detail?: unknown): void {
  const copy = copyDiagnosticDetail(detail);
  const event: DiagnosticEvent = {
    at: new Date().toISOString(),
    type,
    ...(copy !== undefined && { detail: copy }),
  };
  const events = [...readDiagnosticEvents(), event].slice(-MAX_EVENTS);
  writeStored(STORAGE_KEY, JSON.stringify(events));
}

/** Oldest first. */
export function readDiagnosticEvents(): DiagnosticEvent[] {
  const stored: unknown = parseJson(readStored(STORAGE_KEY) ?? "");
  return Array.isArray(stored) ? stored.filter(isDiagnosticEvent) : [];
}

export function clearDiagnosticEvents(): void {
  writeStored(STORAGE_KEY, null);
}

/**
 * Returns a copy, so that the caller can change its object afterwards without changing the log. The
 * operator may paste the log into a report, so it holds no secrets.
 */
function copyDiagnosticDetail(detail: unknown): unknown {
  if (!detail) return undefined;
  try {
    return withoutSecrets<unknown>(JSON.parse(JSON.stringify(detail)));
  } catch {
    return { unserializable: true };
  }
}

function isDiagnosticEvent(value: unknown): value is DiagnosticEvent {
  return isJsonObject(value) && typeof value.at === "string" && typeof value.type === "string";
}
