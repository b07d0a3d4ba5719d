import { useLayoutEffect, useRef } from "react";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { TextArea } from "../components/ui/TextInput.js";
import type { Tone } from "../components/ui/tone.js";
import { type DraftForm, dropSentDraft, useDraft } from "../lib/drafts.js";
import type { LanePlace } from "./laneActs.js";
import { draftPlace } from "./laneDrafts.js";

interface Props {
  tone?: Tone;
  /** What happens with the words. */
  note?: string;
  /** What is asked. */
  question: string;
  /** Where the reason is kept until it was sent. */
  form: DraftForm<string>;
  place: LanePlace;
  /** What the record keeps of it: more is lost without a word. */
  maxLength: number;
  submit: string;
  disabled?: boolean;
  /** Gets the reason without the blanks around it. Answers whether it did its work. */
  onSubmit: (reason: string) => Promise<boolean>;
  onCancel: () => void;
}

/** Asks why, in place, for an act on returned work. */
export function ReasonForm(props: Props) {
  const written = draftPlace(props.place);
  const [text, setText] = useDraft(props.form, written);
  const reason = text.trim();
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => {
    // The button that asked for the form is gone: a blank typed now would press another one.
    if (document.activeElement === document.body) field.current?.focus();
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
