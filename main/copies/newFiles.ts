import { lstat } from "node:fs/promises";
import path from "node:path";
import { isSecretFileName } from "../../common/lib/secretFileNames.js";
import { namesIn } from "../repository/git/lists.js";
import { tryGit } from "../repository/git/runner.js";

const LIST = ["--literal-pathspecs", "ls-files", "-z", "--others", "--exclude-standard"];

/** The files in the operator's folder that he has never committed, without those that git ignores. */
export async function newFilesIn(repository: string): Promise<string[]> {
  return namesIn((await tryGit(repository, LIST)) ?? "");
}

/**
 * What people put into a folder to have it used: pictures, sounds, films, fonts, tables and documents.
 * Notes, settings and sources can hold a key under any name.
 */
const FOR_USE = new RegExp(
  `\\.(?:${[
    "jpe?g|png|gif|webp|avif|hei[cf]|svg|bmp|tiff?|ico",
    "mp3|m4a|aac|ogg|opus|flac|wav",
    "mp4|m4v|mov|webm|mkv|avi",
    "woff2?|ttf|otf",
    "csv|tsv|xlsx?|ods|numbers",
    "pdf|rtf|docx?|odt|pages|odp|pptx?",
  ].join("|")})$`,
  "i",
);
/** Hidden, or with characters that would end their quotation in a brief. */
const NEVER_NAMED = /(?:^|[\\/])\.|[`\p{Cc}\p{Zl}\p{Zp}]/u;
/** People also keep their passwords in a table or a letter. */
const LISTS_PASSWORDS =
  /pass(?:w|phrase|code)|kennw|zugangsd|recovery.?code|api.?key|bitwarden|lastpass/i;

/** With so many, there may be older ones. */
export const AT_MOST_TOLD = 20;
/** A slow disk needs long for more. */
const LOOKED_AT = 1000;
/** Git servers refuse larger files. */
const LARGEST = 50 * 1024 * 1024;

/**
 * Those that an agent may read there, since its copy lacks them, the newest first. Links and folders
 * aren't among them: anything can lie behind a link, and git lists another repository as one folder.
 */
export async function filesForAgents(
  repository: string,
  names: readonly string[],
): Promise<string[]> {
  const usable: string[] = [];
  // There can be hundreds of thousands.
  for (const name of names) {
    if (!FOR_USE.test(name) || NEVER_NAMED.test(name)) continue;
    if (LISTS_PASSWORDS.test(name) || isSecretFileName(name)) continue;
    if (usable.length === LOOKED_AT) return [];
    usable.push(name);
  }
  const files: { name: string; since: number }[] = [];
  for (const name of usable) {
    const status = await lstat(path.join(repository, name)).catch(() => null);
    // A copied photo keeps the other times, such as when it was taken.
    if (status?.isFile() && status.size <= LARGEST) files.push({ name, since: status.ctimeMs });
  }
  files.sort((one, other) => other.since - one.since);
  return files.slice(0, AT_MOST_TOLD).map(({ name }) => name);
}

/**
 * Of the files that a brief named, those that its run may still read. Git may ignore some by now. What
 * the operator has committed since stays open, as the copy still lacks it.
 */
export async function filesForRun(repository: string, named: readonly string[]): Promise<string[]> {
  const files = await filesForAgents(repository, named);
  if (files.length === 0) return [];
  const listed = await tryGit(repository, [...LIST, "--cached", "--", ...files]);
  const seen = new Set(namesIn(listed ?? ""));
  return files.filter((name) => seen.has(name));
}
