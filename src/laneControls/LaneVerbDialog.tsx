/*
 * Lays out a dialog in which the operator writes a text that goes on the record with an action. It
 * keeps no state: the text, the sending and the last problem come from the parent, which also
 * decides whether the text can be sent. While something is being sent, the ways to close it are
 * blocked, so the dialog can't vanish before the result is known.
 */
import type { ReactNode } from "react";
import { OPERATOR_TEXT_MAX } from "../../common/board/lanes.js";
import { Button } from "../components/ui/Button.js";
import { Dialog } from "../components/ui/Dialog.js";
import { Facts } from "../components/ui/Facts.js";
import { Field } from "../components/ui/Field.js";
import { Keys } from "../components/ui/Keys.js";
import { TextArea } from "../components/ui/TextInput.js";
import "./laneVerbDialog.css";

interface Props {
  eyebrow: string;
  /** What the closing button does, for screen readers. */
  closeLabel: string;
  title: string;
  description: string;
  /**
   * Pairs of a name and what is shown for it, in the order in which they are passed on to Facts.
   */
  facts: readonly (readonly [string, ReactNode])[];
  /** Shown above the text field. */
  children?: ReactNode;
  fieldLabel: string;
  placeholder: string;
  help: string;
  /**
   * The field shows exactly this, so the parent must store what onChangeText brings, or typing has
   * no effect.
   */
  text: string;
  onChangeText: (text: string) => void;
  /** Why the last attempt failed. */
  problem?: string | undefined;
  isSending: boolean;
  /**
   * Separate from isSending: it disables the submit button, while sending makes that button busy.
   */
  canSend: boolean;
  submit: string;
  onSubmit: () => void;
  onClose: () => void;
}

/** Asks for the text that is recorded with an action on a lane. */
export function LaneVerbDialog(props: Props) {
  const { isSending, canSend, onClose } = props;
  // The form can be submitted without a press on the button, so both conditions are checked here
  // again. That keeps one text from being recorded twice.
  const send = () => {
    if (canSend && !isSending) props.onSubmit();
  };
  return (
    <Dialog
      open
      className="lane-verb"
      closeOnPressOutside={!isSending}
      onClose={() => isSending || onClose()}
      eyebrow={props.eyebrow}
      corner={
        <Button
          kind="quiet"
          small
          disabled={isSending}
          // Whoever speaks to the computer says what he sees.
          aria-label={`Esc: ${props.closeLabel}`}
          onClick={onClose}
        >
          <Keys keys="Esc" />
        </Button>
      }
      title={props.title}
      onSubmit={send}
      footer={
        <>
          <Button disabled={isSending} onClick={onClose}>
            Cancel
          </Button>
          <Button kind="primary" type="submit" busy={isSending} disabled={!canSend}>
            {isSending ? "Recording first…" : props.submit}
          </Button>
        </>
      }
    >
      <p>{props.description}</p>
      <Facts facts={props.facts} />
      {props.children}
      <Field
        label={props.fieldLabel}
        hint={props.help}
        problem={props.problem && <span role="alert">{props.problem}</span>}
      >
        <TextArea
          required
          rows={4}
          maxLength={OPERATOR_TEXT_MAX}
          placeholder={props.placeholder}
          value={props.text}
          onChange={({ target }) => props.onChangeText(target.value)}
        />
      </Field>
    </Dialog>
  );
}
