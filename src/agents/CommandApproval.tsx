/*
 * Draws a command, its approval state and the matching button from the state that
 * useCommandApproval supplies. It keeps no state itself: clicks go to the approve and revoke
 * functions of that state, and the next render shows the result. The caller's texts decide which
 * optional parts appear.
 */
import type { ReactNode } from "react";
import { withHiddenAsCodes } from "../../common/lib/displayText.js";
import { Button } from "../components/ui/Button.js";
import { Log } from "../components/ui/Log.js";
import { Mark } from "../components/ui/Mark.js";
import type { CommandApprovalState } from "./useCommandApproval.js";
import "./commandApproval.css";

/**
 * Leaving out an optional text removes its part of the view. The run command texts below have no
 * notApproved or revoke, so an unapproved command shows no state line and an approved one shows no
 * button.
 */
export interface CommandApprovalTexts {
  /** Shown above the command. */
  lead?: ReactNode;
  approved: string;
  notApproved?: string;
  /** Shown below the command. */
  note?: ReactNode;
  approve: string;
  approving: string;
  revoke?: string;
  revoking?: string;
}

/** The texts for a command with which the console runs an agent. */
export const runCommandTexts: CommandApprovalTexts = {
  lead: "Custom run command. Approve only an executable you trust. Approval covers this exact template on this board; it does not verify the program itself.",
  approved: "Exact command approved.",
  approve: "Approve this run command",
  approving: "Recording approval…",
};

interface Props {
  approval: CommandApprovalState;
  texts: CommandApprovalTexts;
  /** Set while another action is running. */
  disabled?: boolean;
}

/**
 * Shows the whole command and lets the operator approve it. Shows nothing if there is no command.
 */
export function CommandApproval({ approval, texts, disabled }: Props) {
  const { command, problem, changing } = approval;
  // Covers both a command that isn't there yet and one whose text is null. A problem is still
  // shown in that case, since a failed read may be the reason.
  if (!command?.text) {
    return problem ? <Problem text={problem} /> : null;
  }
  const state = command.approved ? texts.approved : texts.notApproved;
  // Hidden characters are written as codes, so that the operator sees what is really being
  // approved. The approve button needs a fingerprint, because without one an approval couldn't be
  // tied to this exact command.
  return (
    <div className="command-approval">
      {texts.lead && <p>{texts.lead}</p>}
      {problem && <Problem text={problem} />}
      {state && (
        <p className={command.approved ? "verified" : "pending"}>
          <Mark state={command.approved ? "done" : "caution"} />
          {state}
        </p>
      )}
      <Log>{withHiddenAsCodes(command.text)}</Log>
      {texts.note && <p className="hint">{texts.note}</p>}
      {command.approved
        ? texts.revoke && (
            <Button
              small
              busy={changing === "revoking"}
              disabled={disabled}
              onClick={approval.revoke}
            >
              {changing === "revoking" ? texts.revoking : texts.revoke}
            </Button>
          )
        : command.fingerprint && (
            <Button
              small
              busy={changing === "approving"}
              disabled={disabled}
              onClick={approval.approve}
            >
              {changing === "approving" ? texts.approving : texts.approve}
            </Button>
          )}
    </div>
  );
}

/**
 * Uses the alert role so that screen readers announce a problem when it appears.
 */
function Problem({ text }: { text: string }) {
  return (
    <p className="alarm" role="alert">
      <Mark state="failed" />
      {text}
    </p>
  );
}
