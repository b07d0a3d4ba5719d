/**
 * Patterns with `*`, `**` and `?`. They come from a file that an agent can edit, so matching follows
 * all ways through the pattern at once: its time never grows beyond pattern length × name length,
 * which a regular expression can't promise.
 */

export type Matcher = (name: string) => boolean;

type Piece =
  | { kind: "character"; character: string }
  /** One character. */
  | { kind: "one"; slashes: boolean }
  /** Any number of characters. */
  | { kind: "run"; slashes: boolean }
  /** Nothing, or anything that ends in a slash. */
  | { kind: "folders" };

/** For a whole path: only `**` crosses folders, and `**` with a slash may stand for none at all. */
export function pathGlob(pattern: string): Matcher {
  const pieces: Piece[] = [];
  for (const part of pattern.match(/\*\*\/|\*\*|./gsu) ?? []) {
    if (part === "**/") pieces.push({ kind: "folders" });
    else if (part === "**") pieces.push({ kind: "run", slashes: true });
    else if (part === "*") pieces.push({ kind: "run", slashes: false });
    else if (part === "?") pieces.push({ kind: "one", slashes: false });
    else pieces.push({ kind: "character", character: part });
  }
  return matcherOf(pieces);
}

/** For a branch, where a slash is a character like any other. */
export function branchGlob(pattern: string): Matcher {
  return matcherOf(
    [...pattern].map((character) => {
      if (character === "*") return { kind: "run", slashes: true };
      if (character === "?") return { kind: "one", slashes: true };
      return { kind: "character", character };
    }),
  );
}

function matcherOf(pieces: readonly Piece[]): Matcher {
  const prefix = leadingText(pieces);
  const suffix = leadingText(pieces.toReversed(), true);
  if (prefix.length === pieces.length) {
    const text = prefix.join("");
    return (name) => name === text;
  }
  const [start, end] = [prefix.join(""), suffix.join("")];
  const middle = pieces.slice(prefix.length, pieces.length - suffix.length);
  const [only] = middle;
  return (name) => {
    if (name.length < start.length + end.length) return false;
    if (!name.startsWith(start) || !name.endsWith(end)) return false;
    const rest = name.slice(start.length, name.length - end.length);
    if (only?.kind === "run" && middle.length === 1) return only.slashes || !rest.includes("/");
    return followAllWays(middle, rest);
  };
}

function leadingText(pieces: readonly Piece[], backwards = false): string[] {
  const characters: string[] = [];
  for (const piece of pieces) {
    if (piece.kind !== "character") break;
    characters.push(piece.character);
  }
  return backwards ? characters.reverse() : characters;
}

/**
 * Each place is the number of pieces that are done. `folders` has a second place, inside: there it
 * has begun a folder, and must reach a slash before the pattern goes on.
 */
function followAllWays(pieces: readonly Piece[], name: string): boolean {
  const inside = pieces.length + 1;
  // When a place was last reached, so that none is listed twice for one character.
  const reachedAt = new Int32Array(2 * pieces.length + 1).fill(-1);
  let places: number[] = [];
  let step = 0;
  const reach = (place: number) => {
    for (let next = place; reachedAt[next] !== step; next += 1) {
      reachedAt[next] = step;
      places.push(next);
      // Runs and folders may stand for nothing.
      const kind = next < pieces.length ? pieces[next]?.kind : undefined;
      if (kind !== "run" && kind !== "folders") return;
    }
  };
  reach(0);
  for (const character of name) {
    const before = places;
    places = [];
    step += 1;
    for (const place of before) {
      const index = place >= inside ? place - inside : place;
      const piece = pieces[index];
      if (piece === undefined) continue;
      if (piece.kind === "character") {
        if (piece.character === character) reach(index + 1);
      } else if (piece.kind === "folders") {
        reach(inside + index);
        if (character === "/") reach(index + 1);
      } else if (piece.slashes || character !== "/") {
        reach(piece.kind === "run" ? index : index + 1);
      }
    }
    if (places.length === 0) return false;
  }
  return reachedAt[pieces.length] === step;
}
