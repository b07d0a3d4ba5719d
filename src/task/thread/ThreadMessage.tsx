import { memo } from "react";
import { Banner } from "../../components/ui/Banner.js";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { LinkButton } from "../../components/ui/LinkButton.js";
import { Mark } from "../../components/ui/Mark.js";
import { Measured } from "../../components/ui/Measured.js";
import { Quote } from "../../components/ui/Quote.js";
import type { Artifact } from "../../project/artifact.js";
import type { ChatMessage } from "../../project/projectRecord.js";
import { AgentsClaim } from "../crew/AgentsClaim.js";
import { withLostAnswer } from "../hostedReview/reviewMessages.js";
import { ArtifactCard } from "./ArtifactCard.js";
import { SHOWN_BESIDE_ARTIFACT, sourceChangeNotice, speakerLabel } from "./messageWords.js";
import { LAUNCH_CHIP } from "./threadInput.js";

interface Props {
  message: ChatMessage;
  /** Its answer can still arrive. */
  isAwaited: boolean;
  onOpenArtifact: (artifact: Artifact) => void;
  onChip: (chip: string) => void;
  /** Why no agents can be started now. Undefined if they can. */
  launchClosed: string | undefined;
  /** What starting the agents means once some have returned. */
  relaunchNote: string | undefined;
  /** Opens the form that sends their work back instead. */
  onSendBack: (() => void) | undefined;
}

/** One message of the thread. Memoized so that it re-renders only when its own data changes. */
export const ThreadMessage = memo(function ThreadMessage(props: Props) {
  const { onOpenArtifact, onChip, launchClosed, relaunchNote } = props;
  const message = withLostAnswer(props.message, props.isAwaited);
  const notice = sourceChangeNotice(message);
  if (notice) {
    return (
      <li className="notice">
        <Mark state="plain" />
        <b>{notice.title}</b>
        {notice.detail && (
          <Measured className="cut" title={notice.detail}>
            {notice.detail}
          </Measured>
        )}
      </li>
    );
  }
  const { label, pill, artifact, chips = [] } = message;
  const [speaker = "", ...context] = speakerLabel(label).split(" · ");
  const launchNote = launchClosed ?? relaunchNote;
  const isInPane = artifact && message.body.trim().length > SHOWN_BESIDE_ARTIFACT;
  return (
    <li>
      <header>
        <h2>
          {message.role === "operator" ? <b>{speaker}</b> : speaker}
          {context.map((part) => ` · ${part}`)}
        </h2>
        {/* Left out if the label or a banner already says the same. */}
        {pill && pill.variant !== "alert" && !context.includes(pill.text) && (
          <Chip
            bare
            tone={pill.variant === "done" ? "verified" : "muted"}
            mark={pill.variant === "done" ? "done" : "waiting"}
          >
            {pill.text}
          </Chip>
        )}
      </header>
      {isInPane ? (
        <p className="muted">
          Full review saved to the review pane.{" "}
          <LinkButton onClick={() => onOpenArtifact(artifact)}>Open review</LinkButton>
        </p>
      ) : (
        <Body message={message} isAttached={artifact !== undefined} />
      )}
      {artifact && <ArtifactCard artifact={artifact} onOpen={onOpenArtifact} />}
      {chips.length > 0 && (
        <p className="line">
          {chips.map((chip) => (
            <Button
              key={chip}
              small
              disabled={chip === LAUNCH_CHIP && launchClosed !== undefined}
              onClick={() => onChip(chip)}
            >
              {chip === LAUNCH_CHIP && relaunchNote ? "Relaunch agents" : chip}
            </Button>
          ))}
          {launchNote && <span className="hint">{launchNote}</span>}
          {props.onSendBack && (
            <Button small onClick={props.onSendBack}>
              Request changes
            </Button>
          )}
        </p>
      )}
    </li>
  );
});

/**
 * The font shows who is speaking. Messages that wait for the operator are highlighted. The text of
 * an attached result has a frame, so that it can't look like further messages.
 */
function Body({
  message: { role, body, pill, claim },
  isAttached,
}: Pick<Props, "message"> & { isAttached: boolean }) {
  if (pill?.variant === "alert") {
    return (
      <Banner tone="pending" mark="yours" title={pill.text}>
        <p className="body">{body}</p>
      </Banner>
    );
  }
  if (body.trim() === "") return null;
  if (role === "operator") return <Quote className="body">{body}</Quote>;
  if (isAttached && !claim) {
    return (
      <blockquote className="attached">
        <p className="body">{body}</p>
      </blockquote>
    );
  }
  const [before = "", ...after] = claim ? body.split(claim) : [body];
  return (
    <>
      <p className="body muted">{before.trim()}</p>
      {claim && <AgentsClaim>{claim}</AgentsClaim>}
      {after.length > 0 && <p className="body muted">{after.join(claim).trim()}</p>}
    </>
  );
}
