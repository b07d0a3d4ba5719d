import { namesInWords } from "../../common/verify/namesInWords.js";
import { Facts } from "../components/ui/Facts.js";
import { Measured } from "../components/ui/Measured.js";
import { escapedName } from "../lib/fileNames.js";
import { gitCommand } from "./acts/mergeLane.js";
import { CopyLink } from "./GitCommands.js";

interface Props {
  repoPath: string;
  /** What the operator has edited there. Left out after the merge. */
  edited?: readonly string[];
}

/**
 * Git commands with which the operator puts his edits aside for a merge, and takes them back. Copied
 * together, they would undo each other.
 */
export function StashCommands({ repoPath, edited }: Props) {
  const names = edited && <Measured>{namesInWords(edited.map(escapedName))}</Measured>;
  const command = (name: string) => {
    const shown = `git ${name}`;
    // Copied with its folder, it works in any terminal.
    const whole = gitCommand(repoPath, name) ?? shown;
    return (
      <>
        <Measured>{shown}</Measured>{" "}
        <CopyLink text={whole} title={whole}>
          copy command
        </CopyLink>
      </>
    );
  };
  return (
    <Facts
      facts={
        edited
          ? [
              ["Edited", names],
              ["Before the merge", command("stash")],
              ["After it", command("stash pop")],
            ]
          : [["If you stashed edits", command("stash pop")]]
      }
    />
  );
}
