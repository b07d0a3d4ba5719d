import { useState } from "react";
import { withoutOwnAgentId } from "../../common/agents/agents.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { namesInWords } from "../../common/verify/namesInWords.js";
import { ChangedFiles } from "../components/ui/ChangedFiles.js";
import { Chip } from "../components/ui/Chip.js";
import { Diff } from "../components/ui/Diff.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { escapedName } from "../lib/fileNames.js";

const SHOWN_FILES = 500;

/** Shows the changes only when opened, because a long patch takes time to render. */
export function ShowChanges({ diff }: { diff: LaneDiff }) {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <Disclosure summary="Show the changes" onToggle={setIsOpen}>
      {isOpen && <LaneChanges diff={diff} />}
    </Disclosure>
  );
}

/**
 * Explains conflicts that prevent a merge, and files where the agent's changes can't be told apart
 * from the operator's.
 */
export function MergeNotes({ diff }: { diff: LaneDiff }) {
  const { into, conflicts, differing } = diff;
  const named = (files: readonly string[]) => namesInWords(files.map(escapedName));
  return (
    <>
      {conflicts.length > 0 && (
        <p className="pending">
          {named(conflicts)}: {into} changed the same lines. Send it back to have them merged.
        </p>
      )}
      {differing.length > 0 && (
        <p className="pending">
          Your branch and your folder differ in {named(differing)}, so these changes may be your
          own. Commit or restore them to see.
        </p>
      )}
    </>
  );
}

/** Shows exactly what an agent changed in its isolated copy: the files, then the patch. */
export function LaneChanges({ diff }: { diff: LaneDiff }) {
  const { branch, into, base, files, patch, patchSha256, truncated } = diff;
  return (
    <div className="stack">
      <p className="line">
        <Chip bare title={branch}>
          branch {withoutOwnAgentId(branch)}
        </Chip>
        <Chip bare>base {base ? `${into} ${base.slice(0, 8)}` : "empty tree"}</Chip>
        {patchSha256 && (
          <Chip
            bare
            title="sha256 of the full patch — the stable identity of what you are reviewing"
          >
            patch {patchSha256.slice(0, 12)}
          </Chip>
        )}
        {truncated && <Chip>patch truncated for display (hash covers the full patch)</Chip>}
      </p>
      {files.length === 0 ? (
        <p>No changes in this sandbox — the worktree matches its base.</p>
      ) : (
        <ChangedFilesList files={files} />
      )}
      {patch !== "" && <Diff patch={patch} />}
    </div>
  );
}

function ChangedFilesList({ files }: Pick<LaneDiff, "files">) {
  const more = files.length - SHOWN_FILES;
  return (
    <>
      <p>
        {files.length} changed {files.length === 1 ? "file" : "files"}
      </p>
      <ChangedFiles files={files.slice(0, SHOWN_FILES).map(readableFile)} />
      {more > 0 && <p className="muted">… and {more} more (the first 500 are shown)</p>}
    </>
  );
}

/** Agents choose the file names, which can even contain line breaks. */
export function readableFile({ path, status, from }: LaneDiff["files"][number]) {
  return { path: escapedName(path), status, ...(from && { from: escapedName(from) }) };
}
