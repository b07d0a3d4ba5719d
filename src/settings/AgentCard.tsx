/*
 * Draws one agent of the board as a card with its sign-in badge, its way to start, a few facts and
 * the buttons that act on it. It joins the agent's profile from the board with `look`, which holds
 * what was found on this computer, and derives a few flags that decide which parts appear. An
 * agent of an unknown kind also goes through command approval, whose state feeds both the approval
 * panel and the label for how the agent starts. The buttons keep no state of their own: what is
 * running comes from `apps`, which the caller passes in.
 */
import { useMemo, useState } from "react";
import { isKnownAgent } from "../../common/agents/agentPrograms.js";
import type { AgentProfile } from "../../common/agents/agents.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { isInstalled } from "../agents/agentReadiness.js";
import {
  agentAccountBadge,
  agentLoginInstructions,
  findAgentAccount,
} from "../agents/agentSignIn.js";
import { CommandApproval, type CommandApprovalTexts } from "../agents/CommandApproval.js";
import type { AgentLook } from "../agents/useAgentLook.js";
import {
  type CommandApprovalState,
  launchCommandSource,
  useCommandApproval,
} from "../agents/useCommandApproval.js";
import { useBoard } from "../board/useBoard.js";
import { Button } from "../components/ui/Button.js";
import { Card } from "../components/ui/Card.js";
import { Chip } from "../components/ui/Chip.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Facts } from "../components/ui/Facts.js";
import { PathText } from "../components/ui/PathText.js";
import { copyToClipboard } from "../lib/clipboard.js";
import { formatDispatchTime } from "../lib/times.js";
import type { AgentAction, ConnectedApps } from "./useConnectedApps.js";

interface Props {
  bridge: TavrinBridge;
  agent: AgentProfile;
  apps: ConnectedApps;
  /** The agents and accounts found on this computer. */
  look: Pick<AgentLook, "detected" | "probes">;
}

/** Shows one agent of the board and its state on this computer. */
export function AgentCard({ bridge, agent, apps, look }: Props) {
  const isOperator = agent.kind === "human";
  // The operator is excluded first, because `human` has its own handling here and must not be
  // asked to approve a launch command.
  const isCustom = !isOperator && !isKnownAgent(agent.kind);
  // Only a definite `false` counts as missing. Any other answer that isn't a clear no leaves the
  // card in its normal form instead of claiming the agent isn't installed.
  const isMissing = isInstalled(agent, look.detected) === false;
  // A hook has to run on each render, so it is called for known agents too and gets `null` for
  // them. The panel further down is drawn for custom agents only.
  const approval = useLaunchApproval(bridge, isCustom ? agent : null);
  // Accounts are looked up by kind first and by the agent's own id second, so a match on the kind
  // wins if both exist.
  const account =
    findAgentAccount(look.probes, agent.kind) ?? findAgentAccount(look.probes, agent.id);
  // Without a badge the login help below stays hidden as well, since it depends on the badge's
  // state.
  const badge = isOperator || isMissing ? null : agentAccountBadge(account);
  // Controls the test button, and together with the approval also the start label. A custom agent
  // that isn't approved keeps the button but isn't labelled as opening by itself.
  const canOpen = agent.canOpen && !isMissing;
  return (
    <Card className="stack" aria-label={agent.name}>
      <p className="line">
        <b>{agent.name}</b>
        {badge && (
          <Chip
            tone={badge.tone}
            title={badge.title}
            {...(badge.state === "needs_login" && { mark: "caution" })}
          >
            {badge.label}
          </Chip>
        )}
        <Chip bare tone="muted">
          {isMissing
            ? "not installed on this machine"
            : wayToStart(agent, canOpen && (!isCustom || approval.ready))}
        </Chip>
      </p>
      <p className="hint">
        {agent.kind} · {agent.role}
      </p>
      <p>{agent.description}</p>
      <Facts
        facts={[
          ["Pending", agent.pendingDispatches],
          ["Last dispatch", formatDispatchTime(agent.lastDispatchAt)],
          [
            "Fallback path",
            agent.launchCwd ? (
              <PathText key="path" path={agent.launchCwd} />
            ) : (
              "No fallback folder set"
            ),
          ],
        ]}
      />
      {badge?.state === "needs_login" && (
        <LoginFix name={agent.name} agent={account?.id ?? agent.kind} />
      )}
      {isCustom && <CommandApproval approval={approval} texts={APPROVAL_TEXTS} />}
      <AgentActions agent={agent} apps={apps} canOpen={canOpen} />
    </Card>
  );
}

/**
 * The first match wins. For a custom agent with `canOpen` true and an approval that isn't ready,
 * `opensByItself` arrives as false, so the label is "supervised run" if it has a managed run and
 * "handoff only" if not.
 */
function wayToStart({ kind, hasManagedRun }: AgentProfile, opensByItself: boolean): string {
  if (kind === "human") return "operator";
  if (opensByItself) return "auto-open ready";
  return hasManagedRun ? "supervised run" : "handoff only";
}

function AgentActions({
  agent,
  apps,
  canOpen,
}: Pick<Props, "agent" | "apps"> & { canOpen: boolean }) {
  // Narrows the shared action to this card. If `apps.acting` is `{ agentId: "a", kind: "inbox" }`,
  // card "a" shows its inbox button as busy and disables its other buttons, while the card of
  // agent "b" gets `null` and stays usable.
  const running = apps.acting?.agentId === agent.id ? apps.acting.kind : null;
  const button = (kind: AgentAction, label: string, onClick: () => void) => (
    <Button
      small
      kind={kind === "opening" ? "plain" : "quiet"}
      busy={running === kind}
      disabled={running !== null}
      onClick={onClick}
    >
      {running === kind ? "Opening…" : label}
    </Button>
  );
  return (
    <div className="line">
      {canOpen && button("opening", "Test open", () => apps.testOpen(agent))}
      {button("handoff", "Open handoff", () => apps.openPath(agent, "handoff"))}
      {button("inbox", "Open inbox", () => apps.openPath(agent, "inbox"))}
    </div>
  );
}

function LoginFix({ name, agent }: { name: string; agent: string }) {
  const { instruction, commands, envKeyHint } = agentLoginInstructions(agent);
  const [copied, setCopied] = useState(false);
  // Is undefined when there are no commands, and then the whole command line is left out. All
  // commands are shown in their order, but the button copies just this first one and names it in
  // its label.
  const [first] = commands;
  async function copy(command: string): Promise<void> {
    // A copy that didn't succeed leaves the label as it was, so "Copied" appears only after the
    // text has reached the clipboard.
    if (!(await copyToClipboard(command))) return;
    setCopied(true);
    // The third argument is handed to `setCopied`, so the label returns to "Copy …" after two
    // seconds.
    setTimeout(setCopied, 2_000, false);
  }
  return (
    <div>
      <p>{name} is not signed in, so its lanes would fail after launch.</p>
      <Disclosure summary="Fix login" className="stack">
        <p>{instruction}</p>
        {first !== undefined && (
          <p className="line">
            <code>{commands.join("  →  ")}</code>
            <Button small onClick={() => void copy(first)}>
              {copied ? "Copied" : `Copy ${first}`}
            </Button>
          </p>
        )}
        {envKeyHint && <p>{envKeyHint}</p>}
        <p className="hint">
          Ostrand never runs a login for you — sign-in stays between you and the vendor. This card
          re-checks when you come back to the app.
        </p>
      </Disclosure>
    </div>
  );
}

/**
 * Wording for the approval panel, which takes its texts from the caller. The note tells the
 * operator why approving once isn't enough: a changed command needs a new approval.
 */
const APPROVAL_TEXTS: CommandApprovalTexts = {
  approved: "Custom command approved — auto-launch enabled.",
  notApproved: "Custom command NOT approved — Ostrand will refuse to run it.",
  note: "This command lives in the board folder (agent-writable). Approval is pinned outside it and re-required if the command changes.",
  approve: "Approve this command",
  approving: "Approving…",
  revoke: "Revoke approval",
  revoking: "Revoking…",
};

/**
 * For a custom agent. Its command is stored on the board, where others can change it, so the
 * operator has to approve it.
 */
function useLaunchApproval(bridge: TavrinBridge, agent: AgentProfile | null): CommandApprovalState {
  const folderPath = useBoard((board) => board.folderPath);
  const agentId = agent?.id;
  // Keeps the same source object between renders until the bridge, the folder or the agent's id
  // changes. Without the memo the approval hook would get a new object on each render. No open
  // folder or no custom agent gives `null`.
  const source = useMemo(
    () => (folderPath && agentId ? launchCommandSource(bridge, folderPath, agentId) : null),
    [bridge, folderPath, agentId],
  );
  // The command is passed beside the source, so the hook sees the command as the board has it now.
  // It is undefined when there is no custom agent.
  return useCommandApproval(source, agent?.launchCommand);
}
