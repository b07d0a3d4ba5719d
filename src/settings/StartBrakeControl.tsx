/*
 * Shows a token ceiling that lives behind the bridge and lets the operator change it or turn it
 * off. The ceiling is loaded when the control mounts, and after that the bridge's answer, not the
 * typed text, becomes the shown state. Submitting turns the text into a number or null and passes
 * it to the save step, which either puts an error at the field or calls the bridge. "Turn off"
 * takes the same path with 0. A notice under the form reports a ceiling that could not be stored
 * or read.
 */
import { useCallback, useEffect, useState } from "react";
import type { TavrinBridge } from "../../common/bridge.js";
import type { StartBrake } from "../../common/runs/startBrake.js";
import { Block } from "../components/ui/Block.js";
import { Button } from "../components/ui/Button.js";
import { Field } from "../components/ui/Field.js";
import { TextInput } from "../components/ui/TextInput.js";
import { sentenceText } from "../lib/errorTexts.js";

/**
 * Shown when the text is refused before the bridge is called, which is why it can promise that
 * nothing changed.
 */
const NOT_A_NUMBER = "Enter a whole number, digits only. Nothing was changed.";

/** The number of tokens in the field: 0 if it is empty, null if it isn't a whole number. */
function readTokens(text: string): number | null {
  // An empty or blank field becomes "", and Number("") is 0, the value that turns the brake off.
  const digits = text.trim();
  const tokens = Number(digits);
  // Both tests are needed. "5e4" converts to 50000 but holds a letter, while forty nines are all
  // digits but exceed the safe integers.
  return /^\d*$/.test(digits) && Number.isSafeInteger(tokens) ? tokens : null;
}

/** Sets the usage at which Ostrand stops starting runs. */
export function StartBrakeControl({ bridge }: { bridge: TavrinBridge }) {
  const [brake, setBrake] = useState<StartBrake>({ ceiling: 0 });
  const [text, setText] = useState("");
  const [saving, setSaving] = useState(false);
  const [note, setNote] = useState<string | null>(null);
  const [problem, setProblem] = useState<string | null>(null);

  const { ceiling } = brake;
  // Field and state are set together from one answer, so they agree after a load or a save. A
  // ceiling of 0 leaves the field empty, and the placeholder shows.
  const show = useCallback((applied: StartBrake) => {
    setBrake(applied);
    setText(applied.ceiling > 0 ? String(applied.ceiling) : "");
  }, []);

  useEffect(() => {
    // An answer that arrives after unmounting, or after the bridge was replaced, finds false here
    // and is dropped.
    let isOpen = true;
    void bridge.getBudgetCeiling().then(
      (stored) => isOpen && show(stored),
      () => {},
    );
    return () => {
      isOpen = false;
    };
  }, [bridge, show]);

  async function save(tokens: number | null): Promise<void> {
    setNote(null);
    setProblem(tokens === null ? NOT_A_NUMBER : null);
    // The messages are already set by now, so a bad text is reported even while a save is running.
    // A second submit during a save sends nothing.
    if (tokens === null || saving) return;
    setSaving(true);
    try {
      const applied = await bridge.setBudgetCeiling(tokens);
      show(applied);
      setNote(
        applied.ceiling > 0
          ? `Start brake set: new agent runs are refused once recognized usage (a lower bound) reaches ${applied.ceiling.toLocaleString()} tokens. Running agents are warned, not stopped.`
          : "Start brake off. Enter a number to refuse new agent runs past recognized usage.",
      );
    } catch {
      setProblem("Could not save the ceiling.");
    } finally {
      // Runs after success and failure alike; otherwise a failed save would keep the buttons
      // blocked.
      setSaving(false);
    }
  }

  return (
    <Block heading="Start brake">
      <p>
        A start brake on recognized usage. When recognized agent usage in a board's run logs reaches
        this many tokens, Ostrand <b>refuses new agent runs</b> before they start. It is a lower
        bound: not every agent reports its usage, and detached launches are not counted. Running
        agents are warned, not stopped.{" "}
        {ceiling > 0 ? `Currently ${ceiling.toLocaleString()} tokens.` : "No brake set."}
      </p>
      <form
        className="stack"
        onSubmit={(event) => {
          event.preventDefault();
          void save(readTokens(text));
        }}
      >
        <Field label="Tokens" problem={problem}>
          <TextInput
            inputMode="numeric"
            placeholder="e.g. 50000 (0 = off)"
            value={text}
            onChange={({ currentTarget }) => setText(currentTarget.value)}
          />
        </Field>
        <div className="line">
          <Button type="submit" busy={saving}>
            {saving ? "Saving…" : "Set ceiling"}
          </Button>
          {ceiling > 0 && (
            <Button kind="quiet" disabled={saving} onClick={() => void save(0)}>
              Turn off
            </Button>
          )}
        </div>
      </form>
      <p role="status">{note}</p>
      <FileProblem brake={brake} />
    </Block>
  );
}

function FileProblem({ brake: { ceiling, notStored, unreadable } }: { brake: StartBrake }) {
  // Goes before the unreadable case: here a setting applies for now, and the ceiling tells whether
  // that is a number or off.
  if (notStored) {
    const until = ceiling > 0 ? "In force" : "Off";
    return (
      <p className="pending" role="alert">
        {until} until you quit. It could not be stored: {sentenceText(notStored)}
      </p>
    );
  }
  if (!unreadable) return null;
  return (
    <p className="alarm" role="alert">
      The stored start brake couldn't be read, so none is in force: {sentenceText(unreadable)} Enter
      the tokens and press Set ceiling to set it again.
    </p>
  );
}
