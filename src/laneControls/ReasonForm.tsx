import { useLayoutEffect, useRef } from "react";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { TextArea } from "../components/ui/TextInput.js";
import type { Tone } from "../components/ui/tone.js";
import { type DraftForm, dropSentDraft, useDraft } from "../lib/drafts.js";
import type { LanePlace } from "./acts/laneActs.js";
import { draftPlace } from "./acts/laneDrafts.js";

interface Props {
  tone?: Tone;
  /** Says what the text is used for. */
  note?: string;
  /** The label of the text field. */
  question: string;
  /** Keeps the text as a draft until it is sent. */
  form: DraftForm<string>;
  place: LanePlace;
  /** The record cuts longer texts without a warning, so the field doesn't accept them. */
  maxLength: number;
  submit: string;
  disabled?: boolean;
  /** Receives the reason without surrounding white space. Returns whether the action succeeded. */
  onSubmit: (reason: string) => Promise<boolean>;
  onCancel: () => void;
}

/** Asks for the reason for an action on returned work, without opening a dialog. */
export function ReasonForm(props: Props) {
  const written = draftPlace(props.place);
  const [text, setText] = useDraft(props.form, written);
  const reason = text.trim();
  const field = useRef<HTMLTextAreaElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only once, when the form opens
  useLayoutEffect(() => {
    // The button that opened this form has disappeared. Without this, typing a space could press
    // another button.
    if (document.activeElement === document.body) field.current?.focus();
    // The operator goes on where the text ends.
    field.current?.setSelectionRange(text.length, text.length);
  }, []);
  const submit = async () => {
    if (await props.onSubmit(reason)) dropSentDraft(props.form, written, text);
  };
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
          value={text}
          onChange={({ target }) => setText(target.value)}
        />
        <p className="line">
          <Button small onClick={props.onCancel}>
            Cancel
          </Button>
          <Button small disabled={props.disabled || reason === ""} onClick={() => void submit()}>
            {props.submit}
          </Button>
        </p>
      </div>
    </Banner>
  );
}
