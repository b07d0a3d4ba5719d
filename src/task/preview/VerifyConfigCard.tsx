/*
 * Walks the operator through creating a `verify.json` for one folder: look for checks, read the
 * proposal, then write it or cancel. The `useChecksSetup` hook holds the state and the actions;
 * the card maps the kind of that state to texts and buttons. The proposal stays on screen while it
 * is being written, and the written path replaces it afterwards. Buttons call the hook's actions
 * directly, so no step is tracked here as well.
 */
import { CHECKS_EXAMPLE } from "../../../common/verify/verifyProposal.js";
import { Button } from "../../components/ui/Button.js";
import { Measured } from "../../components/ui/Measured.js";
import {
  type ChecksProposal,
  type ChecksSetupState,
  verifyConfigCommitNote,
  verifyConfigErrorText,
  verifyConfigNotes,
  verifyConfigNothingText,
  verifyConfigToolsText,
  verifyConfigWhereText,
  verifyConfigWrittenText,
} from "../../laneControls/checksFile.js";
import { CopyLink } from "../../laneControls/GitCommands.js";
import { useChecksSetup } from "../../laneControls/useChecksSetup.js";

/** Lets the operator write the checks that Ostrand runs on agents' work in the scanned folder. */
export function VerifyConfigCard({ root }: { root: string }) {
  const { state, look, write, lookAgain, close } = useChecksSetup(root);
  const isWriting = state.kind === "writing";
  // Set only in the two kinds that carry a proposal, and only if it has at least one check.
  // "writing" is included so that the list and the buttons don't vanish during the write. A ready
  // state with zero checks leaves this undefined, which brings up the text for nothing found and a
  // link to copy an example.
  const hasProposal =
    (state.kind === "ready" || isWriting) && state.config.checks.length > 0 ? state : undefined;
  return (
    <section className="stack">
      <p className="hint">Self-verification</p>
      <p>
        Write a .corvane/verify.json from this project's scripts, or its Python, Go or Rust project
        file, so Ostrand can run its own checks on agent returns.
      </p>
      {state.kind === "ready" && !hasProposal && (
        <p className="pending">
          {verifyConfigNothingText(state.root)}{" "}
          <CopyLink text={CHECKS_EXAMPLE}>copy example</CopyLink>
        </p>
      )}
      {state.kind === "error" && (
        <p className="pending" role="alert">
          {verifyConfigErrorText(state, root)}
        </p>
      )}
      {hasProposal && <Proposal proposal={hasProposal} scannedRoot={root} />}
      {state.kind === "written" && (
        <>
          <p role="status">{verifyConfigWrittenText(state)}</p>
          <Measured className="as-written">{state.path}</Measured>
        </>
      )}
      <p className="line">
        {hasProposal ? (
          <>
            <Button small busy={isWriting} onClick={write}>
              {isWriting
                ? "Writing…"
                : `${hasProposal.existingPresent ? "Overwrite" : "Write"} verify.json`}
            </Button>
            <Button small kind="quiet" disabled={isWriting} onClick={close}>
              Cancel
            </Button>
          </>
        ) : state.kind === "written" ? (
          <>
            <Button small onClick={lookAgain}>
              Look again
            </Button>
            <Button small kind="quiet" onClick={close}>
              Generate again
            </Button>
          </>
        ) : (
          <Button small busy={state.kind === "loading"} onClick={look}>
            {LOOK_LABELS[state.kind] ?? "Look again"}
          </Button>
        )}
      </p>
    </section>
  );
}

/**
 * Kinds without an entry fall back to "Look again" on the button. That covers an error and a ready
 * state with no checks, where looking again is the way on.
 */
const LOOK_LABELS: Partial<Record<ChecksSetupState["kind"], string>> = {
  idle: "Generate verify.json",
  loading: "Scanning…",
};

/**
 * `scannedRoot` is the folder the card was given, while the proposal has a `root` of its own. Both
 * go into the text that says where the file will be written.
 */
interface ProposalProps {
  proposal: ChecksProposal;
  scannedRoot: string;
}

/**
 * Lists what will be written before the operator confirms. Check names and notes serve as React
 * keys, so each must be unique within its list. A command is an array of words, joined by spaces
 * for display: `["npm", "test"]` reads as "npm test".
 */
function Proposal({ proposal, scannedRoot }: ProposalProps) {
  const { root, config, notes, existingPresent, commit } = proposal;
  // Shown only if a file already exists. Empty entries are filtered out before joining, so a
  // missing commit note leaves no double space.
  const existing = [
    "This repository already has a .corvane/verify.json.",
    verifyConfigCommitNote(commit),
    "Writing will replace it.",
  ];
  return (
    <>
      <p>These checks will be written. {verifyConfigToolsText}</p>
      <ul>
        {config.checks.map(({ name, command }) => (
          <li key={name}>
            {name} — <code>{command.join(" ")}</code>
          </li>
        ))}
      </ul>
      {notes.map((note) => (
        <p key={note} className="pending">
          {verifyConfigNotes[note]}
        </p>
      ))}
      <p className="as-written">{verifyConfigWhereText(root, scannedRoot)}</p>
      {existingPresent && <p className="pending">{existing.filter(Boolean).join(" ")}</p>}
    </>
  );
}
