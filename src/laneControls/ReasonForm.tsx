import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from "react";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { TextArea } from "../components/ui/TextInput.js";
import type { Tone } from "../components/ui/tone.js";
import { type DraftForm, dropSentDraft, useDraft } from "../lib/drafts.js";
import type { LanePlace } from "./acts/laneActs.js";
import { draftPlace, type Reason } from "./acts/laneDraftForms.js";

interface Props {
  tone?: Tone;
  /** Says what the text is used for. */
  note?: string;
  /** The label of the text field. */
  question: string;
  /** Keeps the text as a draft until it is sent. */
  form: DraftForm<Reason>;
  place: LanePlace;
  /** Words that fit the present return. They stand in the field until the operator changes them. */
  proposal?: string | undefined;
  /** The record cuts longer texts without a warning, so the field doesn't accept them. */
  maxLength: number;
  submit: string;
  disabled?: boolean;
  /** Receives the reason without surrounding white space. Returns whether the action succeeded. */
  onSubmit: Send;
  onCancel: () => void;
  /** The button that led here, if it stays. Pressed again, it would only be refused again. */
  opener?: RefObject<HTMLButtonElement | null>;
  /** Another way to send the reason. Without a reason, there is nothing to call. */
  children?: (submit: ((send: Send) => void) | undefined) => ReactNode;
}

type Send = (reason: string) => Promise<boolean>;

/** Asks for the reason for an action on returned work, without opening a dialog. */
export function ReasonForm(props: Props) {
  // The operator can go on after it.
  const proposal = props.proposal ? `${props.proposal} ` : "";
  const written = draftPlace(props.place);
  const [draft, setDraft] = useDraft(props.form, written);
  const [isTyping, setIsTyping] = useState(false);
  const shown = isTyping ? draft : { text: withProposal(draft, proposal), proposal };
  const { text } = shown;
  const reason = text.trim();
  const field = useRef<HTMLTextAreaElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only once, when the form opens
  useLayoutEffect(() => {
    // The button that opened this form has disappeared. Without this, typing a space could press
    // another button.
    const { activeElement } = document;
    const isAround = activeElement?.contains(field.current);
    if (isAround || activeElement === props.opener?.current) field.current?.focus();
    // The operator goes on where the text ends.
    field.current?.setSelectionRange(text.length, text.length);
  }, []);
  const submit = async (send: Send) => {
    if (await send(reason)) dropSentDraft(props.form, written, draft);
  };
  return (
    <Banner tone={props.tone}>
      <div className="stack">
        {props.note && <p>{props.note}</p>}
        <TextArea
          ref={field}
          data-testid="reason"
          rows={3}
          aria-label={props.question}
          placeholder={props.question}
          maxLength={props.maxLength}
          value={text}
          onChange={({ target }) => {
            setIsTyping(true);
            setDraft({ ...shown, text: target.value });
          }}
        />
        <p className="line">
          <Button small onClick={props.onCancel}>
            Cancel
          </Button>
          <Button
            small
            disabled={props.disabled || reason === ""}
            onClick={() => void submit(props.onSubmit)}
          >
            {props.submit}
          </Button>
        </p>
        {props.children?.(reason === "" ? undefined : submit)}
      </div>
    </Banner>
  );
}

/** Only the operator's own words outlast the return for which something else was proposed. */
function withProposal({ text, proposal: earlier }: Reason, proposal: string): string {
  if (proposal === earlier) return text;
  const own = text.replace(earlier, "").trim();
  return own === "" ? proposal : `${proposal}${own}`;
}
