/*
 * Renders the invitation panel of a workspace: a role picker with a button that asks for a code,
 * the code while one is shown, and the invitations in two lists. Only the chosen role is kept
 * here. The invitations, the shown code and the busy flag come from `teams`, and the buttons call
 * back into it, so a decision shows in the lists once `teams` brings new invitations.
 */
import { useState } from "react";
import { Button } from "../components/ui/Button.js";
import { Log } from "../components/ui/Log.js";
import { Mark } from "../components/ui/Mark.js";
import { Rows } from "../components/ui/Rows.js";
import { SelectControl } from "../components/ui/SelectControl.js";
import type { InvitationRow } from "./teamAnswers.js";
import type { InviteRole, Teams } from "./teamsClient.js";
import {
  invitationStatusText,
  inviteCodeNote,
  underscoresToSpaces,
  workspaceRoleChoices,
} from "./teamTexts.js";

/** Creates invitation codes, and lets the operator admit or decline people who used one. */
export function InvitePeople({ teams }: { teams: Teams }) {
  const { busy, invite, shownCode, hideCode, invitations } = teams;
  const [role, setRole] = useState<InviteRole>("contributor");
  // A `redeemed` invitation waits for the operator's answer, so it goes into the raised list above
  // the rest. The two filters are complements: statuses redeemed, expired, redeemed put two rows
  // in `waiting` and one in `others`, in their original order, and no row is lost or shown twice.
  const waiting = invitations.filter(({ status }) => status === "redeemed");
  const others = invitations.filter(({ status }) => status !== "redeemed");
  return (
    <section className="stack" aria-label="Invite people">
      <h2>Invite someone</h2>
      <p className="muted">
        An invitation code lets a person from any Ostrand account ask to join. They get access only
        after you admit them.
      </p>
      <div className="line">
        <SelectControl
          className="role"
          label="Role"
          value={role}
          options={workspaceRoleChoices.map((choice) => ({
            value: choice.role,
            name: choice.label,
          }))}
          onChange={setRole}
        />
        <Button disabled={busy} onClick={() => void invite(role)}>
          Create invitation code
        </Button>
      </div>
      {shownCode && (
        <>
          <p>{inviteCodeNote(shownCode.expiresAt)}</p>
          <Log className="code">{shownCode.token}</Log>
          <Button small onClick={hideCode}>
            Hide code
          </Button>
        </>
      )}
      <h3>Open invitations</h3>
      {invitations.length === 0 && <p className="muted">No open invitations.</p>}
      {waiting.length > 0 && (
        <Rows raised>
          {waiting.map((row) => (
            <Invitation key={row.invitation_id} row={row} teams={teams} />
          ))}
        </Rows>
      )}
      {others.length > 0 && (
        <Rows>
          {others.map((row) => (
            <Invitation key={row.invitation_id} row={row} teams={teams} />
          ))}
        </Rows>
      )}
    </section>
  );
}

/**
 * The status decides the buttons: `redeemed` offers Admit, Decline and Revoke, `expired` offers
 * none, and any other status offers Revoke alone. All of them go through `decide` with the whole
 * row, and are disabled while `teams` is busy.
 */
function Invitation({ row, teams }: { row: InvitationRow; teams: Teams }) {
  const { busy, decide } = teams;
  const isWaiting = row.status === "redeemed";
  return (
    <li className="invited">
      <Mark state={isWaiting ? "yours" : "waiting"} />
      <p>
        <b>{underscoresToSpaces(row.role)}</b> · {invitationStatusText(row)}
      </p>
      <span className="line end">
        {isWaiting && (
          <>
            <Button small disabled={busy} onClick={() => void decide(row, "admit")}>
              Admit
            </Button>
            <Button small disabled={busy} onClick={() => void decide(row, "decline")}>
              Decline
            </Button>
          </>
        )}
        {row.status !== "expired" && (
          <Button kind="quiet" small disabled={busy} onClick={() => void decide(row, "revoke")}>
            Revoke
          </Button>
        )}
      </span>
    </li>
  );
}
