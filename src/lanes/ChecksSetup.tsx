/*
 * Leads the operator from an offer to set up checks, over a look at the repository, to a written
 * checks file. A single state value says which step is shown and carries its data. Every step that
 * waits goes through step(), which shows the waiting state, does the work and then shows the state
 * that the work answered. The proposal is a component of its own that only draws and calls back,
 * so all changes of state stay in ChecksSetup.
 */
import { useRef, useState } from "react";
import type { VerifyConfig } from "../../common/verifyProposal.js";
import { normalizeFolderPath } from "../board/boardFolder.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { isWebShell } from "../lib/bridge.js";
import { pathName } from "../lib/pathName.js";
import { useIsOpen } from "../lib/useIsOpen.js";
import {
  type ChecksSetupState,
  loadVerifyConfigProposal,
  refreshVerifyCommitState,
  verifyConfigCommitNote,
  verifyConfigNotes,
  writeVerifyConfigFile,
} from "./checksSetup.js";

/**
 * Used here only in texts. The write is given the root folder and not this name, so changing it
 * doesn't move the file.
 */
const FILE = ".corvane/verify.json";

/** Writes the checks that run on an agent's work. Give it the repository as `key` too. */
export function ChecksSetup({ repo }: { repo: string }) {
  // This outlives a change of the repo prop, and so would show one repository's proposal under
  // another. The key makes React start afresh instead.
  const [state, setState] = useState<ChecksSetupState>({ kind: "idle" });
  // A ref and not state, because it changes at once: a second click that comes before the next
  // render already finds it set.
  const isBusy = useRef(false);
  const isOpen = useIsOpen();
  // Stands after the hooks, since React needs them called in the same order in every render.
  if (isWebShell()) return null;

  // Runs one step at a time and ignores a call while another is under way. The work has to answer
  // a failure as a state of kind "error" and not reject, because isBusy is cleared only after it
  // has resolved.
  const step = async (waiting: ChecksSetupState, work: () => Promise<ChecksSetupState>) => {
    if (isBusy.current) return;
    isBusy.current = true;
    setState(waiting);
    const next = await work();
    isBusy.current = false;
    // The component may have gone while the work was waiting, and then its answer is dropped.
    if (isOpen()) setState(next);
  };
  const look = () => step({ kind: "loading" }, () => loadVerifyConfigProposal(repo));
  // Does nothing during a step: the step would set its own result afterwards and bring back what
  // was just closed.
  const close = () => isBusy.current || setState({ kind: "idle" });

  // Both kinds draw the proposal, so it stays in view while it is written, with Cancel disabled
  // and the other button busy.
  if (state.kind === "ready" || state.kind === "writing") {
    // Both values come from the look that the operator has in front of them. The write thus learns
    // whether a file was there when they chose "Write" or "Replace".
    const { root, existingPresent } = state;
    const write = () =>
      step({ ...state, kind: "writing" }, () => writeVerifyConfigFile(root, existingPresent));
    return <Proposal repo={repo} state={state} onWrite={write} onLook={look} onClose={close} />;
  }
  return (
    <Banner title="Checks" data-testid="checks-setup">
      <div className="stack">
        {state.kind === "idle" && (
          <>
            <p>
              Checks are the commands Ostrand runs on an agent’s work — your tests, type-check, lint
              or build — listed in {FILE} in the repository.
            </p>
            <Button small onClick={look}>
              Set up checks
            </Button>
          </>
        )}
        {state.kind === "loading" && <p aria-busy>Looking at {pathName(repo)}…</p>}
        {state.kind === "error" && (
          <>
            <p role="alert" className="alarm">
              {state.step === "look"
                ? `Couldn’t look at ${pathName(repo)}: ${state.message}`
                : `${FILE} wasn’t written: ${state.message}`}
            </p>
            <Button small onClick={look}>
              Try again
            </Button>
          </>
        )}
        {state.kind === "written" && (
          <>
            <p title={state.path}>
              Wrote {FILE} with {state.checkCount} {state.checkCount === 1 ? "check" : "checks"}.{" "}
              {verifyConfigCommitNote(state.commit)}
            </p>
            <Button
              small
              onClick={() => step({ kind: "loading" }, () => refreshVerifyCommitState(state))}
            >
              Look again
            </Button>
          </>
        )}
      </div>
    </Banner>
  );
}

interface ProposalProps {
  repo: string;
  /**
   * Takes the states that carry a config, so the proposal can read the checks without asking for
   * the kind first.
   */
  state: Extract<ChecksSetupState, { config: VerifyConfig }>;
  onWrite: () => void;
  onLook: () => void;
  onClose: () => void;
}

function Proposal({ repo, state, onWrite, onLook, onClose }: ProposalProps) {
  const { root, config, existingPresent, commit, notes } = state;
  // An empty list is a valid answer of the look. It leaves nothing to write, so the buttons are
  // then "Look again" and "Close".
  const { checks } = config;
  // Named after the root and not after repo, because the file goes into the root. When the two
  // differ, a sentence below gives the whole path.
  const name = pathName(root);
  const isWriting = state.kind === "writing";
  // Parts that are false or empty are filtered out before joining. With a file present but no
  // checks to suggest, the sentence about replacing is left out, because no write is offered.
  const existing = [
    `This repository already has a ${FILE}.`,
    verifyConfigCommitNote(commit),
    checks.length > 0 && "Writing replaces it with the checks below.",
  ];
  return (
    <Banner title={`Checks for ${name}`} data-testid="checks-setup">
      <div className="stack">
        {existingPresent && <p>{existing.filter(Boolean).join(" ")}</p>}
        {checks.length === 0 ? (
          <p>
            Nothing to suggest: Ostrand looks for package.json scripts (test, type-check, lint,
            build), pyproject.toml, setup.py or setup.cfg, go.mod and Cargo.toml in the top folder
            of {name}, and found none. You can write {FILE} by hand.
          </p>
        ) : (
          <>
            <ul>
              {checks.map((check) => (
                <li key={check.name}>
                  {check.name} — <code>{check.command.join(" ")}</code>
                </li>
              ))}
            </ul>
            {notes.map((note) => (
              <p key={note}>{verifyConfigNotes[note]}</p>
            ))}
            <p>
              Each check runs one command in the run’s copy of your repository, so the tools it
              names, and your project’s dependencies, must be available there.
            </p>
            <p title={root}>
              {normalizeFolderPath(root) === normalizeFolderPath(repo)
                ? `Writes ${FILE} in ${name}.`
                : `Writes ${FILE} in ${root}, the top folder of this repository, where runs read it.`}
            </p>
          </>
        )}
        <p className="line">
          {checks.length === 0 ? (
            <>
              <Button small onClick={onLook}>
                Look again
              </Button>
              <Button small onClick={onClose}>
                Close
              </Button>
            </>
          ) : (
            <>
              <Button small disabled={isWriting} onClick={onClose}>
                Cancel
              </Button>
              <Button small busy={isWriting} onClick={onWrite}>
                {isWriting ? "Writing…" : `${existingPresent ? "Replace" : "Write"} ${FILE}`}
              </Button>
            </>
          )}
        </p>
      </div>
    </Banner>
  );
}
