import { useLayoutEffect, useRef } from "react";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { TextArea } from "../components/ui/TextInput.js";
import type { Tone } from "../components/ui/tone.js";

interface Props {
  tone?: Tone;
  /** What happens with the words. */
  note?: string;
  /** What is asked. */
  question: string;
  reason: string;
  /** What the record keeps of it: more is lost without a word. */
  maxLength: number;
  onChange: (reason: string) => void;
  submit: string;
  disabled?: boolean;
  /** Gets the reason without the blanks around it. */
  onSubmit: (reason: string) => void;
  onCancel: () => void;
}

/** Asks why, in place, for an act on returned work. */
export function ReasonForm(props: Props) {
  const reason = props.reason.trim();
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    // The button that asked for the form is gone: a blank typed now would press another one.
    if (document.activeElement === document.body) field.current?.focus();
  }, []);
  return (
    <Banner tone={props.tone}>
      <div className="stack">
        {props.note && <p>{props.note}</p>}
        <TextArea
          ref={field}
          rows={3}
          aria-label={props.question}
          placeholder={props.question}
          maxLength={props.maxLength}
          value={props.reason}
          onChange={({ target }) => props.onChange(target.value)}
        />
        <p className="line">
          <Button small onClick={props.onCancel}>
            Cancel
          </Button>
          <Button
            small
            disabled={props.disabled || reason === ""}
            onClick={() => props.onSubmit(reason)}
          >
            {props.submit}
          </Button>
        </p>
      </div>
    </Banner>
  );
}
