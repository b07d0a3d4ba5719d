/*
 * Catches what is thrown while the tree below renders, keeps it in its state, writes it to the
 * diagnostics and from then on renders the error page instead of the children.
 */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { appendDiagnosticEvent } from "../../lib/diagnostics.js";
import { ErrorScreen } from "./ErrorScreen.js";

/** Shows the error page when the page can't be rendered. Only reloading leaves it. */
export class ErrorBoundary extends Component<{ children: ReactNode }, { error: Error | null }> {
  override state = { error: null as Error | null };

  static getDerivedStateFromError(thrown: unknown): { error: Error } {
    // Code can throw any value. A thrown string "x" becomes an Error with the message "x", so the
    // error page has a message to show.
    return { error: thrown instanceof Error ? thrown : new Error(String(thrown)) };
  }

  override componentDidCatch({ message, stack }: Error, { componentStack }: ErrorInfo): void {
    appendDiagnosticEvent("react.error-boundary", { message, stack, componentStack });
  }

  override render(): ReactNode {
    const { error } = this.state;
    return error ? <ErrorScreen error={error} /> : this.props.children;
  }
}
