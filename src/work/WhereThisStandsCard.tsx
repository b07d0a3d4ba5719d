/*
 * Renders the guidance for a task as a card: where it stands, the reason if one is given, and the
 * steps with a sign for each state.
 */
import { Block } from "../components/ui/Block.js";
import type { Guidance, Step } from "./whereItStands.js";

/**
 * Keyed by the step's state, so a new state doesn't compile until it has a sign.
 */
const STEP_SIGNS: Readonly<Record<Step["state"], string>> = { done: "✓", now: "→", todo: "○" };

export function WhereThisStandsCard({ guidance }: { guidance: Guidance }) {
  const { stands, definition, why, steps } = guidance;
  return (
    <Block heading="Where this stands">
      <p title={definition}>
        <b>{stands}</b>
      </p>
      {why && <p>{why}</p>}
      {steps.length > 0 && (
        <ol className="steps">
          {steps.map(({ label, state, hint }) => (
            <li key={label} className={state}>
              <span aria-hidden>{STEP_SIGNS[state]}</span>
              <div>
                {label}
                {hint && <small>{hint}</small>}
              </div>
            </li>
          ))}
        </ol>
      )}
    </Block>
  );
}
