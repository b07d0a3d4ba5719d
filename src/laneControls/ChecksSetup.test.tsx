/*
 * Renders the checks banner against a stubbed `tavrin` bridge, so each test decides what a look at
 * the repository finds. The tests cover a repository without checks, one whose committed file
 * can't run, and one with uncommitted edits.
 */
import { act, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { ChecksSetup } from "./ChecksSetup.js";

// Without this, the bridge stubbed by one test would still be there in the next.
afterEach(() => vi.unstubAllGlobals());

test("looks at the repository once when the operator comes back, and offers nothing that he has done", async () => {
  const checks = [{ name: "test", command: ["npm", "test"] }];
  const found = { root: "/shop", config: { checks }, existingPresent: false, notes: [] };
  const generateVerifyConfig = vi.fn(async () => ({ ...found, commit: "not_committed" }));
  vi.stubGlobal("tavrin", { generateVerifyConfig });
  render(<ChecksSetup repo="/shop" />);
  // Clears the count before the step, so the result is the number of looks that this step alone
  // caused. The async `act` lets the promises and state updates that follow settle first.
  const looksAfter = async (step: () => void) => {
    generateVerifyConfig.mockClear();
    await act(async () => step());
    return generateVerifyConfig.mock.calls.length;
  };
  const comeBack = () => void window.dispatchEvent(new Event("focus"));
  await screen.findByText("Set up checks");
  expect(await looksAfter(comeBack)).toBe(1);
  expect(await looksAfter(() => screen.getByText("Set up checks").click())).toBe(1);
  // The proposal is open now, and the banner's own focus handler acts only while idle. A count of
  // 2 would mean that two places look at once.
  expect(await looksAfter(comeBack)).toBe(1);
  // The focus goes on to the button below, so a screen reader learns of them only here.
  expect(screen.getByRole("status").textContent).toBe("test — npm test");
  // From here on a look finds the checks committed. Cancel closes the proposal and reads again,
  // and this fresh result is what takes the banner away.
  generateVerifyConfig.mockResolvedValue({ ...found, commit: "in_last_commit" });
  await act(async () => screen.getByText("Cancel").click());
  expect(screen.queryByTestId("checks-setup")).toBeNull();
});

// The problem comes without a full stop and the banner's sentence adds one. As the list of checks
// is empty, the proposal that opens has no button to write, and its text has to show an example
// command instead.
test("says before the start why no committed check can run", async () => {
  const found = { root: "/shop", config: { checks: [] }, existingPresent: true, notes: [] };
  const problem = "checks[0].command must be a list";
  const generateVerifyConfig = async () => ({ ...found, commit: "in_last_commit", problem });
  vi.stubGlobal("tavrin", { generateVerifyConfig });
  render(<ChecksSetup repo="/shop" />);
  await screen.findByText("No check can run: checks[0].command must be a list.");
  await act(async () => screen.getByText("Set up checks").click());
  screen.getByText(/"command": \["npm", "--prefix", "backend", "test"\]/);
});

// `lookAtGitFolder` is stubbed too, because `GitCommands` shows no commands until its look at the
// folder has come back. With `leadBack` null, no command is put before the two that commit the
// file.
test("says that agents still get the earlier version of edited checks, and how to commit them", async () => {
  const found = { root: "/shop", config: { checks: [] }, existingPresent: true, notes: [] };
  vi.stubGlobal("tavrin", {
    generateVerifyConfig: async () => ({ ...found, commit: "changed" }),
    lookAtGitFolder: async () => ({ problem: null, leadBack: null }),
  });
  render(<ChecksSetup repo="/shop" />);
  await screen.findByText(/^Your changes to .*runs use that version until you commit this one/);
  await screen.findByText(/^git -C "?\/shop"? add \.corvane\/verify\.json/);
  expect(screen.queryByText("Set up checks")).toBeNull();
});
