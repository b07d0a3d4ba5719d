/*
 * Shows a handoff that was already read, or the reason it couldn't be, in a dialog. It loads
 * nothing and keeps no state, so the parent opens it by rendering it and closes it through
 * onClose.
 */
import { Button } from "../../components/ui/Button.js";
import { Dialog } from "../../components/ui/Dialog.js";
import { Log } from "../../components/ui/Log.js";

/**
 * Holds either a body or an error, never neither, so a failed read still has something to show
 * under its title.
 */
export type ViewedHandoff = { title: string } & (
  | { body: string; isTruncated: boolean }
  | { error: string }
);

/** Shows an agent's instructions, word for word. */
export function HandoffViewer({ viewed, onClose }: { viewed: ViewedHandoff; onClose: () => void }) {
  // Testing for "body" or "error" narrows the union. The note on truncation thus appears only with
  // a body that was cut.
  return (
    <Dialog
      open
      closeOnPressOutside
      onClose={onClose}
      title={viewed.title}
      className="handoff-viewer"
      footer={<Button onClick={onClose}>Close</Button>}
    >
      <p className="muted">
        The full task handoff, verbatim from disk — your words, canon, steering, and regrounds
        exactly as delivered.
        {"body" in viewed &&
          viewed.isTruncated &&
          " (Long file — view truncated; Open shows the whole file.)"}
      </p>
      {"error" in viewed ? (
        <p className="alarm" role="alert">
          {viewed.error}
        </p>
      ) : (
        <Log>{viewed.body}</Log>
      )}
    </Dialog>
  );
}
