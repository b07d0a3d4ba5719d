/*
 * Draws the content of an artifact according to its kind. The artifact first passes through a step
 * that shortens piles of combining marks, and the result alone is drawn, so the branches below
 * needn't care about them. Written text goes into quotes, diffs and logs, while designs and
 * renderings go to a sandboxed preview. A remainder, if the artifact has one, follows as a hint.
 */
import { useMemo } from "react";
import { mapTexts } from "../../../common/lib/mapTexts.js";
import { Chip } from "../../components/ui/Chip.js";
import { Diff } from "../../components/ui/Diff.js";
import { Log } from "../../components/ui/Log.js";
import { Quote } from "../../components/ui/Quote.js";
import { escapedName } from "../../lib/fileNames.js";
import type { Artifact, ReportPayload } from "../../project/artifact.js";
import { SEVERITY_TONES } from "../state/artifactView.js";
import { ArtifactTable } from "./ArtifactTable.js";
import { SandboxedPreview } from "./SandboxedPreview.js";
import "./artifacts.css";

/**
 * Shows everything that an agent returned. Text is always shown as text, even if it contains
 * markup.
 */
export function ArtifactBody({ artifact }: { artifact: Artifact }) {
  // Kept until another artifact object is passed, so a mere re-render doesn't go through all the
  // texts again.
  const shown = useMemo(() => mapTexts(artifact, withoutTowers), [artifact]);
  return (
    <div className="artifact-body stack">
      <Content artifact={shown} />
      {shown.rest && <p className="hint">… {shown.rest}</p>}
    </div>
  );
}

/**
 * A letter with thousands of accents takes the browser seconds to draw. No language needs that
 * many.
 */
function withoutTowers(text: string): string {
  // Keeps the first 16 marks of a run: of 20, the last 4 go. A run of exactly 16 stays, because
  // the pattern needs at least one more. The u flag is what makes \p{M} a class of marks.
  return text.replace(/(\p{M}{16})\p{M}+/gu, "$1");
}

function Content({ artifact: { kind, payload } }: { artifact: Artifact }) {
  // Kind and payload are taken apart in the parameter, yet each case still narrows the payload to
  // its own type.
  switch (kind) {
    case "prose":
      return <Quote className="as-written">{payload.text}</Quote>;
    case "document":
      return (
        <>
          {payload.title && <h3>{payload.title}</h3>}
          <Quote className="as-written">{payload.markdown}</Quote>
        </>
      );
    case "report":
      return <Report report={payload} />;
    // The file line is left out for a missing or empty list. An empty diff gets a sentence instead
    // of a blank area.
    case "code":
      return (
        <>
          {payload.files && payload.files.length > 0 && (
            <p className="measured muted">{payload.files.map(escapedName).join("  ·  ")}</p>
          )}
          {payload.diff ? <Diff patch={payload.diff} /> : <p>No diff in this return.</p>}
        </>
      );
    case "data":
      // A table wins over JSON if both are there.
      if (payload.table) return <ArtifactTable table={payload.table} />;
      // Compares with undefined, so an empty object is still data and is printed as {}.
      if (payload.json === undefined) return <p>No data in this return.</p>;
      return <Log>{JSON.stringify(payload.json, null, 2)}</Log>;
    case "design":
    // Both kinds share one preview, which gets the payload as it is and has to tell its forms
    // apart.
    case "rendering":
      return <SandboxedPreview design={payload} />;
    case "decision":
      return (
        <>
          <Quote className="as-written">{payload.prompt}</Quote>
          {payload.options && (
            <ul>
              {payload.options.map((option) => (
                <li key={option}>› {option}</li>
              ))}
            </ul>
          )}
        </>
      );
  }
}

/**
 * Findings and text are independent: a report without findings says so and still shows its text.
 * The rule between them appears only if there is text.
 */
function Report({ report: { findings, markdown } }: { report: ReportPayload }) {
  return (
    <>
      {findings.length === 0 && <p>No structured findings.</p>}
      <ul className="findings">
        {findings.map(({ severity, title, ref }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a report never changes
          <li key={index}>
            <Chip tone={SEVERITY_TONES[severity]}>{severity}</Chip>
            <span>
              {title}
              {ref && <small className="measured muted">{ref}</small>}
            </span>
          </li>
        ))}
      </ul>
      {markdown && (
        <>
          <hr />
          <Quote className="as-written">{markdown}</Quote>
        </>
      )}
    </>
  );
}
