/**
 * What the operator attaches to a task, and the text about it that the hosted service receives.
 * That text contains no files that usually hold secrets, and credentials in it are removed.
 */

import { redactSecrets } from "../../../common/lib/redaction.js";
import { isSecretFileName } from "../../../common/lib/secretFileNames.js";
import type { DraftForm } from "../../lib/drafts.js";
import { countNoun } from "../../lib/shortTexts.js";
import type { ProjectSource } from "../../project/projectRecord.js";
import { hasAttachedSource, isAbsoluteLocalPath } from "../../project/projectSource.js";
import { isFileUnder } from "./sampleLimits.js";

export interface SourceIntake {
  link?: { kind: "repo" | "url"; target: string };
  folder?: string;
  pasted?: string;
  files: readonly AttachedFile[];
}

export interface AttachedFile {
  /** Includes the folders if the file came from one. */
  name: string;
  text?: string;
  truncated?: boolean;
}

/** How many characters of a file are kept. */
export const ATTACHED_FILE_MAX_BYTES = 64 * 1024;
const CONTEXT_MAX_CHARS = 160 * 1024;

function emptyIntake(): SourceIntake {
  return { files: [] };
}

export function hasIntake({ link, folder, pasted, files }: SourceIntake): boolean {
  return files.length > 0 || [link?.target, folder, pasted].some((text) => text?.trim());
}

/** What is attached but not sent yet. */
export const attachedDraft: DraftForm<SourceIntake> = {
  name: "attached",
  empty: emptyIntake(),
  endsWithWindow: true,
};

/** Everything that is attached, as a source that includes its text. Undefined if it is nothing. */
export function attachedSource(intake: SourceIntake): ProjectSource | undefined {
  const source = sourceFromIntake(intake);
  const context = source && buildAttachedContext(intake);
  return source && { ...source, ...(context && { context }) };
}

/**
 * A project's source after something else was attached to it. The project keeps every attached
 * text. The work itself moves only if the operator attaches a repository or folder of this
 * computer.
 */
export function withAttached(
  source: ProjectSource | undefined,
  attached: ProjectSource,
): ProjectSource {
  const { kind, target } = attached;
  const isPlace = kind === "folder" || (kind === "repo" && isAbsoluteLocalPath(target));
  const moves = isPlace || !source || !hasAttachedSource({ source });
  const context = [attached.context, source?.context].filter(Boolean).join("\n\n");
  return { ...(moves ? attached : source), ...(context && { context: cutContext(context) }) };
}

/** Says which parts of the attachments their source doesn't keep. Empty if it keeps everything. */
export function leftOutText(intake: SourceIntake, attached: ProjectSource | undefined): string {
  const secret = intake.files.filter(({ name }) => isSecretFileName(name));
  const cut = intake.files.filter((file) => file.truncated && !secret.includes(file));
  const removed = countCredentials(intake);
  const namesOf = (files: readonly AttachedFile[]) => files.map(({ name }) => name).join(", ");
  return [
    cut.length > 0 && `only the beginning of ${namesOf(cut)} is kept`,
    secret.length > 0 && `left out, because such files usually hold secrets: ${namesOf(secret)}`,
    removed === 1 && "without 1 passage that looks like a password or key",
    removed > 1 && `without ${removed} passages that look like passwords or keys`,
    attached && isContextCut(attached) && "only the first 160,000 characters of all texts fit",
  ]
    .filter(Boolean)
    .join("; ");
}

/** How many passages are removed from the attached texts. */
function countCredentials({ link, pasted, files }: SourceIntake): number {
  const kept = files.filter(({ name }) => !isSecretFileName(name));
  const texts = [link?.target, pasted, ...kept.map(({ text }) => text)];
  return texts.reduce((count, text) => count + redactSecrets(text ?? "").count, 0);
}

/** Undefined if nothing is attached. */
export function buildAttachedContext(intake: SourceIntake): string | undefined {
  let redactions = 0;
  const redacted = (text: string) => {
    const { text: rest, count } = redactSecrets(text);
    redactions += count;
    return rest;
  };
  const { link } = intake;
  const target = link?.target.trim();
  const folder = intake.folder?.trim();
  const pasted = intake.pasted?.trim();
  const files = intake.files.filter(({ name }) => !isSecretFileName(name));
  const excluded = intake.files.length - files.length;
  const sampled = folder ? files.filter(({ name }) => isFileUnder(name, folder)).length : 0;

  const attached = [
    target && `${link?.kind === "repo" ? "Repository" : "Reference URL"}: ${redacted(target)}`,
    folder && `Working folder: ${folder}`,
    pasted && `Pasted context:\n${redacted(pasted)}`,
  ];
  const texts = files.map(
    ({ name, text, truncated }) =>
      text && `--- ${name}${truncated ? " (truncated)" : ""} ---\n${redacted(text)}`,
  );
  const notes = [
    sampled > 0 &&
      `Sampled folder context: ${countNoun(sampled, "text/code file")} read in-browser. This is a prioritized browser sample, not a complete filesystem scan. Hidden folders, caches, binaries, generated output, and stale audit/report folders were skipped or deprioritized.`,
    excluded > 0 &&
      `${excluded} file(s) matching secret patterns (.env, private keys, credentials) were EXCLUDED from this sample and never left the machine.`,
    redactions > 0 &&
      `${redactions} credential-like value(s) in the attached content were REDACTED before it left the machine.`,
  ];
  const context = [...attached, ...notes, ...texts].filter(Boolean).join("\n\n");
  return cutContext(context) || undefined;
}

const CUT_NOTE = "\n\n[attached context truncated to keep the request within limits]";

function cutContext(context: string): string {
  if (context.length <= CONTEXT_MAX_CHARS) return context;
  return context.slice(0, CONTEXT_MAX_CHARS) + CUT_NOTE;
}

export function isContextCut({ context = "" }: ProjectSource): boolean {
  return context.endsWith(CUT_NOTE);
}

/** What the project is about. A folder counts before a link, and a link before files. */
export function sourceFromIntake(intake: SourceIntake): ProjectSource | undefined {
  const { link, files } = intake;
  const folder = intake.folder?.trim();
  if (folder) return { kind: "folder", target: folder };
  const target = link?.target.trim();
  if (link && target) return { kind: link.kind, target };
  if (files.length > 0) {
    const names = files.slice(0, 3).map(({ name }) => name);
    const more = files.length > 3 ? ` +${files.length - 3} more` : "";
    return {
      kind: files.some(({ name }) => CODE_ENDINGS.has(fileEndingOf(name))) ? "app-export" : "docs",
      target: `${countNoun(files.length, "file")}: ${names.join(", ")}${more}`,
    };
  }
  return intake.pasted?.trim() ? { kind: "docs", target: "Pasted context" } : undefined;
}

const CODE_ENDINGS: ReadonlySet<string> = new Set(
  (
    "ts tsx js jsx mjs cjs py rb go rs java kt c cc cpp h hpp cs php swift scala sh bash zsh ps1 " +
    "sql vue svelte astro dart lua r pl html htm css scss sass less json yml yaml toml"
  ).split(" "),
);

const TEXT_ENDINGS: ReadonlySet<string> = new Set([
  ...CODE_ENDINGS,
  ...(
    "jsonc json5 ini cfg conf xml svg csv tsv md mdx markdown txt text rst log gradle " +
    "properties gitignore dockerfile editorconfig"
  ).split(" "),
]);

const TEXT_TYPES = /^text\/|^application\/json$|javascript|[/+]xml\b|\+json/;

/**
 * Browsers report `.ts` files as video, so the type alone isn't enough and the file's extension is
 * checked too.
 */
export function isTextAttachment(name: string, type = ""): boolean {
  return TEXT_ENDINGS.has(fileEndingOf(name)) || TEXT_TYPES.test(type);
}

/** For a hidden file such as `.gitignore`, the name itself counts as the extension. */
function fileEndingOf(path: string): string {
  return /\.([^.]*)$/.exec(fileNameOf(path))?.[1] ?? "";
}

/** The file's name in lower case. */
function fileNameOf(path: string): string {
  return path.split(/[\\/]/).at(-1)?.toLowerCase() ?? "";
}

const REPOSITORY_ADDRESS =
  /^git@|\.git$|github\.com|dev\.azure\.com|sourcehut|(?:gitlab|bitbucket|codeberg)\./i;

export function looksLikeRepoUrl(text: string): boolean {
  return REPOSITORY_ADDRESS.test(text.trim());
}
