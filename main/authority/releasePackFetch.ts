/*
 * Downloads the sealed pack of one project to a temporary path, moves it into the output folder
 * under a checked name, and then hashes and verifies the file at its final place. Failures of
 * sign-in, download and placing come back as results with `ok: false`, so callers branch on
 * `error`. An exception from `getToken` or from hashing still rejects the promise. The token
 * travels in a header and is also handed on as a secret wherever text from the service may be
 * shown.
 */
import path from "node:path";
import type { SavedReleasePack } from "../../common/authority/evidencePack.js";
import { type HostedDependencies, refusedByBackend } from "../../common/hosted/callHosted.js";
import type { HostedResult } from "../../common/hosted/hosted.js";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { membersOf, parseJson } from "../../common/lib/json.js";
import { serviceWords } from "../../common/lib/serviceWords.js";
import { type DownloadResult, downloadToFile, hashOfFile } from "../platform/downloads.js";
import { removeQuietly, temporarySibling } from "../platform/wholeFiles.js";
import { placePack } from "./packFiles.js";
import { verifyReleasePackSignature } from "./releasePack.js";
import { releasePackPathProblem } from "./releasePackAnchors.js";

/**
 * 1 GiB. A download stopped as `too_long` is reported as `network`, just like a broken connection.
 */
const DOWNLOAD_MAX_BYTES = 1024 ** 3;
const DOWNLOAD_IDLE_MS = 60_000;

export type FetchedReleasePack = HostedResult<Omit<SavedReleasePack, "ok">, "write_failed">;

/**
 * Saves the pack that the hosted service sealed, unchanged, and checks its seal. A pack that fails
 * the check stays saved, together with the result.
 */
export async function fetchReleasePack(
  { projectId, outputDir }: { projectId: string; outputDir: string },
  { apiBase, fetch, getToken }: HostedDependencies,
): Promise<FetchedReleasePack> {
  const token = await getToken();
  if (!token) {
    return {
      ok: false,
      error: "auth_missing",
      message:
        "Ostrand cloud is not signed in — the platform release pack needs an operator sign-in. Falling back to the local pack.",
    };
  }
  // Encoding keeps the id within one path segment: `a/b` becomes `a%2Fb`.
  const address = `${apiBase}/v1/tavrin/export/release-pack/${encodeURIComponent(projectId)}`;
  // The body goes to a temporary name first, so that an incomplete download doesn't stand in the
  // folder under a pack's name.
  const temporary = temporarySibling(path.join(outputDir, "release-pack"));
  try {
    const loaded = await downloadToFile(address, temporary, {
      maxBytes: DOWNLOAD_MAX_BYTES,
      idleMs: DOWNLOAD_IDLE_MS,
      // The hosting in front of the service uses the standard authorization header itself.
      headers: { "X-JWT-Token": token },
      secrets: [token],
      fetch,
    });
    if (!loaded.ok) return notLoaded(loaded, outputDir, token);
    // The name can only be chosen now, because it comes from the answer's headers.
    const filename = releasePackFilename(loaded.headers.get("content-disposition"), projectId);
    const saved = await placePack(temporary, outputDir, filename).catch((error) =>
      notSaved(path.join(outputDir, filename), errorMessageOf(error)),
    );
    // A string is the path of the placed pack; anything else is the failure that the `catch` above
    // produced.
    if (typeof saved !== "string") return saved;
    // Path and name come from what `placePack` answered, so they stay right even if that differs
    // from `filename`.
    return {
      ok: true,
      path: saved,
      filename: path.basename(saved),
      sizeBytes: loaded.size,
      sha256: await hashOfFile(saved, "sha256"),
      signatureVerification: await verifyReleasePackSignature(saved).catch((error) => ({
        status: "broken",
        message: `Release-pack signature verification raised an exception: ${errorMessageOf(error)}`,
      })),
      packFormat: loaded.headers.get("x-tavrin-pack-format"),
    };
  } finally {
    // Runs on every way out of the `try`, including success and a failed placement.
    await removeQuietly(temporary);
  }
}

function notLoaded(
  failure: Extract<DownloadResult, { ok: false }>,
  outputDir: string,
  token: string,
): FetchedReleasePack {
  switch (failure.reason) {
    case "refused": {
      const { status, statusText, text } = failure;
      // Kept apart from other refusals so that callers can tell a rejected sign-in from
      // `auth_missing`, where there was no token to send.
      if (status === 401) {
        const message = "Ostrand cloud sign-in was rejected by the backend.";
        return { ok: false, error: "auth_expired", status, message };
      }
      const { detail } = membersOf(parseJson(text));
      const { error, message } = refusedByBackend(status, statusText, detail);
      // The answer could repeat the token, so the text is filtered before it reaches the user.
      return { ok: false, error, status, message: serviceWords(message, [token]) };
    }
    case "unreachable":
      return networkFailure(`Network error fetching the release pack: ${failure.message}`);
    case "broken_off":
    case "too_long":
      return networkFailure(`Failed reading the release pack body: ${failure.message}`);
    // The final name isn't known yet, so the message names the folder.
    case "write_failed":
      return notSaved(outputDir, failure.message);
  }
}

function networkFailure(message: string): FetchedReleasePack {
  return { ok: false, error: "network", message };
}

function notSaved(target: string, reason: string): FetchedReleasePack & { ok: false } {
  const message = `Could not save the release pack to ${target}: ${reason}`;
  return { ok: false, error: "write_failed", message };
}

/** The file name that the service offers, if it is that of an archive and valid on every system. */
export function releasePackFilename(disposition: string | null, projectId: string): string {
  // Only the quoted form is read. A missing header or `filename=pack.tar` gives an empty name,
  // which leads to the fallback.
  const offered = /filename="([^"]+)"/.exec(disposition ?? "")?.[1]?.trim() ?? "";
  // Keeps the last path segment: `a/b.tar.gz` becomes `b.tar.gz`. Where the platform separates
  // with backslashes, both separators count.
  const name = offered.split(path.sep === "\\" ? /[\\/]/ : "/").at(-1) ?? "";
  const isArchive = /^[A-Za-z0-9].*\.(tar\.gz|tgz|tar)$/.test(name);
  if (isArchive && !releasePackPathProblem(name)) return name;
  // Each run of other characters becomes one hyphen, and hyphens at the ends go: `my project/1`
  // gives `my-project-1`. An id such as `///` leaves nothing, so `project` takes its place.
  const project = projectId.replace(/[^A-Za-z0-9._-]+/g, "-").replace(/^-+|-+$/g, "");
  return `tavrin-release-pack-${project || "project"}.tar.gz`;
}
