/**
 * A small log of what went wrong in this page, kept on this computer for the operator to copy. It
 * is written on paths that are already failing, so nothing in here ever throws.
 */
import { isJsonObject, parseJson } from "../../common/json.js";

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
  try {
    const events = [...readDiagnosticEvents(), event].slice(-MAX_EVENTS);
    localStorage.setItem(STORAGE_KEY, JSON.stringify(events));
  } catch {
    // Storage is full or refused: this entry is lost.
  }
}

/** Oldest first. */
export function readDiagnosticEvents(): DiagnosticEvent[] {
  try {
    const stored: unknown = parseJson(localStorage.getItem(STORAGE_KEY) ?? "");
    return Array.isArray(stored) ? stored.filter(isDiagnosticEvent) : [];
  } catch {
    return [];
  }
}

export function clearDiagnosticEvents(): void {
  try {
    localStorage.removeItem(STORAGE_KEY);
  } catch {}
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
