/*
 * Answers what kind of thing a source is and whether it can be opened, without reading the
 * contents of any file. Web addresses are only parsed, and no request is sent; everything else is
 * treated as a local path and looked up on the disk. Failures of the lookup come back as a result
 * with a status and a message, not as a rejection.
 */
import { stat } from "node:fs/promises";
import path from "node:path";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import type { SourceInspection } from "../../common/verify/sourceScan.js";
import { isMissing } from "../platform/heldFiles.js";

/**
 * A quick look at a source that the operator named: whether it can be opened, and what it contains.
 */

/** Files and folders that reveal the kind of project, in the order in which they are reported. */
const PRESENCE_SIGNALS: readonly { signal: string; names: string[] }[] = [
  { signal: "git repo", names: [".git"] },
  { signal: "node app", names: ["package.json"] },
  { signal: "vite app", names: ["vite.config.ts", "vite.config.js"] },
  { signal: "next app", names: ["next.config.js", "next.config.mjs"] },
  { signal: "src folder", names: ["src"] },
];

/** Matched against the path in lower case. */
const PATH_SIGNALS: readonly { signal: string; pattern: RegExp }[] = [
  { signal: "archive export", pattern: /\.(?:zip|tar|tgz|tar\.gz)$/ },
  { signal: "automation candidate", pattern: /\.(?:json|ya?ml)$/ },
  { signal: "automation naming", pattern: /n8n|zapier|make|integromat|workflow|webhook/ },
  { signal: "docs candidate", pattern: /\.(?:md|pdf|docx?|xlsx?)$/ },
];

/** `target` is ignored for the kind `none`, and must not be blank otherwise. */
export async function inspectSource(kind: string, target: string): Promise<SourceInspection> {
  if (kind === "none") {
    return {
      ok: true,
      status: "unchecked",
      kind,
      target: "",
      targetType: "unknown",
      message: "No source attached yet.",
      signals: [],
      canOpen: false,
    };
  }
  const given = target.trim();
  // Only http and https count as addresses. Any other text, even one with another scheme, is
  // looked up as a path.
  return /^https?:\/\//i.test(given) ? inspectAddress(kind, given) : inspectPath(kind, given);
}

function inspectAddress(kind: string, target: string): SourceInspection {
  const ok = URL.canParse(target);
  return {
    ok,
    status: ok ? "valid" : "invalid",
    kind,
    target,
    targetType: "url",
    message: ok ? `${new URL(target).hostname} is a valid web target.` : "URL is not valid.",
    signals: ok ? ["web target"] : [],
    canOpen: ok,
  };
}

async function inspectPath(kind: string, given: string): Promise<SourceInspection> {
  // A relative path is resolved against the working directory of the process, and the result
  // reports the absolute path.
  const target = path.resolve(given);
  try {
    const isFolder = (await stat(target)).isDirectory();
    // For a file, the signals come from the folder that holds it, so a file next to a package.json
    // is also reported as "node app".
    return {
      ok: true,
      status: "valid",
      kind,
      target,
      targetType: isFolder ? "directory" : "file",
      message: `${isFolder ? "Folder" : "File"} exists and is readable.`,
      signals: await signalsOf(target, isFolder ? target : path.dirname(target)),
      canOpen: true,
    };
  } catch (error) {
    const missing = isMissing(error);
    const reason = errorMessageOf(error);
    return {
      ok: false,
      status: missing ? "missing" : "invalid",
      kind,
      target,
      targetType: "unknown",
      message: missing ? "Local source does not exist." : `Could not inspect source: ${reason}`,
      signals: [],
      canOpen: false,
    };
  }
}

/**
 * One existing name is enough for a signal, and a failed lookup counts as absent, so this doesn't
 * reject because of a missing file. The results stay in the order of the table, which is why they
 * can be matched by index: a folder with .git and src gives true, false, false, false, true, and
 * so "git repo" and "src folder". The path patterns then see the whole path, including the names
 * of its folders.
 */
async function signalsOf(target: string, folder: string): Promise<string[]> {
  const isThere = (name: string) =>
    stat(path.join(folder, name)).then(
      () => true,
      () => false,
    );
  const present = await Promise.all(
    PRESENCE_SIGNALS.map(async ({ names }) =>
      (await Promise.all(names.map(isThere))).includes(true),
    ),
  );
  const text = target.toLowerCase();
  return [
    ...PRESENCE_SIGNALS.filter((_, index) => present[index]),
    ...PATH_SIGNALS.filter(({ pattern }) => pattern.test(text)),
  ].map(({ signal }) => signal);
}
