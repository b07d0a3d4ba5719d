/*
 * Shows the board's agents as a list, followed by a short guide to the steps of the work. The read
 * failure, the hint for an empty board and the list exclude each other: with `available` false no
 * agent is shown, even if some were passed in. It holds no state and starts nothing itself, since
 * a press only hands the agent's id up through `onAssign`.
 */
import { memo } from "react";
import type { AgentProfile } from "../../common/agents/agents.js";
import { Button } from "../components/ui/Button.js";
import { PageLink } from "../components/ui/PageLink.js";
import { agentRunModeLabel } from "../dispatch/agentModes.js";

interface Props {
  /** Without human members. */
  agents: readonly AgentProfile[];
  /** The board and its status could be read. */
  available: boolean;
  /**
   * Should keep its identity between renders. `memo` compares props by identity, so a new function
   * each time would render the whole band again.
   */
  onAssign: (agentId: string) => void;
}

/** The board's agents, each with a button to give it a task. */
export const BuilderBand = memo(function BuilderBand({ agents, available, onAssign }: Props) {
  return (
    <section className="builder-band">
      <header className="line">
        <h2>Your builder band</h2>
        <PageLink className="end" to="/settings#settings-connections">
          Connect builders
        </PageLink>
      </header>
      <p className="hint">One project record. Your choice of builders.</p>
      {!available && (
        <p role="status">
          Builder configuration could not be read. Refresh the board before assigning work.
        </p>
      )}
      {available && agents.length === 0 && (
        <p>
          Connect a coding tool in Settings, or use Start an agent to add a handoff or CLI adapter.
        </p>
      )}
      {available && agents.length > 0 && (
        <ul>
          {agents.map((agent) => (
            <Builder key={agent.id} agent={agent} onAssign={onAssign} />
          ))}
        </ul>
      )}
      <p className="hint">
        Connections let builders read and return work on this board. Run adapters let this app start
        them. Configuration alone does not confirm installation or login.
      </p>
      <ol className="line hint">
        <li>1. Choose a task</li>
        <li>2. Assign a builder</li>
        <li>3. Follow its work</li>
        <li>
          <PageLink to="/drift">4. Check the result</PageLink>
        </li>
        <li>
          <PageLink to="/ledger">5. Review and accept</PageLink>
        </li>
      </ol>
    </section>
  );
});

function Builder({ agent, onAssign }: { agent: AgentProfile } & Pick<Props, "onAssign">) {
  // `||` also replaces an empty name, which `??` would keep. The same text goes into the button's
  // label, because the visible words are the same on each button and a screen reader couldn't tell
  // them apart.
  const name = agent.name || agent.id;
  return (
    <li>
      <p>
        <b>{name}</b>
        <br />
        <span className="muted">{agentRunModeLabel(agent)}</span>
      </p>
      <Button small aria-label={`Assign a task to ${name}`} onClick={() => onAssign(agent.id)}>
        Assign a task
      </Button>
      <p className="hint">
        {agent.hasManagedRun
          ? "Start, observe, and stop its configured command here."
          : "Prepare instructions to use in the builder’s own app."}
      </p>
    </li>
  );
}
