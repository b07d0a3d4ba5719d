/*
 * Shows changed files as a list, with renamed ones as "old → new".
 */
import type { LaneDiffFile } from "../../../common/verify/laneDiff.js";
import "./measured.css";
import "./changedFiles.css";

/** Lists the files that an agent changed, with git's status letters. */
export function ChangedFiles({ files }: { files: readonly LaneDiffFile[] }) {
  return (
    <ul className="files measured">
      {files.map(({ path, status, from }) => (
        <li key={path}>
          <b className={LETTER_TONES[status[0] ?? ""]}>{status}</b>
          {from ? `${from} → ${path}` : path}
        </li>
      ))}
    </ul>
  );
}

/**
 * Looked up by the first character of the status. Other letters and an empty status get no class.
 */
const LETTER_TONES: Record<string, string> = { A: "verified", "?": "verified", D: "alarm" };
