/*
 * Leads the operator from a repository without usable checks to a written and committed checks
 * file. Two sources feed it: a read of the repository decides whether the idle banner appears, and
 * the state of `useChecksSetup` carries the steps after that, from loading to the proposal, the
 * writing and the result. The proposal replaces the banner while its state is "ready" or
 * "writing". Closing it reads the repository again, so that the idle banner rests on what is there
 * now.
 */
import { CHECKS_EXAMPLE } from "../../common/verify/verifyProposal.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { isWebShell } from "../lib/bridge.js";
import { pathName } from "../lib/pathName.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { useWindowFocus } from "../lib/useWindowFocus.js";
import {
  type ChecksProposal,
  isLackOfChecks,
  loadVerifyConfigProposal,
  noCheckRunsText,
  verifyConfigCommitNote,
  verifyConfigErrorText,
  verifyConfigNotes,
  verifyConfigNothingText,
  verifyConfigToolsText,
  verifyConfigWhereText,
  verifyConfigWrittenText,
} from "./checksFile.js";
import { CopyLink, GitCommands } from "./GitCommands.js";
import { useChecksSetup } from "./useChecksSetup.js";

const FILE = ".corvane/verify.json";

/**
 * Offers to write a checks file for a repository that has none, and to commit an edited one. Also
 * pass the repository as `key`, so that another one starts from the beginning.
 */
export function ChecksSetup({ repo }: { repo: string }) {
  const { state, look, write, lookAgain, close } = useChecksSetup(repo);
  // `found` serves the idle banner only. The proposal and the written step show what `state`
  // holds, so a refresh here doesn't change them.
  const { value: found, refresh } = useKeyedBridgeRead(repo, loadVerifyConfigProposal);
  useWindowFocus(() => {
    // Later steps look for themselves.
    if (state.kind === "idle") refresh();
  });
  const isOffered = isLackOfChecks(found);
  // Outside the idle step this is false, so an old problem neither colours the banner nor shows
  // beside a later step.
  const problem = state.kind === "idle" && found?.kind === "ready" && found.problem;
  // The chain ends in `found` so that `edited` is the proposal itself and can be spread into
  // `CommitChecks`. A file with a problem is left out even if it is changed: committing it
  // wouldn't give checks that can run.
  const edited = found?.kind === "ready" && !problem && found.commit === "changed" && found;
  // In the web shell nothing is shown in any state. Elsewhere only the idle step can be empty; a
  // step that has begun stays on screen even if the repository no longer lacks checks.
  if (isWebShell() || (state.kind === "idle" && !isOffered && !edited)) return null;
  // "writing" belongs here too, so the list stays in view with a busy button until the write has
  // ended.
  if (state.kind === "ready" || state.kind === "writing") {
    // The read behind `found` can be older than the proposal. Without the refresh, Cancel could
    // bring back an offer for checks that have been committed in the meantime.
    const leave = () => {
      close();
      refresh();
    };
    return <Proposal repo={repo} state={state} onWrite={write} onLook={look} onClose={leave} />;
  }
  // Of the steps inside, only one shows at a time, as each asks for its own `state.kind`. The idle
  // ones exclude each other through `found`: an edited file gets the commands to commit it, a lack
  // of checks gets the button.
  return (
    <Banner title="Checks" data-testid="checks-setup" {...(problem && { tone: "pending" })}>
      <div className="stack">
        {state.kind === "idle" && edited && (
          <>
            <p>
              Your changes to {FILE} aren’t committed. {verifyConfigCommitNote(edited.commit)}
            </p>
            <CommitChecks {...edited} />
          </>
        )}
        {state.kind === "idle" && isOffered && (
          <>
            {problem && <p>{noCheckRunsText(problem)}</p>}
            <p>
              Checks are the commands Ostrand runs on an agent’s work — your tests, type-check, lint
              or build — listed in {FILE} in the repository.
              {!problem && " A web page or a text can do without: you accept it with a reason."}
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
              {verifyConfigErrorText(state, repo)}
            </p>
            <Button small onClick={look}>
              Try again
            </Button>
          </>
        )}
        {state.kind === "written" && (
          <>
            <p title={state.path}>
              <span role="status">{verifyConfigWrittenText(state)}</span>
            </p>
            <CommitChecks {...state} />
            <Button small onClick={lookAgain}>
              Look again
            </Button>
          </>
        )}
      </div>
    </Banner>
  );
}

/** Ostrand never commits this file itself. */
function CommitChecks({ root, commit }: Pick<ChecksProposal, "root" | "commit">) {
  // The other commit states, such as "in_last_commit", leave nothing to commit, so callers can
  // render this without asking first.
  if (commit !== "not_committed" && commit !== "changed") return null;
  // Git can't commit a new file by its path before it is added, hence the first command. The path
  // after `--` keeps other staged files of the operator out of this commit.
  return (
    <GitCommands
      folder={root}
      commands={[`add ${FILE}`, `commit -m "chore: add checks" -- ${FILE}`]}
      label="Commands that commit the checks"
    />
  );
}

interface ProposalProps {
  repo: string;
  /**
   * Its `kind` is "ready" or "writing" here; the parent renders this component for no other.
   */
  state: ChecksProposal;
  onWrite: () => void;
  onLook: () => void;
  onClose: () => void;
}

/**
 * Lists the checks that would be written and asks for the go-ahead. With no checks found there is
 * only "Look again" and "Close", so an existing file can't be replaced by an empty list from here.
 */
function Proposal({ repo, state, onWrite, onLook, onClose }: ProposalProps) {
  const { root, config, existingPresent, problem, commit, notes } = state;
  const { checks } = config;
  const isWriting = state.kind === "writing";
  // Parts that don't apply are falsy and are filtered out before the rest is joined with spaces.
  // The last one appears only if there are checks, since without them nothing can be written.
  const existing = [
    `This repository already has a ${FILE}.`,
    problem && noCheckRunsText(problem),
    verifyConfigCommitNote(commit),
    checks.length > 0 && "Writing replaces it with the checks below.",
  ];
  return (
    <Banner title={`Checks for ${pathName(root)}`} data-testid="checks-setup">
      <div className="stack">
        {existingPresent && <p>{existing.filter(Boolean).join(" ")}</p>}
        <CommitChecks {...state} />
        {checks.length === 0 ? (
          <p>
            <span role="status">{verifyConfigNothingText(root)}</span>{" "}
            <CopyLink text={CHECKS_EXAMPLE}>copy example</CopyLink>
          </p>
        ) : (
          <>
            {/* The focus goes on to the button that writes them. */}
            <div role="status">
              <ul>
                {checks.map((check) => (
                  <li key={check.name}>
                    {check.name} — <code>{check.command.join(" ")}</code>
                  </li>
                ))}
              </ul>
            </div>
            {notes.map((note) => (
              <p key={note}>{verifyConfigNotes[note]}</p>
            ))}
            <p>{verifyConfigToolsText}</p>
            <p title={root}>{verifyConfigWhereText(root, repo)}</p>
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
              <Button small busy={isWriting} onClick={onWrite}>
                {isWriting ? "Writing…" : `${existingPresent ? "Replace" : "Write"} ${FILE}`}
              </Button>
              <Button small disabled={isWriting} onClick={onClose}>
                Cancel
              </Button>
            </>
          )}
        </p>
      </div>
    </Banner>
  );
}
