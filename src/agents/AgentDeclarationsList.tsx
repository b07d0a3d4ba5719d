import { useRef, useState } from "react";
import type { AgentProfile } from "../../common/agents/agents.js";
import { profileForAgent } from "../../common/agents/agentVendors.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { AgentDeclarationForm } from "./AgentDeclarationForm.js";
import { agentDeclarationSummary } from "./modelCompanies.js";
import "./agentForms.css";

interface Props {
  agents: readonly AgentProfile[];
  /** The board's folder, or null while it can't be written to. */
  folder: string | null;
  onSaved: () => void;
  /** The id or name of an agent whose form should open. */
  focusAgent: string | null;
  onFocusDone: () => void;
}

/** Lists the board's agents with their roles and the companies of their models. */
export function AgentDeclarationsList(props: Props) {
  const { folder, onSaved, focusAgent, onFocusDone } = props;
  // Keeps the previous list, because it is briefly empty while the board is read again.
  const [agents, setAgents] = useState(props.agents);
  if (props.agents.length > 0 && props.agents !== agents) setAgents(props.agents);

  const [isOpen, setOpen] = useState(false);
  const [editedId, setEditedId] = useState<string>();
  const [answeredFocus, setAnsweredFocus] = useState<string | null>(null);
  const focused = profileForAgent(focusAgent, agents);
  if (focused && focusAgent !== answeredFocus) {
    setAnsweredFocus(focusAgent);
    setEditedId(focused.id);
    setOpen(true);
  }
  /** The agent whose form was just closed. Its button gets the focus back. */
  const closedId = useRef<string>(undefined);

  if (agents.length === 0) return null;
  return (
    <Disclosure
      summary="Your agents — roles and whose model they run on"
      open={isOpen}
      onToggle={setOpen}
    >
      <ul className="agent-declarations">
        {agents.map((agent) => (
          <li key={agent.id}>
            <p>
              <b>{agent.name || agent.id}</b>
              <br />
              <span className="muted">{agentDeclarationSummary(agent)}</span>
            </p>
            {agent.id === editedId ? (
              <AgentDeclarationForm
                agent={agent}
                folder={folder}
                onSaved={onSaved}
                onDone={() => {
                  closedId.current = agent.id;
                  setEditedId(undefined);
                  if (agent.id === focused?.id) onFocusDone();
                }}
              />
            ) : (
              <Button
                small
                ref={(button) => {
                  if (!button || closedId.current !== agent.id) return;
                  closedId.current = undefined;
                  button.focus();
                }}
                aria-label={`Change ${agent.name || agent.id}`}
                onClick={() => setEditedId(agent.id)}
              >
                Change
              </Button>
            )}
          </li>
        ))}
      </ul>
    </Disclosure>
  );
}
