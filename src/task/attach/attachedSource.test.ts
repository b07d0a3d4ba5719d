/*
 * Checks what becomes of an intake: the text built from it, the short source that names it, and
 * the message about what was left out. The intakes are plain objects, and the real redaction and
 * secret file rules run on them, so the expected texts depend on those rules too. The last two
 * tables check how file names, MIME types and addresses are classified.
 */
import { expect, test } from "vitest";
import {
  attachedSource,
  buildAttachedContext,
  hasIntake,
  isTextAttachment,
  leftOutText,
  looksLikeRepoUrl,
  type SourceIntake,
  sourceFromIntake,
} from "./attachedSource.js";

const filesOf = (...names: string[]) => names.map((name) => ({ name, text: `in ${name}` }));

test("includes what is attached, without secret files and credentials", () => {
  // Each entry takes a different path: two files are excluded by name, `app.ts` lies under the
  // folder and counts as sampled, `long.md` lies outside it, and `image.png` has no text and so
  // gets no section.
  const intake: SourceIntake = {
    link: { kind: "repo", target: " https://x/shop.git " },
    folder: "C:\\shop\\",
    pasted: "api_key=abcdefgh1",
    files: [
      ...filesOf(".env", "prod.pem", "C:\\shop\\app.ts"),
      { name: "long.md", text: "a", truncated: true },
      { name: "image.png" },
    ],
  };
  // Splitting at blank lines works because none of these texts contains one. The notes stand
  // before the file texts, but their redaction count covers those texts as well.
  expect(buildAttachedContext(intake)?.split("\n\n")).toEqual([
    "Repository: https://x/shop.git",
    "Working folder: C:\\shop\\",
    "Pasted context:\napi_key=[REDACTED]",
    expect.stringMatching(/^Sampled folder context: 1 text\/code file read in-browser\./),
    "2 file(s) matching secret patterns (.env, private keys, credentials) were EXCLUDED from this sample and never left the machine.",
    "1 credential-like value(s) in the attached content were REDACTED before it left the machine.",
    "--- C:\\shop\\app.ts ---\nin C:\\shop\\app.ts",
    "--- long.md (truncated) ---\na",
  ]);
  expect(leftOutText(intake, attachedSource(intake))).toBe(
    "only the beginning of long.md is kept; left out, because such files usually hold secrets: .env, prod.pem; without 1 passage that looks like a password or key",
  );
  // 200,000 characters exceed the limit of 163,840. The note about the cut is added after the kept
  // part, so it starts at exactly that position.
  const long = { pasted: "a ".repeat(100_000), files: [] };
  const source = attachedSource(long);
  expect(source?.context?.split("\n\n").at(-1)).toMatch(/^\[attached context truncated/);
  expect(source?.context?.indexOf("\n\n[attached")).toBe(160 * 1024);
  expect(leftOutText(long, source)).toBe("only the first 160,000 characters of all texts fit");
});

test("uses the most important attachment as the project's source", () => {
  const pasted = " text ";
  const files = filesOf("a", "b", "c", "d", "main.py");
  const link = { kind: "url", target: " https://x " } as const;
  // The folder wins although a link and files are there too. Each following case leaves out the
  // winner of the one before.
  expect(sourceFromIntake({ folder: " /shop ", link, files })).toEqual({
    kind: "folder",
    target: "/shop",
  });
  expect(sourceFromIntake({ link, files })).toEqual({ kind: "url", target: "https://x" });
  // Only three names are listed, but all files are checked for code: `main.py` makes this an
  // `app-export` although it is hidden in "+2 more".
  expect(sourceFromIntake({ pasted, files })).toEqual({
    kind: "app-export",
    target: "5 files: a, b, c +2 more",
  });
  expect(sourceFromIntake({ files: filesOf("notes.md") })?.kind).toBe("docs");
  expect(sourceFromIntake({ pasted, files: [] })?.target).toBe("Pasted context");
  // Blank text counts as nothing, so neither a source nor a context results.
  const nothing = { pasted: " ", folder: "", files: [] };
  expect([sourceFromIntake(nothing), buildAttachedContext(nothing)]).toEqual([
    undefined,
    undefined,
  ]);
  expect(hasIntake(nothing)).toBe(false);
});

// `Dockerfile` has no dot and therefore no ending, and for `a.ts/x` only the last part of the path
// counts.
test.each([
  [isTextAttachment, [".gitignore", "a.b/App.TSX"], ["Dockerfile", "a.ts/x", "photo.png"]],
  [looksLikeRepoUrl, ["git@host:a/b", "https://gitlab.example/x"], ["https://example.com"]],
])("%o", (judge, yes, no) => {
  // Comparing the wrongly judged texts with an empty list makes a failure show which ones they
  // are.
  expect(yes.filter((text) => !judge(text))).toEqual([]);
  expect(no.filter((text) => judge(text))).toEqual([]);
});

// The type or the ending is enough on its own. The `.docx` type contains "xml", but not directly
// after a slash or plus sign, so it doesn't match.
test.each([
  ["x", "image/svg+xml", true],
  ["x.ts", "video/mp2t", true],
  ["x.mp4", "video/mp4", false],
  ["x.docx", "application/vnd.openxmlformats-officedocument", false],
])("treats %s with the type %s as text: %s", (name, type, isText) => {
  expect(isTextAttachment(name, type)).toBe(isText);
});
