import { createHash } from "node:crypto";
import { StringDecoder } from "node:string_decoder";

/** A patch in the form in which it is shown. */
interface ShownPatch {
  /** Contains whole lines, and each file from its beginning. */
  text: string;
  isCut: boolean;
  /** The hash of the whole patch. */
  sha256: string;
}

interface FilePatch {
  text: string;
  lines: number;
  /** How many lines were left out. */
  more: number;
}

/** Nobody scrolls further than this to reach the next file. */
const LINES_PER_FILE = 1000;
/**
 * The minimum for each file, in characters. If there are too many files for that, the last ones are
 * left out.
 */
const LEAST_PER_FILE = 1000;

/**
 * Receives git's patch in pieces, so that it can have any size, and keeps at most `most`
 * characters. The longest files are shortened first, so that a large one doesn't hide the others.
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
    // There is no room for the files that follow.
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
      // A longer line wouldn't be shown anyway.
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

/** The maximum length for each file, when short files leave their unused share to the others. */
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
