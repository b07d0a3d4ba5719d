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
  // `**/*` is any text at all, and by far the commonest part of such patterns.
  for (const part of pattern.match(/\*\*\/\*(?!\*)|\*\*\/|\*\*|./gsu) ?? []) {
    if (part === "**/*") pieces.push({ kind: "run", slashes: true });
    else if (part === "**/") pieces.push({ kind: "folders" });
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
  const matchesMiddle = followingAllWays(middle);
  return (name) => {
    if (name.length < start.length + end.length) return false;
    if (!name.startsWith(start) || !name.endsWith(end)) return false;
    const rest = name.slice(start.length, name.length - end.length);
    if (only?.kind === "run" && middle.length === 1) return only.slashes || !rest.includes("/");
    return matchesMiddle(rest);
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
function followingAllWays(pieces: readonly Piece[]): Matcher {
  const inside = pieces.length + 1;
  // At which step a place was last reached, so that none is listed twice. Steps go on from name to
  // name, so that nothing has to be cleared for each of many thousands.
  const reachedAt = new Float64Array(2 * pieces.length + 1);
  let step = 0;
  let places = new Int32Array(reachedAt.length);
  let before = new Int32Array(reachedAt.length);
  let count = 0;
  const reach = (place: number) => {
    for (let next = place; reachedAt[next] !== step; next += 1) {
      reachedAt[next] = step;
      places[count] = next;
      count += 1;
      // Runs and folders may stand for nothing.
      const kind = next < pieces.length ? pieces[next]?.kind : undefined;
      if (kind !== "run" && kind !== "folders") return;
    }
  };
  const advance = (place: number, character: string) => {
    const index = place >= inside ? place - inside : place;
    const piece = pieces[index];
    if (piece === undefined) return;
    if (piece.kind === "character") {
      if (piece.character === character) reach(index + 1);
    } else if (piece.kind === "folders") {
      reach(inside + index);
      if (character === "/") reach(index + 1);
    } else if (piece.slashes || character !== "/") {
      reach(piece.kind === "run" ? index : index + 1);
    }
  };
  return (name) => {
    step += 1;
    count = 0;
    reach(0);
    for (const character of name) {
      const reached = count;
      [before, places] = [places, before];
      step += 1;
      count = 0;
      for (let at = 0; at < reached; at += 1) advance(before[at] ?? 0, character);
      if (count === 0) return false;
    }
    return reachedAt[pieces.length] === step;
  };
}
