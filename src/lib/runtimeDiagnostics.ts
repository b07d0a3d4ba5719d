/*
 * Turns each uncaught failure in the window into one diagnostic event, with a stack if an `Error`
 * was thrown.
 */
import { appendDiagnosticEvent } from "./diagnostics.js";

/** Logs uncaught errors and rejected promises. The browser still handles them as usual. */
export function installRuntimeDiagnostics(): void {
  // The mark is on the window, not in this module, so even a second copy of the module adds no
  // second pair of listeners.
  if (typeof window === "undefined" || window.__corvaneDiagnosticsInstalled) return;
  window.__corvaneDiagnosticsInstalled = true;
  window.addEventListener("error", ({ message, filename, lineno, colno, error }) => {
    appendDiagnosticEvent("window.error", { message, filename, lineno, colno, ...stackOf(error) });
  });
  window.addEventListener("unhandledrejection", ({ reason }) => {
    const message = reason instanceof Error ? reason.message : String(reason);
    appendDiagnosticEvent("window.unhandledrejection", { message, ...stackOf(reason) });
  });
}

/**
 * Without a stack the result is an empty object, so spreading it adds no `stack` key.
 */
function stackOf(thrown: unknown): { stack?: string } {
  return thrown instanceof Error && thrown.stack ? { stack: thrown.stack } : {};
}
