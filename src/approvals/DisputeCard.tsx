/*
 * Shows one dispute and works out which action it allows. From the resolution and the operator's
 * current ruling it derives whether the cascade can run, whether the operator has to decide, or
 * whether he may overrule a settled result. The ruling form keeps its text as a draft for each
 * dispute and hands it to the parent, which does the settling. The card itself changes nothing on
 * the record.
 */
import type {
  DisputeCandidate,
  DisputeRecord,
  OperatorOverride,
  ResolutionRecord,
  Stored,
} from "../../common/authority/authority.js";
import { removedPassages } from "../../common/lib/redaction.js";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Field } from "../components/ui/Field.js";
import { Measured } from "../components/ui/Measured.js";
import { Quote } from "../components/ui/Quote.js";
import { TextArea } from "../components/ui/TextInput.js";
import { classNames } from "../lib/classNames.js";
import { type DraftForm, dropSentDraft, useDraft } from "../lib/drafts.js";
import { clipOneLine } from "../lib/shortTexts.js";
import { ResolutionView } from "./ResolutionView.js";
import { WordsToRuleOn } from "./WordsToRuleOn.js";

interface Props {
  dispute: Stored<DisputeRecord>;
  /**
   * Undefined while nothing has settled the dispute; it can also be a resolution that the record
   * doesn't have.
   */
  resolution: Stored<ResolutionRecord> | undefined;
  /** The operator's ruling on the question of this dispute, which he can have changed since. */
  ruling: OperatorOverride | undefined;
  /**
   * Covers both ways of settling, so the button of the cascade and the ruling form are busy alike.
   */
  resolving: boolean;
  expanded: boolean;
  onToggle: () => void;
  onResolve: () => void;
  /** Returns whether the ruling settled the dispute. */
  onRule: (verdict: string) => Promise<boolean>;
}

/** Shows what each agent says, and how the dispute was settled. */
export function DisputeCard(props: Props) {
  const { dispute, resolution, ruling, resolving, expanded, onToggle, onResolve, onRule } = props;
  const verdict = resolution?.verdict;
  const needsOperator = verdict?.kind === "operator_required";
  // Compares the texts. If the dispute was settled by "use tabs" and the ruling now says "use
  // spaces", the resolution no longer follows it.
  const followsRuling = verdict?.kind === "override" && verdict.verdict === ruling?.verdict;
  // True without a resolution on the record, or when a ruling exists that the resolution doesn't
  // follow. With "operator_required" and no ruling this is false and the form shows; once the same
  // question has a ruling, it turns true and the cascade can apply it.
  const canBeResolved = !resolution?.isOnRecord || (ruling && !followsRuling);
  // Only a dispute that is on the record can wait for the operator, because no other can be
  // settled.
  const waits = dispute.isOnRecord && (canBeResolved || needsOperator);
  // isOnRecord has three values. False brings the warning and the advice to file again; null, when
  // it can't be told, brings neither. Both hide every action.
  return (
    <article className={classNames("dispute", waits && "card")}>
      <p className="line hint">
        <Measured className="muted">{dispute.id.slice(0, 16)}</Measured>
        <Measured className="muted end">{clipOneLine(dispute.filedAt, 60)}</Measured>
      </p>
      <p className="line hint">
        <Measured>{clipOneLine(dispute.taskId, 60)}</Measured>
        <span className="muted">{clipOneLine(dispute.tags.join(" · "), 200)}</span>
        {dispute.isOnRecord === false && <Chip tone="alarm">Not on the record</Chip>}
      </p>
      <h3>
        <WordsToRuleOn text={dispute.question} />
      </h3>
      <ol className="positions">
        {dispute.candidates.map((candidate, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a filed dispute never changes
          <Candidate key={at} {...candidate} />
        ))}
      </ol>
      {resolution && (
        <ResolutionView resolution={resolution} expanded={expanded} onToggle={onToggle} />
      )}
      {dispute.isOnRecord === false && (
        <p>
          The board’s record doesn’t have this dispute as it stands here, so it can’t be settled.
          File it again.
        </p>
      )}
      {dispute.isOnRecord &&
        (canBeResolved ? (
          <Button busy={resolving} onClick={onResolve}>
            Resolve via cascade
          </Button>
        ) : needsOperator ? (
          <Ruling dispute={dispute} busy={resolving} onRule={onRule} />
        ) : (
          <Disclosure summary="Rule on it yourself">
            <Ruling dispute={dispute} busy={resolving} onRule={onRule} />
          </Disclosure>
        ))}
    </article>
  );
}

/**
 * The position is always shown, the reasoning only if the agent gave one.
 */
function Candidate({ agent, position, reasoning }: DisputeCandidate) {
  return (
    <li>
      <b>{clipOneLine(agent, 60)}</b>
      <div>
        <Quote>
          <WordsToRuleOn text={position} />
        </Quote>
        {reasoning && (
          <p className="hint">
            <WordsToRuleOn text={reasoning} />
          </p>
        )}
      </div>
    </li>
  );
}

/**
 * The name and the dispute's id together identify a draft, so text typed for one dispute doesn't
 * turn up in another.
 */
const RULING: DraftForm<string> = { name: "ruling", empty: "" };

interface RulingProps {
  dispute: DisputeRecord;
  busy: boolean;
  onRule: (verdict: string) => Promise<boolean>;
}

/** Lets the operator decide when no rule does, or when a rule decided wrongly. */
function Ruling({ dispute: { id: disputeId, question }, busy, onRule }: RulingProps) {
  // The draft keeps the text exactly as typed; only the copy that is checked and sent is trimmed.
  const [verdict, setVerdict] = useDraft(RULING, disputeId);
  const text = verdict.trim();
  const submit = async () => {
    // Spaces alone count as empty. A second submit while the dispute is being settled is ignored.
    if (text === "" || busy) return;
    // The draft goes only after the ruling settled the dispute, so a failure leaves the text there
    // for another try. It is named by the typed text, not the trimmed one.
    if (await onRule(text)) dropSentDraft(RULING, disputeId, verdict);
  };
  return (
    <form
      className="stack"
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault();
        void submit();
      }}
    >
      <Field
        label="Your ruling"
        hint={
          removedPassages(question) > 0
            ? "It settles this dispute alone: a secret was removed from its question, so others that read alike can ask for something else."
            : "It settles this question on this board whenever a dispute asks it. Agents aren’t told: for them, write it into the repository’s AGENTS.md."
        }
      >
        <TextArea
          rows={2}
          value={verdict}
          onChange={({ currentTarget }) => setVerdict(currentTarget.value)}
        />
      </Field>
      <Button type="submit" busy={busy} disabled={text === ""}>
        Settle by this ruling
      </Button>
    </form>
  );
}
