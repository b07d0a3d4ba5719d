import path from "node:path";
import { PassThrough } from "node:stream";
import { namesInWords } from "../../../common/verify/namesInWords.js";
import { readRegularFile } from "../../platform/regularFiles.js";
import { AgentBridgeError } from "../agentBridgeError.js";
import { required } from "./answers.js";
import { gitFoldersOf } from "./folders.js";
import { shownName } from "./lists.js";
import { askGit, type GitOptions } from "./runner.js";

/** The names of objects by their ids. A commit and its top folder have none. */
export type ObjectNames = ReadonlyMap<string, string>;

/** The output of `git rev-list --objects`, read with the encoding `latin1`. */
export function objectNamesIn(text: string): Map<string, string> {
  return new Map(
    text.split("\n").flatMap((line): [string, string][] => {
      const [, id, name = ""] = /^([\da-f]+) ?(.*)$/.exec(line) ?? [];
      return id === undefined ? [] : [[id, shownName(name)]];
    }),
  );
}

/**
 * An agent that may commit can also replace what git has stored: git doesn't compare an object with
 * its id when it reads it. It does when it takes in a pack, and then prefers what lies there, where
 * no agent can write. So this packs the objects, and refuses those whose content was another.
 * `from` and `into` lead git to the objects and to the place of the pack.
 */
export async function requireTrueObjects(
  folder: string,
  objects: ObjectNames,
  { from, into }: { from?: GitOptions; into?: GitOptions } = {},
): Promise<void> {
  const pack = new PassThrough();
  const input = [...objects.keys()].map((id) => `${id}\n`).join("");
  // Looking for similar objects would make the pack smaller, but takes long.
  const write = ["pack-objects", "--stdout", "--quiet", "--window=0"];
  const [packed, indexed] = await Promise.all([
    askGit(folder, write, { ...from, input, stdoutInto: pack }).finally(() => pack.end()),
    // If this one fails, the other still has to get rid of its output.
    askGit(folder, ["index-pack", "--stdin", "--index-version=2"], {
      ...into,
      input: pack,
    }).finally(() => pack.resume()),
  ]);
  required(packed);
  const name = required(indexed).trim().replace("\t", "-");
  const gitFolder = into?.variables?.GIT_DIR ?? (await gitFoldersOf(folder)).common;
  const index = await readRegularFile(path.join(gitFolder, "objects", "pack", `${name}.idx`));
  const found = idsIn(index, input.indexOf("\n"));
  const replaced = [...objects].filter(([id]) => !found.has(id));
  if (replaced.length > 0) throw new ReplacedObjectsError(replaced);
}

/** The ids in the index of a pack, of which each has this many digits. */
function idsIn(index: Buffer, digits: number): Set<string> {
  // After two numbers stands, for each byte, how many ids begin with it or a lower one.
  const start = 8 + 256 * 4;
  const count = index.readUInt32BE(start - 4);
  const text = index.toString("hex", start, start + (count * digits) / 2);
  return new Set(Array.from({ length: count }, (_, at) => text.substr(at * digits, digits)));
}

export class ReplacedObjectsError extends AgentBridgeError {
  constructor(objects: readonly (readonly [id: string, name: string])[]) {
    const names = objects.map(([id, name]) => name || `the commit or folder ${id.slice(0, 8)}`);
    super(
      `what git has stored for ${namesInWords(names)} isn't what was committed, so an agent may have replaced it. Go on in a fresh clone or a backup of the repository.`,
    );
  }
}
