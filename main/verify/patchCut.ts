import { createHash } from "node:crypto";
import { StringDecoder } from "node:string_decoder";

/** A patch as it is shown. */
interface ShownPatch {
  /** Each file from its beginning, in whole lines. */
  text: string;
  isCut: boolean;
  /** Of the whole patch. */
  sha256: string;
}

interface FilePatch {
  text: string;
  lines: number;
  /** How many lines come after the text. */
  more: number;
}

/** Nobody scrolls further to get to the next file. */
const LINES_PER_FILE = 1000;
/** What each file gets at least, in characters. With too many files for that, the last ones are left out. */
const LEAST_PER_FILE = 1000;

/**
 * Takes git's patch in pieces, so that it can have any size, and keeps at most so many characters of
 * it. Each file is cut by itself, the longest ones first: a large one hides none of the others.
 */
export function cutPatch(most: number) {
  const hash = createHash("sha256");
  const decoder = new StringDecoder("utf8");
  const files: FilePatch[] = [];
  let perFile = most;
  let kept = 0;
  let line = "";

  const endLine = () => {
    if (files.length === 0 || line.startsWith("diff --git ")) {
      files.push({ text: "", lines: 0, more: 0 });
    }
    const file = files.at(-1);
    const hasRoom = file?.more === 0 && file.lines < LINES_PER_FILE;
    if (hasRoom && file.text.length + line.length < perFile) {
      file.text += `${line}\n`;
      file.lines += 1;
      kept += line.length + 1;
    } else if (file) file.more += 1;
    line = "";
    if (perFile > 0 && kept > 4 * most) evenOut();
  };
  const evenOut = () => {
    perFile = fairShare(files, most);
    kept = 0;
    for (const file of files) {
      shorten(file, perFile);
      kept += file.text.length;
    }
    // Files that are still to come have no room any more.
    if (kept > most) perFile = 0;
  };

  return {
    add(piece: Buffer): void {
      const text = decoder.write(piece);
      hash.update(text);
      let start = 0;
      for (let end = text.indexOf("\n"); end !== -1; end = text.indexOf("\n", start)) {
        line += text.slice(start, end);
        endLine();
        start = end + 1;
      }
      // A longer line is left out anyway.
      if (line.length <= most) line += text.slice(start);
    },
    end(): ShownPatch {
      evenOut();
      const shown: string[] = [];
      let length = 0;
      for (const file of files) {
        length += file.text.length;
        if (length > most) break;
        shown.push(file.text + moreLines(file));
      }
      const left = files.length - shown.length;
      if (left > 0) shown.push(`… ${left.toLocaleString("en-US")} more files\n`);
      const isCut = left > 0 || files.some(({ more }) => more > 0);
      return { text: shown.join(""), isCut, sha256: hash.digest("hex") };
    },
  };
}

/** How much of each file fits when the short ones leave their share to the others. */
function fairShare(files: readonly FilePatch[], most: number): number {
  const lengths = files.map(({ text }) => text.length).sort((one, other) => one - other);
  let left = most;
  for (const [index, length] of lengths.entries()) {
    const share = Math.floor(left / (lengths.length - index));
    if (length > share) return Math.max(share, LEAST_PER_FILE);
    left -= length;
  }
  return most;
}

function shorten(file: FilePatch, most: number): void {
  const { text } = file;
  if (text.length <= most) return;
  const end = text.lastIndexOf("\n", most - 1) + 1;
  file.text = text.slice(0, end);
  file.more += text.slice(end).split("\n").length - 1;
}

function moreLines({ text, more }: FilePatch): string {
  if (more === 0) return "";
  const [header = ""] = text.split("\n@@", 1);
  const names = [...header.matchAll(/^(?:---|\+\+\+) "?[^/\n]+\/(.+?)"?\t?$/gm)];
  const name = names.at(-1)?.[1] ?? "this file";
  return `… ${more.toLocaleString("en-US")} more ${more === 1 ? "line" : "lines"} of ${name}\n`;
}
