/*
 * Renders the workspace list and the two forms for joining and creating, and leaves the requests
 * to the actions in `teams`. Both forms are built on `OneFieldForm`, which decides whether a
 * submit goes through. They keep their input in different places: the invitation code is local to
 * its form, while the name of a new workspace lives in `teams`.
 */
import { UserRound } from "lucide-react";
import { type ReactNode, useState } from "react";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { Icon } from "../components/ui/Icon.js";
import { pressable } from "../components/ui/pressable.js";
import { Rows } from "../components/ui/Rows.js";
import { TextInput } from "../components/ui/TextInput.js";
import type { WorkspaceSummary } from "./teamAnswers.js";
import type { Teams } from "./teamsClient.js";
import { underscoresToSpaces } from "./teamTexts.js";

/** The list of workspaces. The selected one is shown in detail. */
export function Workspaces({ teams }: { teams: Teams }) {
  // A workspace is identified by its id and `tenant_id` together, in the row's key as in the
  // comparison with the selection. An own workspace has an undefined `tenant_id` on both sides,
  // which compares as equal. With nothing selected the first comparison already fails, so the
  // second one, which reads `selected` directly, isn't reached.
  const { workspaces, selected, busy, error, nextOffset, select, loadMore } = teams;
  return (
    <section aria-label="Your shared workspaces">
      <h2>Your workspaces</h2>
      {busy && <p className="muted">Checking the workspace…</p>}
      {!busy && !error && workspaces.length === 0 && (
        <p>
          No shared workspaces were returned for this account. Create one below, or join one with an
          invitation code.
        </p>
      )}
      <Rows>
        {workspaces.map((workspace) => (
          <WorkspaceRow
            key={`${workspace.tenant_id} ${workspace.workspace_id}`}
            workspace={workspace}
            isSelected={
              workspace.workspace_id === selected?.workspace_id &&
              workspace.tenant_id === selected.tenant_id
            }
            busy={busy}
            onSelect={() => void select(workspace)}
          />
        ))}
      </Rows>
      {nextOffset !== null && (
        <Button small disabled={busy} onClick={() => void loadMore()}>
          Load more
        </Button>
      )}
    </section>
  );
}

interface RowProps {
  workspace: WorkspaceSummary;
  isSelected: boolean;
  busy: boolean;
  onSelect: () => void;
}

function WorkspaceRow({ workspace, isSelected, busy, onSelect }: RowProps) {
  // Only a missing name falls back to the id. An empty one would be shown as it is.
  const name = workspace.name ?? workspace.workspace_id;
  return (
    <li>
      <button
        type="button"
        className="row"
        aria-pressed={isSelected}
        title="View members"
        {...pressable({ disabled: busy, onClick: onSelect })}
      >
        <Icon of={UserRound} />
        <strong className="cut">{name}</strong>
        <small>
          {underscoresToSpaces(workspace.role)}
          {workspace.tenant_id !== undefined && " · owned by another account"}
        </small>
      </button>
    </li>
  );
}

/**
 * The field is cleared only when `redeem` reports success, so a refused code stays there to be
 * corrected. Trimming serves just the check for a blank field; `redeem` gets the code as it was
 * typed.
 */
export function JoinWorkspace({ teams: { busy, redeem } }: { teams: Teams }) {
  const [code, setCode] = useState("");
  return (
    <OneFieldForm
      title="Join with an invitation code"
      button="Use invitation code"
      disabled={busy || code.trim() === ""}
      onSubmit={() => void redeem(code).then((isAccepted) => isAccepted && setCode(""))}
    >
      <Field label="Invitation code">
        <TextInput
          className="measured"
          maxLength={128}
          autoComplete="off"
          spellCheck={false}
          value={code}
          onChange={({ currentTarget }) => setCode(currentTarget.value)}
        />
      </Field>
    </OneFieldForm>
  );
}

/**
 * `create` takes no argument, so the name has to be in `teams` by then. That is why each change is
 * written there through `setNewName` and not into local state.
 */
export function CreateWorkspace({ teams }: { teams: Teams }) {
  const { busy, newName, setNewName, create } = teams;
  return (
    <OneFieldForm
      title="Create a workspace"
      button="Create workspace"
      disabled={busy || newName.trim() === ""}
      onSubmit={() => void create()}
    >
      <Field label="Workspace name">
        <TextInput
          maxLength={120}
          placeholder="Your team or project"
          value={newName}
          onChange={({ currentTarget }) => setNewName(currentTarget.value)}
        />
      </Field>
    </OneFieldForm>
  );
}

interface FormProps {
  title: string;
  button: string;
  /**
   * Callers join two reasons in this flag: a request is under way, or the field is blank after
   * trimming.
   */
  disabled: boolean;
  onSubmit: () => void;
  children: ReactNode;
}

function OneFieldForm({ title, button, disabled, onSubmit, children }: FormProps) {
  return (
    <form
      className="stack"
      onSubmit={(event) => {
        event.preventDefault();
        // A submit can come from the Enter key in the field as well as from the button, so the
        // flag is checked here too. Without it a blank value, or a second request while busy,
        // could get through.
        if (!disabled) onSubmit();
      }}
    >
      <h2>{title}</h2>
      {children}
      <Button type="submit" disabled={disabled}>
        {button}
      </Button>
    </form>
  );
}
