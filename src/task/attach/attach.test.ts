// @vitest-environment node
import { expect, test } from "vitest";
import { ATTACHED_FILE_MAX_BYTES } from "./attachedSource.js";
import { sampleFolder, samplePriority } from "./folderSample.js";
import { readUploads } from "./uploads.js";

/**
 * A string is a file's content and a nested object is a subfolder, so one literal describes a
 * whole folder.
 */
interface Tree {
  [name: string]: string | Tree;
}

/** Imitates the browser's object for a folder. */
function folderHandle(name: string, tree: Tree): FileSystemDirectoryHandle {
  // Has just what the folder walk uses: names, kinds, `values()` and `getFile()`. The cast is
  // needed because the rest of the interface is absent.
  return {
    name,
    kind: "directory",
    async *values() {
      for (const [entry, content] of Object.entries(tree)) {
        // The file gets no MIME type, so its ending alone decides whether it counts as text.
        yield typeof content === "string"
          ? { name: entry, kind: "file", getFile: async () => new File([content], entry) }
          : folderHandle(entry, content);
      }
    },
  } as unknown as FileSystemDirectoryHandle;
}

const texts = (count: number): Tree =>
  Object.fromEntries(Array.from({ length: count }, (_, at) => [`${at}.txt`, "x"]));

test("keeps the most informative files of a folder, the best first", async () => {
  // Two entries count as skipped: `node_modules` as a whole, by its name, and `logo.png`, which
  // isn't text.
  const shop = {
    docs: { "guide.md": "" },
    src: { "app.py": "print()" },
    "package.json": "{}",
    node_modules: { "left.js": "" },
    "logo.png": "",
  };
  const { files, ...rest } = await sampleFolder(folderHandle("shop", shop), []);
  expect(files.map(({ name }) => name)).toEqual([
    "shop/package.json",
    "shop/src/app.py",
    "shop/docs/guide.md",
  ]);
  expect(rest).toEqual({ skipped: 2, isPartial: false });
});

test("reads no more of a large folder than its limits allow", async () => {
  // `deep` has depth 0 and `d` has depth 4, the last one that is read. `e` would have depth 5.
  const deep = { a: { b: { c: { d: { "in.txt": "", e: { "too-deep.txt": "" } } } } } };
  const walked = await sampleFolder(folderHandle("deep", deep), []);
  expect(walked.files.map(({ name }) => name)).toEqual(["deep/a/b/c/d/in.txt"]);

  // An attached file is passed over without counting as skipped. Of the other 59, the walk reads
  // 48 and then stops, and the best 12 are kept.
  const wide = await sampleFolder(folderHandle("wide", texts(60)), ["wide/0.txt"]);
  expect(wide).toMatchObject({ isPartial: true, skipped: 0 });
  expect(wide.files).toHaveLength(12);
  expect(wide.files.map(({ name }) => name)).not.toContain("wide/0.txt");

  // The walk asks once per entry, so the sixth answer ends it and the five files read so far are
  // still returned.
  let asked = 0;
  const left = await sampleFolder(folderHandle("left", texts(60)), [], () => ++asked <= 5);
  expect(left.files).toHaveLength(5);

  // The limit counts characters, not bytes: 24,576 of the 30,000 are kept, although each takes two
  // bytes in UTF-8.
  const long = await sampleFolder(folderHandle("long", { "a.txt": "ü".repeat(30_000) }), []);
  expect(long.files).toEqual([
    { name: "long/a.txt", text: "ü".repeat(24 * 1024), truncated: true },
  ]);
});

test("ranks a file by the first matching rule", () => {
  // Several names match more than one rule. `src\test` gets 1 because the `src` rule comes before
  // the one for tests, and `docs/audits` gets 8 because it comes before `docs`. `main.go` matches
  // none and gets the default 4.
  const ranked: [name: string, priority: number][] = [
    ["shop/sub/README.md", 0],
    ["shop\\src\\test\\a.ts", 1],
    ["shop/components/a.ts", 2],
    ["shop/a.spec.ts", 3],
    ["shop/docs/audits/a.md", 8],
    ["shop/notes.md", 5],
    ["shop/main.go", 4],
  ];
  expect(ranked.map(([name]) => [name, samplePriority(name)])).toEqual(ranked);
});

test("attaches twenty text files at most, none of them twice", async () => {
  const file = (name: string, text = "x") => new File([text], name);
  const many = Array.from({ length: 25 }, (_, at) => file(`${at}.txt`));
  expect(await readUploads(many, [])).toMatchObject({ files: { length: 20 }, isFull: true });

  // The duplicate `a.txt` is passed over silently, and only the image counts as skipped.
  const again = await readUploads([file("a.txt"), file("photo.png")], [{ name: "a.txt" }]);
  expect(again).toEqual({ files: [], skipped: 1, isFull: false });

  // A text of exactly the limit is whole and has no `truncated` field. One more character causes
  // the cut.
  const atLimit = "x".repeat(ATTACHED_FILE_MAX_BYTES);
  const { files } = await readUploads(
    [file("whole.txt", atLimit), file("cut.txt", `${atLimit}x`)],
    [],
  );
  expect(files.map(({ text, truncated }) => [text?.length, truncated])).toEqual([
    [ATTACHED_FILE_MAX_BYTES, undefined],
    [ATTACHED_FILE_MAX_BYTES, true],
  ]);
});
