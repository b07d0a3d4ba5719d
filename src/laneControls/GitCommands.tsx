import { useState } from "react";
import { LinkButton } from "../components/ui/LinkButton.js";
import { Log } from "../components/ui/Log.js";
import { copyToClipboard } from "../lib/clipboard.js";
import { gitCommand } from "./acts/mergeLane.js";
import { useGitFolderLook } from "./useGitFolderLook.js";

interface Props {
  /** Where they run: a repository or a copy of it. */
  folder: string;
  /** The lane's branch, if they commit to it. */
  branch?: string;
  /** Without the word `git`. */
  commands: readonly string[];
  /** What they do. */
  label: string;
}

/**
 * Git commands for the operator's own terminal. Their commit messages begin like "chore: add",
 * because some projects refuse all others.
 */
export function GitCommands({ folder, branch, commands, label }: Props) {
  const { value: found, error, refresh } = useGitFolderLook({ folder, branch });
  const problem = found?.problem ?? error;
  if (problem !== null) {
    return (
      <p className="alarm" role="alert">
        {problem} <LinkButton onClick={refresh}>Look again</LinkButton>
      </p>
    );
  }
  if (found === null) return null;
  const all = found.leadBack === null ? commands : [found.leadBack, ...commands];
  const whole = all.map((command) => gitCommand(folder, command));
  const canName = whole.every((command) => command !== null);
  const text = (canName ? whole : all.map((command) => `git ${command}`)).join("\n");
  return (
    <div className="stack">
      {!canName && <p>In a terminal that is open in {folder}:</p>}
      <Log aria-label={label}>{text}</Log>
      <p>
        <CopyLink text={text}>copy git commands</CopyLink>
      </p>
    </div>
  );
}

interface CopyProps {
  text: string;
  title?: string;
  children: string;
}

export function CopyLink({ text, title, children }: CopyProps) {
  const [isCopied, setIsCopied] = useState(false);
  const copy = async () => {
    setIsCopied(await copyToClipboard(text));
    setTimeout(() => setIsCopied(false), 2000);
  };
  return (
    <LinkButton title={title} onClick={copy}>
      {isCopied ? "copied" : children}
    </LinkButton>
  );
}

interface WarningProps {
  warning?: string | undefined;
  /** The commands that it names. */
  remedy?: string | undefined;
}

/** What didn't go well although the act itself succeeded. */
export function SavedWarning({ warning, remedy }: WarningProps) {
  if (!warning) return null;
  return (
    <p className="pending">
      {warning} {remedy && <CopyLink text={remedy}>copy command</CopyLink>}
    </p>
  );
}
