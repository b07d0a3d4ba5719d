/**
 * A small log of what went wrong in this page, kept on this computer for the operator to copy. It
 * is written on paths that are already failing, so nothing in here ever throws.
 */
import { isJsonObject, parseJson } from "../../common/lib/json.js";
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

/** A copy, so that a later change to the writer's object doesn't reach the log. */
export function copyDiagnosticDetail(detail: unknown): unknown {
  if (!detail) return undefined;
  try {
    return JSON.parse(JSON.stringify(detail));
  } catch {
    return { unserializable: true };
  }
}

function isDiagnosticEvent(value: unknown): value is DiagnosticEvent {
  return isJsonObject(value) && typeof value.at === "string" && typeof value.type === "string";
}
