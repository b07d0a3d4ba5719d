import type { LaneDiffFile } from "../../../common/verify/laneDiff.js";
import "./measured.css";
import "./changedFiles.css";

/** The files that an agent changed, each with git's letter. */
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

const LETTER_TONES: Record<string, string> = { A: "verified", "?": "verified", D: "alarm" };
