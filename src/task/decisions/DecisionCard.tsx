/*
 * Shows one recorded decision as a list item, either as a quote with its source and dates or as a
 * text field while it is being edited. The card keeps no state of its own: the draft and the
 * question about removal come in as props and go back through the callbacks, so the parent decides
 * which card is in which mode. Saving, moving and removing go through curateCanon, which is given
 * a function from the current canon to the next one. Decisions of a sample project are shown
 * without these controls.
 */
import type { CanonDecision } from "../../../common/board/canon.js";
import { Button } from "../../components/ui/Button.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { goToEnd } from "../../components/ui/layerFocus.js";
import { Measured } from "../../components/ui/Measured.js";
import { Quote } from "../../components/ui/Quote.js";
import { TextArea } from "../../components/ui/TextInput.js";
import { whereRecorded } from "../../dispatch/canonPrompt.js";
import { isTestableDecision } from "../../drift/textCheck/ruledOut.js";
import {
  DECISION_CHARS,
  deleteCanonDecision,
  editCanonDecisionText,
  reorderCanonDecisions,
} from "../../project/canonChanges.js";
import { projectsStore } from "../../project/projectsStore.js";
import { reorderedDecisionIds } from "./decisionOrder.js";
import { SignatureCheck } from "./SignatureCheck.js";

interface Props {
  projectId: string;
  decision: CanonDecision;
  /** The decision belongs to a sample project and can't be changed. */
  isFixed: boolean;
  /**
   * First and last refer to the place on screen. They switch off the arrow that would lead out of
   * the list.
   */
  isFirst: boolean;
  isLast: boolean;
  /** What the operator has made of the text so far, or null while he doesn't edit it. */
  editedText: string | null;
  /** The operator was asked to confirm its removal. */
  isLeaving: boolean;
  /** Null ends the editing. */
  onEdit: (text: string | null) => void;
  onLeave: (isLeaving: boolean) => void;
}

/**
 * Tests `editedText` against null and not for being empty, because an operator who has cleared the
 * field is still editing. The acts are hidden during editing, so a rule can't be moved or removed
 * under an open draft.
 */
export function DecisionCard(props: Props) {
  const { projectId, decision, isFixed, editedText, onEdit } = props;
  const { decisionText, alternatives, decidedAt, rewordedAt, verifyUrl, origin } = decision;
  return (
    <li className="decision">
      {editedText !== null ? (
        <RuleEditor projectId={projectId} decision={decision} draft={editedText} onEdit={onEdit} />
      ) : (
        <>
          <Quote>{decisionText}</Quote>
          {alternatives.length > 0 && (
            <p className="hint">Rejected alternatives: {alternatives.join("; ")}</p>
          )}
          {origin === "authored" && !isTestableDecision(decision) && (
            <p className="hint">
              Returns aren't searched for it: that takes a few words after “, not”.
            </p>
          )}
        </>
      )}
      <div className="line hint faint">
        <span className={verifyUrl && "live"}>{sourceOf(decision)}</span>
        <Measured>{decidedAt}</Measured>
        {verifyUrl && (
          <SignatureCheck
            key={verifyUrl}
            verifyUrl={verifyUrl}
            act="verify"
            waiting="Checking the signature…"
          />
        )}
        {!isFixed && editedText === null && <Acts {...props} />}
      </div>
      {rewordedAt && (
        <p className="hint faint">
          Text changed: <Measured>{rewordedAt}</Measured>
        </p>
      )}
    </li>
  );
}

/**
 * A signed record is named as such whatever its origin. Without a verify address, the operator's
 * own rules are told apart from decisions recorded elsewhere.
 */
function sourceOf(decision: CanonDecision): string {
  if (decision.verifyUrl) return "Signed platform record";
  return decision.origin === "authored" ? "Standing rule — your words" : whereRecorded(decision);
}

/**
 * The field is controlled by `draft`, and each keystroke goes to the parent through onEdit. The
 * text therefore outlives this component if the parent keeps it.
 */
function RuleEditor({
  projectId,
  decision: { id, decisionText },
  draft,
  onEdit,
}: {
  projectId: string;
  decision: CanonDecision;
  draft: string;
  onEdit: Props["onEdit"];
}) {
  // Hands over the draft as typed; the trimmed text only serves to disable the button. Ending the
  // edit comes last and discards the draft, which is no longer needed once the canon has it.
  const save = () => {
    const { curateCanon } = projectsStore.getState();
    curateCanon(projectId, (canon) => editCanonDecisionText(canon, id, draft));
    onEdit(null);
  };
  return (
    <div className="stack">
      <TextArea
        ref={goToEnd}
        // Somebody who comes back to a changed text hasn't asked for the focus.
        autoFocus={draft === decisionText}
        aria-label="Rule"
        rows={3}
        maxLength={DECISION_CHARS}
        value={draft}
        onChange={({ target }) => onEdit(target.value)}
      />
      <div className="line">
        <Button small disabled={draft.trim() === ""} onClick={save}>
          Save rule
        </Button>
        <Button small kind="quiet" onClick={() => onEdit(null)}>
          Cancel
        </Button>
        <span className="hint">Stored verbatim — your words are the rule.</span>
      </div>
    </div>
  );
}

/**
 * Offers either the usual acts or the question about removal. Both write to the store directly,
 * while editing and asking are left to the parent.
 */
function Acts({ projectId, decision, isFirst, isLast, isLeaving, onEdit, onLeave }: Props) {
  const { curateCanon } = projectsStore.getState();
  // The new order is worked out inside the updater, from the canon it is given and not from the
  // props, which may be older.
  const move = (direction: "up" | "down") =>
    curateCanon(projectId, (canon) => {
      const order = reorderedDecisionIds(canon, decision.id, direction);
      // If there is no new order, the same canon object is handed back, so nothing in it changes.
      return order ? reorderCanonDecisions(canon, order) : canon;
    });
  // Withdraws the question first, so that the parent doesn't go on holding the id of a decision
  // that is gone.
  const remove = () => {
    onLeave(false);
    curateCanon(projectId, (canon) => deleteCanonDecision(canon, decision.id));
  };
  // The question replaces all other acts, so the rule can't be edited or moved until it is
  // answered. "Keep" only withdraws the question.
  if (isLeaving) {
    return (
      <span className="acts asked">
        <LinkButton onClick={remove}>Remove this rule?</LinkButton>
        <LinkButton onClick={() => onLeave(false)}>Keep</LinkButton>
      </span>
    );
  }
  // Edit starts with the stored text as the draft. This equality is what gives the field the focus
  // on opening, while a changed draft that is shown again doesn't take it.
  return (
    <span className="acts">
      <LinkButton onClick={() => onEdit(decision.decisionText)}>Edit</LinkButton>
      <LinkButton
        disabled={isFirst}
        aria-label="Raise priority"
        title="Raise priority"
        onClick={() => move("up")}
      >
        ↑
      </LinkButton>
      <LinkButton
        disabled={isLast}
        aria-label="Lower priority"
        title="Lower priority"
        onClick={() => move("down")}
      >
        ↓
      </LinkButton>
      <LinkButton onClick={() => onLeave(true)}>Remove</LinkButton>
    </span>
  );
}
