/*
 * Tests the chain walk on texts in memory and on a real file whose content changes between calls.
 * Most logs come from `chainOf`, which hashes with the same function that the walk uses, so only
 * the fixed log of another program tests the hash format independently. The file tests depend on
 * the order of their steps, because each walk leaves a remembered result that the next one may
 * reuse or continue.
 */
import { appendFile, mkdtemp, readFile, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import type { JsonObject } from "../../common/lib/json.js";
import { computeChainHash, walkEventChain, walkEventChainText } from "./eventChain.js";

// Written by another program, which computed the same hashes.
const FOREIGN_LOG = String.raw`{"id":"r-1","type":"guard_settings","10":1e21,"9":1.5e-7,"neg":-0,"__proto__":{"b":12.0,"a":[]},"\uffee":"\u00fc\u007f\u2028\u0007/\ud800","\ud83d\ude00":null,"at":"2026-03-02T09:05:03.000Z","chainPrev":null,"chainPosition":1,"chainHash":"1424c6ee51a3b7d5b3f3d535c9fc8efc6fe84f873d7b880c7f45075f0b1315c6"}
{"id":"r-2","type":"guard_settings","at":"2026-03-02T09:05:04.000Z","chainPrev":"1424c6ee51a3b7d5b3f3d535c9fc8efc6fe84f873d7b880c7f45075f0b1315c6","chainPosition":2,"chainHash":"bef9bca8935eb3acb22089de05066fecebf08eb462a942b9227f60f4dbdfc7f7"}
`;

/** A chain of simple records. `change` can alter the members before they are hashed. */
function chainOf(count: number, change: (record: JsonObject, index: number) => void = () => {}) {
  let chainPrev: string | null = null;
  return Array.from({ length: count }, (_, index) => {
    const record: JsonObject = { id: `r-${index + 1}`, at: "2026-03-02T09:05:03.000Z", chainPrev };
    record.chainPosition = index + 1;
    // Runs before hashing, so an altered record still has a right hash. A row that sets a wrong
    // position therefore fails because of the position and not because of the hash.
    change(record, index);
    const chainHash: string = computeChainHash(record, chainPrev);
    // The link is kept outside the record, so a `change` that deletes `chainPrev` doesn't affect
    // what the next record gets.
    chainPrev = chainHash;
    return JSON.stringify({ ...record, chainHash });
  });
}

const textOf = (lines: string[]) => lines.map((line) => `${line}\n`).join("");

describe("the walk of a log's text", () => {
  it("verifies the lines of another program, however they are escaped and ordered", () => {
    expect(walkEventChainText(FOREIGN_LOG)).toMatchObject({ valid: true, length: 2 });
    const reordered = FOREIGN_LOG.replaceAll("\\u00fc", "ü").replace('{"id":"r-1",', "{ ");
    // Puts the id back behind the position. Spacing, escapes and member order now differ from the
    // hashed line, but the parsed record is equal, and the hash is made from its canonical form.
    const moved = reordered.replace('"chainPosition":1,', '"chainPosition":1, "id":"r-1", ');
    expect(walkEventChainText(moved)).toMatchObject({ valid: true, length: 2 });
  });

  const [first = "", second = "", third = ""] = chainOf(3);
  // Has no hash, so it adds to `length` but not to `chained`. Its type alone sets
  // `requiresMirroredAnchors`.
  const legacy = '{"type":"operator_lane_control"}';
  // The null previous hash fits a first record and a missing position is allowed, so
  // `continuesChain` finds nothing to refuse before it gets to the hash.
  const deep = `{"chainPrev":null,"chainHash":"x","a":${"[".repeat(2e5)}${"]".repeat(2e5)}}`;

  // Each row gives a log and the part of the result that matters. `brokenAt` counts non-empty
  // lines from zero, and lines after the break are still counted: with the second and third
  // swapped, the walk stops trusting at 1 but reports a length of 3.
  it.each([
    ["nothing", "", { valid: true, length: 0, requiresMirroredAnchors: false }],
    ["empty lines", "\n\r\n\n", { valid: true, length: 0 }],
    ["a line from before the chain", textOf([first, legacy, second]), { valid: true, length: 3 }],
    ["only such lines", legacy, { valid: true, length: 1, requiresMirroredAnchors: true }],
    ["no last line feed", `${first}\r\n${second}`, { valid: true, length: 2 }],
    ["a changed character", textOf([first, second.replace("r-2", "r-X"), third]), { brokenAt: 1 }],
    ["a member twice", textOf([first, second.replace("{", '{"id":"r-0",')]), { brokenAt: 1 }],
    [
      "the same deeper down, and escaped",
      textOf([
        chainOf(1, (r) => {
          // The values contain a brace and a quote, which a search through the raw line could
          // mistake for structure. The added escaped `a` comes first, so parsing keeps the later
          // value and the hash still fits; only `repeatsMember` can refuse this line.
          r.pin = [{ a: ":{", b: '"' }];
        })[0]?.replace('{"a"', String.raw`{"\u0061":0,"a"`) ?? "",
      ]),
      { brokenAt: 0 },
    ],
    ["two lines swapped", textOf([first, third, second]), { brokenAt: 1, length: 3 }],
    ["a beginning cut away", textOf([second, third]), { brokenAt: 0 }],
    ["a line cut off", `${first}\n${second.slice(0, 40)}`, { brokenAt: 1, unfinished: true }],
    ["the same, ended", `${first}\n${second.slice(0, 40)}\n`, { brokenAt: 1 }],
    ["zero bytes at the end", `${first}\n\0\0\0`, { brokenAt: 1, unfinished: true }],
    ["a list", textOf([first, "[1]"]), { brokenAt: 1 }],
    ["nesting that can't be hashed", textOf([deep]), { brokenAt: 0 }],
    ["a missing position", textOf(chainOf(3, (r) => delete r.chainPosition)), { valid: true }],
    [
      "a position skipped",
      textOf(
        chainOf(2, (r, i) => {
          if (i === 1) r.chainPosition = 3;
        }),
      ),
      { brokenAt: 1 },
    ],
    [
      "a position that is text",
      textOf(
        chainOf(1, (r) => {
          // Positions are compared strictly, so the text "1" doesn't match the number 1.
          r.chainPosition = "1";
        }),
      ),
      { brokenAt: 0 },
    ],
    ["no previous hash", textOf(chainOf(1, (r) => delete r.chainPrev)), { brokenAt: 0 }],
  ])("judges %s", (_, text, { unfinished = false, ...expected }: Record<string, unknown>) => {
    const walk = walkEventChainText(text);
    // A write counts as unfinished only if the first invalid line is also the last, isn't JSON and
    // has no line feed. The cut line at index 1 of 2 meets this; with a line feed after it, it is
    // merely broken.
    expect(walk).toMatchObject({ ...expected, lastWriteUnfinished: unfinished });
    // Makes rows that name only `brokenAt` also prove that the log is invalid.
    expect(walk.valid).toBe(!("brokenAt" in expected));
  });
});

describe("the walk of a log file", () => {
  let folder: string;
  let log: string;
  beforeEach(async () => {
    // Results are remembered by path, so a new folder for each test keeps one test from seeing the
    // results of another.
    folder = await mkdtemp(join(tmpdir(), "chain-"));
    log = join(folder, "events.jsonl");
  });
  afterEach(() => rm(folder, { recursive: true }));

  it("caches results, and trusts only the content of the file", async () => {
    const lines = chainOf(4);
    await writeFile(log, textOf(lines.slice(0, 3)));
    const walk = await walkEventChain(log);
    // The same object, not just an equal one: callers may key derived data by it.
    expect(await walkEventChain(log)).toBe(walk);
    expect(await walkEventChain(log, { fresh: true })).not.toBe(walk);

    await appendFile(log, textOf(lines.slice(3)));
    const grown = await walkEventChain(log);
    expect(grown).toMatchObject({ valid: true, length: 4 });
    expect(grown.chained[0]).toBe((await walkEventChain(log)).chained[0]);

    const before = new Date("2026-01-01");
    await utimes(log, before, before);
    const text = await readFile(log, "utf8");
    await writeFile(log, text.replace("r-2", "r-X"));
    // The changed text has the same length, and now the same times too. Only the hash over the
    // bytes can reveal the change.
    await utimes(log, before, before);
    expect(await walkEventChain(log)).toMatchObject({ valid: false, brokenAt: 1 });
    // It would continue what was valid.
    await appendFile(log, textOf(lines.slice(1, 2)));
    // The added record names the first record's hash as its previous one. It still can't repair
    // the log, because after the first invalid line `takeLine` only counts.
    expect(await walkEventChain(log)).toMatchObject({ valid: false, brokenAt: 1 });

    await rm(log);
    expect(await walkEventChain(log)).toMatchObject({ valid: true, length: 0 });
  });

  it("reads only what was added when it is told to, and whole what it can't continue", async () => {
    const lines = chainOf(4);
    const addedOnly = { addedOnly: true };
    await writeFile(log, textOf(lines.slice(0, 2)));
    expect(await walkEventChain(log, addedOnly)).toMatchObject({ valid: true, length: 2 });
    // Changes the first line without changing its length and adds a third. A walk of the added
    // part starts at the remembered size, so it doesn't see the change; the full walk below does.
    await writeFile(log, textOf(lines.slice(0, 3)).replace("r-1", "r-X"));
    const grown = await walkEventChain(log, addedOnly);
    expect(grown).toMatchObject({ valid: true, length: 3 });
    expect(grown.chained.at(-1)?.id).toBe("r-3");
    expect(await walkEventChain(log)).toMatchObject({ valid: false, brokenAt: 0 });

    await writeFile(log, textOf(lines));
    expect(await walkEventChain(log)).toMatchObject({ valid: true, length: 4 });
    // Now shorter than the remembered size, so `readFrom` gives nothing and the whole log is read.
    await writeFile(log, textOf(lines.slice(0, 1)));
    expect(await walkEventChain(log, addedOnly)).toMatchObject({ valid: true, length: 1 });
    // The third record after the first: its previous hash is the second's. The break is reported
    // at 1, not 0, because the count continues from the earlier result.
    await appendFile(log, lines[2] ?? "");
    expect(await walkEventChain(log, addedOnly)).toMatchObject({ valid: false, brokenAt: 1 });
  });

  it("gives every caller the same result, which can't be changed", async () => {
    await writeFile(log, FOREIGN_LOG);
    // Neither call finds a remembered result at the start. The later one joins the running check
    // or takes the result it left, so both get one object.
    const [one, two] = await Promise.all([walkEventChain(log), walkEventChain(log)]);
    expect(one).toBe(two);
    const record = one.chained[0] as JsonObject;
    expect(() => (record.id = "other")).toThrow(TypeError);
    expect(() => (record["9"] = 1)).toThrow(TypeError);
    // The descriptor reads the record's own `__proto__` member, not the inherited prototype.
    // `freezeDeeply` has to reach objects under this name too.
    expect(Object.isFrozen(Reflect.getOwnPropertyDescriptor(record, "__proto__")?.value)).toBe(
      true,
    );
  });
});
