/*
 * Asks for confirmation before the work in this browser is deleted. `RemoveWorkDialog` chooses the
 * words from the session and the held work, and `RemovalDialog` lays out whatever question it is
 * given.
 */
import type { ReactNode } from "react";
import { Button } from "../components/ui/Button.js";
import { Dialog } from "../components/ui/Dialog.js";
import { useHeldWork } from "./heldWork.js";
import { removeWork, useWebSession } from "./webSession.js";

interface Props {
  open: boolean;
  onClose: () => void;
}

/**
 * Takes a string only, so callers rule out a null owner first.
 */
export function ownerName(owner: string): string {
  return owner || "an account without an address";
}

/** Asks before "Sign out" or "Remove this work" deletes the only copy of the work. */
export function RemoveWorkDialog({ open, onClose }: Props) {
  const { isSignedIn, owner } = useWebSession();
  // Null when nothing is held. With just a draft, a signed-in operator reads "Sign out and remove
  // an unsent draft?".
  const work = useHeldWork() ?? "this work";
  return (
    <RemovalDialog
      open={open}
      onClose={onClose}
      title={isSignedIn ? `Sign out and remove ${work}?` : `Remove ${work}?`}
      act={isSignedIn ? "Sign out" : "Remove this work"}
      onAct={removeWork}
    >
      {!isSignedIn && owner !== null && `This is the work of ${ownerName(owner)}. `}
    </RemovalDialog>
  );
}

interface RemovalProps extends Props {
  title: string;
  /** The label of the button that removes the work. */
  act: string;
  onAct: () => void;
  /**
   * Printed directly before the fixed sentence in the same paragraph, so text given here must end
   * with its own space.
   */
  children?: ReactNode;
}

/**
 * `onClose` serves both Cancel and the dialog itself. The primary button calls only `onAct`.
 */
export function RemovalDialog({ open, onClose, title, act, onAct, children }: RemovalProps) {
  return (
    <Dialog
      open={open}
      onClose={onClose}
      title={title}
      role="alertdialog"
      footer={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button kind="primary" onClick={onAct}>
            {act}
          </Button>
        </>
      }
    >
      <p>{children}There is no copy outside this browser.</p>
    </Dialog>
  );
}
