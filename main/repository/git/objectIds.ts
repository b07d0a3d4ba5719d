import { createHash } from "node:crypto";
import { type GitAnswer, readAs } from "./answers.js";
import { FULL_ID } from "./headCommit.js";
import { askGit, type GitOptions, OBSERVE_MAX_BUFFER } from "./runner.js";

interface StoredObject {
  id: string;
  /** In bytes. */
  size: number;
}

/**
 * The objects that several revisions name, such as `HEAD^{tree}`. Null for each that names nothing.
 */
async function storedObjects(
  folder: string,
  revisions: readonly string[],
  options?: GitOptions,
): Promise<GitAnswer<(StoredObject | null)[]>> {
  // No name contains a line feed, after which git would expect the next revision.
  const input = revisions.map((revision) => `${revision.replaceAll("\n", " ")}\n`).join("");
  const question = ["cat-file", "--batch-check=%(objectname) %(objectsize)"];
  // After a large first commit, hundreds of thousands are asked for at once.
  const answer = await askGit(folder, question, { atMost: OBSERVE_MAX_BUFFER, ...options, input });
  return readAs(answer, (text) => {
    const lines = text.split("\n");
    return revisions.map((_, at) => {
      const [id = "", size] = lines[at]?.split(" ") ?? [];
      return FULL_ID.test(id) && /^\d+$/.test(size ?? "") ? { id, size: Number(size) } : null;
    });
  });
}

/** Only their full ids. */
export async function objectIds(
  folder: string,
  revisions: readonly string[],
  options?: GitOptions,
): Promise<GitAnswer<(string | null)[]>> {
  const answer = await storedObjects(folder, revisions, options);
  return answer.ok ? { ...answer, value: answer.value.map((each) => each?.id ?? null) } : answer;
}

/** The hash function behind an id. A repository uses the same one for all. */
export function algorithmOf(id: string): "sha1" | "sha256" {
  return id.length === 40 ? "sha1" : "sha256";
}

/** The id that git gives a file's content, or a link's target, in the repository that has `other`. */
export function blobId(content: Uint8Array, other: string): string {
  const hash = createHash(algorithmOf(other));
  return hash.update(`blob ${content.length}\0`).update(content).digest("hex");
}
