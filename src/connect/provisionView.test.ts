/*
 * Feeds hand-made connect reports to the functions that word them, then runs a replace against a
 * stub bridge. One mixed report, with a confirmed, an unconfirmed and an undetected tool, serves
 * the display tests and both replace tests, so a change to it shifts the counts they expect. The
 * wording is compared as whole strings, so rewording a text in the code means rewording it here
 * too.
 */
import { describe, expect, it } from "vitest";
import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import {
  mergeReplaceReport,
  provisionReportSentence,
  provisionStatusChips,
  replaceOffer,
} from "./provisionView.js";
import { replaceExistingConnections } from "./replaceConnections.js";

/**
 * `ok` looks for the exact status words, so "already-connected (codex mcp get)" alone would leave
 * it false. `more` is spread last and can override each default, `ok` included.
 */
const report = (statuses: Record<string, string>, more: Partial<ProvisionReport> = {}) => {
  const perAgent = Object.entries(statuses).map(([agent, status]) => ({ agent, status }));
  const ok = perAgent.some(({ status }) => ["connected", "already-connected"].includes(status));
  return { ok, source: "bundled", perAgent, chainRecorded: null, ...more } as ProvisionReport;
};

const MIXED = report({
  claude: "connected",
  codex: "already-connected (codex mcp get)",
  cursor: "not-detected",
});

it("shows each tool's connection, and offers to replace those to another record", () => {
  const chips = provisionStatusChips(MIXED);
  expect(chips.map(({ label, statusLabel }) => `${label}: ${statusLabel}`)).toEqual([
    "Claude: Connected",
    "Codex: Found — not confirmed for this record",
    "Cursor: Not detected",
  ]);
  // Only claude is confirmed, which gives 1 of 3. Codex is counted as the one to replace, and
  // cursor adds only to the total.
  expect(provisionReportSentence(MIXED)).toBe(
    "Ostrand is wired into 1 of 3 coding tools. 1 more has an existing connection to replace — see below.",
  );
  expect(replaceOffer(MIXED)?.button).toBe("Replace existing connection");
});

// No status here is a confirmed one, so `ok` is false in each row. The rows leave the failure
// wording at three different points: the helper problem, the refused source and the replaceable
// tool.
describe("a connect that connected nothing", () => {
  it.each<[string, ProvisionReport, string]>([
    [
      "for want of its helper",
      report({}, { connectorProblem: { kind: "absent", files: ["corvane-connect"] } }),
      "This build of Ostrand comes without its connection helper (corvane-connect, the small program that connects your coding tools to Ostrand), so nothing was changed. You can go on without it: agents that Ostrand runs itself need no connection.",
    ],
    [
      "because a request was refused",
      report({}, { source: "refused", error: "Name each tool on its own" }),
      "Connecting didn’t run, so nothing was changed. Name each tool on its own.",
    ],
    [
      "but found one",
      report({ kimi: "differs" }),
      "Ostrand found an existing connection it can’t confirm points at this record, so nothing was changed. Replace it below to connect here.",
    ],
  ])("says so: %s", (_what, shown, sentence) => {
    expect(provisionReportSentence(shown)).toBe(sentence);
  });
});

it("replaces what needs it, and keeps the rest of the report", async () => {
  const asked: unknown[] = [];
  const answer = report({ codex: "connected" }, { chainRecorded: "event 7" });
  const bridge = {
    provisionAgents: async (request?: unknown) => {
      asked.push(request);
      return answer;
    },
  };
  const outcome = await replaceExistingConnections(bridge, MIXED);
  // Claude is confirmed and cursor isn't there, so codex is the only target.
  expect(asked).toEqual([{ targets: ["codex"], force: true }]);
  expect(outcome).toEqual({ ok: true, report: mergeReplaceReport(MIXED, answer) });
  // After the merge codex is "connected" and claude keeps its old status, which makes 2 of 3. The
  // proof chain sentence comes from the answer, as the first report had none.
  expect(outcome.ok && provisionReportSentence(outcome.report)).toBe(
    "Ostrand is wired into 2 of 3 coding tools. The wiring was recorded on the board’s proof chain.",
  );
});

it("says that a replace changed nothing only if that is certain", async () => {
  // A rejected call may have failed before or after the settings were written, so the message must
  // not promise that nothing changed.
  const broken = { provisionAgents: () => Promise.reject(new Error("EPIPE")) };
  expect(await replaceExistingConnections(broken, MIXED)).toEqual({
    ok: false,
    message:
      "The replace didn’t finish, and Ostrand can’t tell whether any tool’s settings were changed. EPIPE. Try Connect my agents again in Settings → Connected apps.",
  });
});
