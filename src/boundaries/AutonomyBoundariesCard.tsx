/*
 * Lists the boundary rules and lets the user add, change or remove them, or clear them if they
 * can't be read. The store owns the rules; the card keeps a copy that it reads again after its own
 * changes and when the store reports one. The list and the form call the store themselves and pass
 * the result up, so errors appear in one place. Unreadable rules hide both and leave clearing as
 * the way on.
 */
import { useEffect, useState } from "react";
import type { BoundaryRule, BoundaryVerb } from "../../common/guard/boundaryRules.js";
import { Banner } from "../components/ui/Banner.js";
import { Block } from "../components/ui/Block.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { SelectControl } from "../components/ui/SelectControl.js";
import { hasHostedService } from "../lib/bridge.js";
import {
  boundaryAgentLabel,
  boundaryLaneChoices,
  boundaryLaneLabels,
  boundaryRuleAgents,
  boundaryVerbChoices,
} from "./boundaryCard.js";
import {
  addBoundaryRule,
  clearBoundaryRules,
  onBoundaryRulesChange,
  readBoundaryRules,
  removeBoundaryRule,
  setBoundaryRuleVerb,
} from "./boundaryStore.js";
import "./boundariesCard.css";

interface Props {
  projectId?: string;
  projectTitle?: string;
}

/** Shows and edits the rules on what Ostrand may start by itself, for all projects. */
export function AutonomyBoundariesCard(props: Props) {
  // Passed without a call, so React uses it just for the initial state instead of reading the
  // store at each render.
  const [stored, setStored] = useState(readBoundaryRules);
  const [error, setError] = useState<string | null>(null);
  const [isAdded, setIsAdded] = useState(false);
  // Picks up changes made outside this card. What the subscription returns is handed to React as
  // the cleanup.
  useEffect(() => onBoundaryRulesChange(() => setStored(readBoundaryRules())), []);

  // Called after the store has acted. The rules are read back rather than patched, so the card
  // shows what is stored even if the change failed. A success clears an older error, and a change
  // that isn't a new rule clears the "Added" message.
  function show(change: Change, isNew = false): void {
    setError(change.ok ? null : change.error);
    setIsAdded(isNew && change.ok);
    setStored(readBoundaryRules());
  }
  return (
    <Block heading="Autonomy boundaries" className="boundaries-card">
      <p className="hint">
        Boundaries are enforced by Ostrand on its own dispatch lanes: local agent handoffs,
        supervised run starts
        {hasHostedService() && ", hosted reviews, fleet calls, and decision comparisons"}. Once an
        agent is running, Ostrand cannot constrain it.
      </p>
      {stored.state === "unreadable" ? (
        <Banner tone="pending">
          <p>
            Your stored boundary rules are unreadable ({stored.error}). Until this is resolved,
            Ostrand holds gated dispatches rather than guess — you can proceed each one explicitly,
            or clear the stored rules here.
          </p>
          <Button small onClick={() => show(clearBoundaryRules())}>
            Clear stored rules (discards the unreadable data)
          </Button>
        </Banner>
      ) : (
        <>
          <Rules rules={stored.state === "valid" ? stored.rules : []} onChange={show} />
          <NewRule {...props} isAdded={isAdded} onChange={(change) => show(change, true)} />
        </>
      )}
      {error && (
        <p className="alarm" role="alert">
          {error}
        </p>
      )}
    </Block>
  );
}

/**
 * The result of a store call; the error text is shown to the user as it is.
 */
type Change = { ok: true } | { ok: false; error: string };
type OnChange = (change: Change) => void;

const VERBS = boundaryVerbChoices.map((verb) => ({ value: verb, name: verb }));

function Rules({ rules, onChange }: { rules: readonly BoundaryRule[]; onChange: OnChange }) {
  // The card also passes an empty list for a stored state that is neither valid nor unreadable.
  if (rules.length === 0) {
    return (
      <p>
        No boundaries set. Every dispatch runs exactly as before — add a rule below to require a
        per-dispatch confirmation (ask-first) or refuse a lane outright (never).
      </p>
    );
  }
  // Both controls write to the store first and hand over the result; the row changes once the card
  // has read the rules again.
  return (
    <ul>
      {rules.map(({ id, agent, kind, projectId, verb }) => (
        <li key={id}>
          <span>
            {boundaryAgentLabel(agent)} · {boundaryLaneLabels[kind]} ·{" "}
            {projectId === "*" ? "all projects" : `project ${projectId}`}
          </span>
          <SelectControl
            label="Boundary verb"
            value={verb}
            options={VERBS}
            onChange={(next) => onChange(setBoundaryRuleVerb(id, next))}
          />
          <Button
            kind="quiet"
            small
            title="Remove this boundary rule"
            onClick={() => onChange(removeBoundaryRule(id))}
          >
            Remove
          </Button>
        </li>
      ))}
    </ul>
  );
}

const AGENTS = boundaryRuleAgents.map((id) => ({ value: id, name: boundaryAgentLabel(id) }));
/**
 * A project title of 30 characters loses its last 6 in the scope menu.
 */
const TITLE_CHARS = 24;

interface NewRuleProps extends Props {
  /** The newest change was a new rule. */
  isAdded: boolean;
  onChange: OnChange;
}

function NewRule({ projectId, projectTitle, isAdded, onChange }: NewRuleProps) {
  // The starting values give a rule with "*" for agent, lane and project and the verb ask-first.
  // Adding a rule doesn't reset the fields, so another click submits the same values.
  const [agent, setAgent] = useState<(typeof boundaryRuleAgents)[number]>("*");
  const [kind, setKind] = useState<BoundaryRule["kind"]>("*");
  const [scope, setScope] = useState<"*" | "this">("*");
  const [verb, setVerb] = useState<BoundaryVerb>("ask-first");
  // Asked for at each render, unlike the agents and verbs, which are fixed when the module loads.
  const lanes = boundaryLaneChoices().map((value) => ({ value, name: boundaryLaneLabels[value] }));
  const titled = projectTitle ? ` (${projectTitle.slice(0, TITLE_CHARS)})` : "";
  // The choice "this project" is offered only if the caller passed a project id.
  const scopes = [
    { value: "*" as const, name: "all projects" },
    ...(projectId ? [{ value: "this" as const, name: `this project${titled}` }] : []),
  ];
  // Scope "this" with the id "p1" stores "p1". Without an id, or with an empty one, the rule is
  // stored for "*", even if the scope is still "this".
  const add = () =>
    onChange(
      addBoundaryRule({ agent, kind, projectId: (scope === "this" && projectId) || "*", verb }),
    );
  return (
    <Disclosure summary="Add a boundary">
      <div className="new-rule">
        <SelectControl label="Rule agent" value={agent} options={AGENTS} onChange={setAgent} />
        <SelectControl label="Rule lane" value={kind} options={lanes} onChange={setKind} />
        <SelectControl
          label="Rule project scope"
          value={scope}
          options={scopes}
          onChange={setScope}
        />
        <SelectControl label="Rule verb" value={verb} options={VERBS} onChange={setVerb} />
        <Button onClick={add}>Add rule</Button>
      </div>
      {isAdded && (
        <p className="hint" role="status">
          Added to the list above.
        </p>
      )}
      <p className="hint">
        Project-scoped rules do not apply to board-lane dispatches; agent and global rules do.
      </p>
      <p className="hint">
        Boundaries govern what Ostrand starts — local handoffs, supervised runs
        {hasHostedService() && ", hosted reviews, fleet calls, decision comparisons"}. Returns
        agents write into the board, including over MCP, are recorded and attributed here, never
        gated.
      </p>
      <p className="hint">
        Boundaries apply the Ombrin autonomy-gating architecture to Ostrand's own dispatch lane.
      </p>
    </Disclosure>
  );
}
