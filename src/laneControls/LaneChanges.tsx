/*
 * Turns a lane's diff into what the operator reads before a merge: notes on conflicts and branch
 * history, then the changed files and the patch. Everything is derived from one LaneDiff; the only
 * state kept here is whether a group of new files is open. File and branch names from the diff
 * pass through escapedName before they are put into the notes and lists. Long lists are cut down
 * in two ways, by grouping new files under their top folder and by showing each list in parts.
 */
import { useState } from "react";
import { withoutOwnAgentId } from "../../common/agents/agents.js";
import { addTo } from "../../common/lib/groups.js";
import {
  isNewFile,
  type LaneDiff,
  type LaneDiffFile,
  movedBranchText,
  unpulledText,
} from "../../common/verify/laneDiff.js";
import { namesInWords } from "../../common/verify/namesInWords.js";
import { ChangedFiles } from "../components/ui/ChangedFiles.js";
import { Chip } from "../components/ui/Chip.js";
import { Diff } from "../components/ui/Diff.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { PartOfList } from "../components/ui/PartOfList.js";
import { escapedName } from "../lib/fileNames.js";
import { groupedCountNoun } from "../lib/shortTexts.js";
import { GitCommands } from "./GitCommands.js";

/**
 * Has two uses: above this count new files are grouped by folder, and each list of files is shown
 * in steps of this size.
 */
const SHOWN_FILES = 500;

interface ShowChangesProps {
  diff: LaneDiff;
  isOpen: boolean;
  onToggle: (open: boolean) => void;
}

/** Shows the changes only when opened, because a long patch takes time to render. */
export function ShowChanges({ diff, isOpen, onToggle }: ShowChangesProps) {
  return (
    <Disclosure summary="Show the changes" open={isOpen} onToggle={onToggle}>
      {isOpen && <LaneChanges diff={diff} />}
    </Disclosure>
  );
}

/**
 * Escapes each name before joining, so that a strange file name can't break up the sentence it
 * stands in.
 */
const named = (files: readonly string[]) => namesInWords(files.map(escapedName));

/**
 * Explains conflicts that prevent a merge, files where the agent's changes can't be told apart from
 * the operator's, and what a merge does beyond the changes that are shown.
 */
export function MergeNotes({ diff }: { diff: LaneDiff }) {
  // The notes are independent, so several can show at once. The sentence about madeOn appears only
  // when the task began on a branch other than the one merged into. The note on differing files is
  // withheld when movedFrom is set, and HistoryNotes then reports the move if into is known too.
  const { into, madeOn, conflicts, differing, movedFrom } = diff;
  return (
    <>
      {conflicts.length > 0 && (
        <p className="pending">
          {named(conflicts)}: {into} changed the same lines. Send it back to have them merged.
          {madeOn &&
            madeOn !== into &&
            ` That brings in all of ${into}. This task began on ${madeOn}, so check that out first if its work belongs there.`}
        </p>
      )}
      {differing.length > 0 && movedFrom === null && (
        <p className="pending">
          Your branch and your folder differ in {named(differing)}, so these changes may be your
          own. Commit or restore them to see.
        </p>
      )}
      <HistoryNotes diff={diff} />
    </>
  );
}

/** What the history of the two branches does to the merge. */
export function HistoryNotes({ diff }: { diff: LaneDiff }) {
  // Used by MergeNotes and also alone beside the merge controls, so it must make sense without the
  // notes on conflicts. The agent's own branch is taken out of the foreign ones: with branch
  // "work" and foreign branches "work" and "fix", only "fix" is named.
  const { into, movedFrom, undone, foreign, replacedStart, workspace } = diff;
  const { upstream } = foreign;
  // Agents often commit on a branch of their own.
  const branches = foreign.branches.filter((name) => name !== diff.branch);
  return (
    <>
      {replacedStart && (
        <div className="stack">
          <p className="pending">
            {replacedStart.by === "operator"
              ? `The first commit of ${into} was replaced after this task began, so git can't merge the work. Move it onto the new one, then run the checks:`
              : "The agent has replaced the commit at which it began, so git can't merge its work. Put the work back onto that commit, then run the checks:"}
          </p>
          <GitCommands
            folder={workspace}
            commands={replacedStart.commands}
            label="Commands that make the work mergeable"
          />
        </div>
      )}
      {into && movedFrom && <p className="alarm">{movedBranchText(into, movedFrom)}.</p>}
      {undone.length > 0 && (
        <p className="pending">
          {into} has undone {named(undone)}; a merge leaves {undone.length === 1 ? "it" : "them"}{" "}
          out. To have {undone.length === 1 ? "it" : "them"} again, revert the commit that undid{" "}
          {undone.length === 1 ? "it" : "them"}.
        </p>
      )}
      {upstream && <p className="pending">Before you merge: {unpulledText(upstream)}.</p>}
      {branches.length > 0 && (
        <p className="muted">A merge also brings in the commits of {named(branches)}.</p>
      )}
    </>
  );
}

interface ChangesProps {
  diff: LaneDiff;
  /** The operator's branch has this work, so that the two no longer differ. */
  isMerged?: boolean;
}

/** Shows exactly what an agent changed in its isolated copy: the files, then the patch. */
export function LaneChanges({ diff, isMerged }: ChangesProps) {
  // The base and the hash are shortened for display only, to 8 and 12 characters. Without a base
  // the chip says "empty tree". An empty file list has two readings, and isMerged decides which
  // one is told.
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
        <p>
          {isMerged
            ? "Merged — your branch has all of this work, so nothing is left to compare."
            : "No changes in this sandbox — the worktree matches its base."}
        </p>
      ) : (
        <ChangedFilesList files={files} />
      )}
      {patch !== "" && <Diff patch={patch} />}
    </div>
  );
}

/** The altered files first. Many new ones are grouped by folder, so that each can be found. */
function ChangedFilesList({ files }: Pick<LaneDiff, "files">) {
  const made = files.filter(isNewFile);
  // Grouping needs both a long list and new files in it. With 600 files of which 450 are new, the
  // 150 altered ones are listed at once and the 450 go into folder groups. With exactly 500, or
  // with no new file, there is one plain list. The count above the list covers all files either
  // way.
  const isGrouped = files.length > SHOWN_FILES && made.length > 0;
  return (
    <>
      <p>{groupedCountNoun(files.length, "changed file")}</p>
      <Files files={isGrouped ? files.filter((file) => !isNewFile(file)) : files} />
      {isGrouped &&
        [...byFolder(made)].map(([folder, inside]) => (
          <NewFiles key={folder} folder={folder} files={inside} />
        ))}
    </>
  );
}

function byFolder(files: readonly LaneDiffFile[]): Map<string, LaneDiffFile[]> {
  const folders = new Map<string, LaneDiffFile[]>();
  for (const file of files) {
    // Only the first part of the path counts: "src/a/b.ts" and "src/c.ts" both go under "src". A
    // path without a slash, such as "README.md", gets the key that NewFiles words as the top
    // folder.
    const end = file.path.indexOf("/");
    const folder = end === -1 ? "" : file.path.slice(0, end);
    addTo(folders, folder, file);
  }
  return folders;
}

function NewFiles({ folder, files }: Pick<LaneDiff, "files"> & { folder: string }) {
  // Follows the Disclosure through onToggle, so that the files of a closed group aren't rendered.
  // Each group keeps its own value and starts closed.
  const [isOpen, setIsOpen] = useState(false);
  const place = folder === "" ? "the top folder" : escapedName(folder);
  return (
    <Disclosure
      summary={`${groupedCountNoun(files.length, "new file")} in ${place}`}
      onToggle={setIsOpen}
    >
      {isOpen && <Files files={files} />}
    </Disclosure>
  );
}

function Files({ files }: Pick<LaneDiff, "files">) {
  // Names are made readable only for the part handed to the callback, not for the whole list.
  return (
    <PartOfList items={files} step={SHOWN_FILES}>
      {(shown) => <ChangedFiles files={shown.map(readableFile)} />}
    </PartOfList>
  );
}

/** Agents choose the file names, which can even contain line breaks. */
export function readableFile({ path, status, from }: LaneDiff["files"][number]) {
  // The from key is left out altogether when there is no earlier path, rather than being passed as
  // undefined.
  return { path: escapedName(path), status, ...(from && { from: escapedName(from) }) };
}
