/*
 * Mounts the panel against a fake `tavrin` global and reads the page as an operator would: the
 * install state first, then the outcome of Try it. The `guard` helper stubs the bridge before it
 * renders, since the panel looks the bridge up during rendering. The last table needs no DOM; it
 * passes a fixed `now` to the age text and the recheck delay.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, it, vi } from "vitest";
import type { ConnectorProblem, ProvisionReport } from "../../common/agents/connectStatus.js";
import type { GuardDryRunResult, GuardInstallState } from "../../common/guard/guardStatus.js";
import { GuardProofPanel } from "./GuardProofPanel.js";
import { guardAnsweredLine, guardStatusRecheckDelay } from "./guardLook.js";

// Without both steps, markup or a stubbed bridge from one test would still be there in the next.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const REPORT: ProvisionReport = {
  ok: true,
  source: "bundled",
  perAgent: [{ agent: "claude", status: "connected" }],
  chainRecorded: null,
};
const INSTALLED: GuardInstallState = {
  state: "installed",
  program: "/opt/guard",
  multiplexed: false,
  board: "/b",
};

function guard(install: GuardInstallState, dryRun?: GuardDryRunResult) {
  const bridge = { guardStatus: async () => install, guardDryRun: async () => dryRun };
  vi.stubGlobal("tavrin", bridge);
  render(<GuardProofPanel report={REPORT} />);
}

it("tries an example on the real guard", async () => {
  const verdict = {
    decision: "deny",
    title: "No wipes",
    why: "It deletes all",
    rule: "r1",
  } as const;
  guard(INSTALLED, { ok: true, example: "rm -rf ~", verdict: { ...verdict, also: ["r2"] } });
  await screen.findByText("Guard installed in Claude Code.");
  // The installed view turns Check again off, so only Try it is on offer.
  expect(screen.queryByRole("button", { name: "Check again" })).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Try it" }));
  await screen.findByText("The guard refused it.");
  expect(screen.getByText("Rule r1 · also: r2")).toBeTruthy();
});

it("says how the guard is set up when it couldn't be asked", async () => {
  const blocked = {
    reason: "program-blocked",
    program: "C:\\g\\guard.exe",
    detail: "EACCES",
  } as const;
  // A blocked program says more about the setup than about the example, so the panel's finding
  // changes to the blocked state, whose view has no Try it.
  guard(INSTALLED, { ok: false, example: "rm -rf ~", ...blocked });
  fireEvent.click(await screen.findByRole("button", { name: "Try it" }));
  await screen.findByText("Claude Code’s guard can’t run: its program was blocked.");
  expect(screen.queryByRole("button", { name: "Try it" })).toBeNull();
});

it("hides the guard where it can't be asked", () => {
  vi.stubGlobal("tavrin", { guardStatus: () => Promise.reject(new Error("asked")) });
  const absent: ConnectorProblem = { kind: "absent", files: ["corvane-connect"] };
  const { container } = render(
    <GuardProofPanel report={{ ...REPORT, ok: false, connectorProblem: absent }} />,
  );
  expect(container.innerHTML).toBe("");
});

// The delay is clamped to 1,000–60,000 ms. A 20 s old check has 40,000 ms left; one dated 5 s
// ahead would give 65,000 and is cut to 60,000.
it.each([
  [59 * 60_000 + 59_000, "59 minutes ago", 1_000],
  [-5_000, "less than a minute ago", 60_000],
  [120 * 60_000, "2 hours ago", 1_000],
  [20_000, "less than a minute ago", 40_000],
])("a check from %d ms ago is shown as %j and repeated in %d ms", (age, ago, delay) => {
  const look = { kind: "answered", install: INSTALLED, checkedAt: 1e9 - age } as const;
  expect(guardAnsweredLine(look, 1e9)).toEqual([`Claude Code’s guard answered a test ${ago}.`]);
  expect(guardStatusRecheckDelay(look, 1e9)).toBe(delay);
});
