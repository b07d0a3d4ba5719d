import { memo, startTransition, useEffect, useMemo, useState } from "react";
import { classNames } from "../../lib/classNames.js";
import "./diff.css";

/** Displays a patch in git's format. */
export function Diff({ patch, className }: { patch: string; className?: string }) {
  const parts = useMemo(() => partsOf(diffLines(patch)), [patch]);
  const [isWhole, setIsWhole] = useState(false);
  useEffect(() => startTransition(() => setIsWhole(true)), []);
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: what scrolls must be reachable by keyboard
    <pre className={classNames("diff", className)} tabIndex={0}>
      {parts.slice(0, isWhole ? undefined : FIRST_PARTS).map((lines, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a patch is replaced as a whole
        <Part key={index} lines={lines} />
      ))}
    </pre>
  );
}

const Part = memo(function Part({ lines }: { lines: readonly DiffLine[] }) {
  return (
    <span style={{ containIntrinsicHeight: `auto ${lines.length * LINE_HEIGHT}em` }}>
      {lines.map(({ kind, text }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a patch is replaced as a whole
        <span key={index} className={kind}>
          {text || " "}
        </span>
      ))}
    </span>
  );
});

const LINE_HEIGHT = 1.6;
const FIRST_PARTS = 3;
const PART_LINES = 100;
const LINE_CHARS = 2000;
const PART_CHARS = 10_000;

/**
 * Splits the patch, so that the beginning appears immediately and only visible parts are laid out.
 * This keeps very long patches fast.
 */
function partsOf(lines: readonly DiffLine[]): DiffLine[][] {
  const parts: DiffLine[][] = [];
  let part: DiffLine[] = [];
  let chars = 0;
  for (const { kind, text } of lines) {
    for (let at = 0; at === 0 || at < text.length; at += LINE_CHARS) {
      if (part.length === 0 || part.length === PART_LINES || chars > PART_CHARS) {
        part = [];
        chars = 0;
        parts.push(part);
      }
      const piece = text.slice(at, at + LINE_CHARS);
      part.push({ kind, text: piece });
      chars += piece.length;
    }
  }
  return parts;
}

interface DiffLine {
  kind: "meta" | "hunk" | "context" | "add" | "del";
  text: string;
}

/** Characters that display text in a different order than it is processed. */
const REORDERING = /[\u202a-\u202e\u2066-\u2069]/g;

const HUNK_RE = /^@@ -\d+(?:,(\d+))? \+\d+(?:,(\d+))? @@/;

/**
 * Uses the line counts of each hunk, because a line with `---` is a file name only outside of
 * hunks; inside, it is a removed line that began with two dashes. The counts may be wrong or
 * missing in patches that agents write by hand.
 */
export function diffLines(patch: string): DiffLine[] {
  let removedLeft = 0;
  let addedLeft = 0;
  return patch
    .replace(/\n$/, "")
    .replace(REORDERING, (sign) => `\\u${sign.charCodeAt(0).toString(16)}`)
    .split("\n")
    .map((text) => {
      const hunk = HUNK_RE.exec(text);
      const isWithin = (removedLeft > 0 || addedLeft > 0) && !text.startsWith("diff --git ");
      if (hunk || !isWithin) {
        removedLeft = hunk ? Number(hunk[1] ?? 1) : 0;
        addedLeft = hunk ? Number(hunk[2] ?? 1) : 0;
        return { kind: kindOutsideHunk(text), text };
      }
      if (text.startsWith("\\")) return { kind: "meta", text };
      if (!text.startsWith("+")) removedLeft -= 1;
      if (!text.startsWith("-")) addedLeft -= 1;
      const kind = text.startsWith("+") ? "add" : text.startsWith("-") ? "del" : "context";
      return { kind, text };
    });
}

function kindOutsideHunk(text: string): DiffLine["kind"] {
  if (/^(?:diff --git |index |--- |\+\+\+ |\\)/.test(text)) return "meta";
  if (text.startsWith("@@")) return "hunk";
  if (text.startsWith("+")) return "add";
  return text.startsWith("-") ? "del" : "context";
}
