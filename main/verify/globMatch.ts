/**
 * Matches patterns with `*`, `**` and `?`. They come from a file that an agent can edit, so all
 * possible matches are followed at once. The time is limited to pattern length × name length, which
 * a regular expression couldn't guarantee.
 */

export type Matcher = (name: string) => boolean;

type Piece =
  | { kind: "character"; character: string }
  /** One character. */
  | { kind: "one"; slashes: boolean }
  /** Any number of characters. */
  | { kind: "run"; slashes: boolean }
  /** Nothing, or anything that ends with a slash. */
  | { kind: "folders" };

/** Matches a whole path. Only `**` matches across folders. With a slash, it may match nothing. */
export function pathGlob(pattern: string): Matcher {
  const pieces: Piece[] = [];
  // `**/*` matches any text. It is handled separately because it is so common.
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

/** Matches the name of a branch, in which a slash is an ordinary character. */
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
 * A state is the number of pieces that have been matched. `folders` has a second state for the time
 * between the start of a folder's name and its slash.
 */
function followingAllWays(pieces: readonly Piece[]): Matcher {
  const inside = pieces.length + 1;
  // The step at which each state was last reached, so that none is added twice. Steps are numbered
  // across all names, so nothing needs to be reset between thousands of them.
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
      // These pieces may also match nothing.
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
