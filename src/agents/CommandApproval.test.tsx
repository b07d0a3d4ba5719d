/*
 * Runs the approval hook and its view together against an in-memory board whose command can change
 * behind the user's back. Approval is tied to a fingerprint, so the tests change the command
 * between reading and clicking and expect a refusal. They also cover a failed revocation and an
 * agent without a command.
 */
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, it } from "vitest";
import { CommandApproval } from "./CommandApproval.js";
import { type CommandSource, type ShownCommand, useCommandApproval } from "./useCommandApproval.js";

const TEXTS = {
  approved: "Approved.",
  notApproved: "Not approved.",
  approve: "Approve",
  approving: "Approving…",
  revoke: "Revoke",
  revoking: "Revoking…",
};

/** Simulates a board on which another program can change the command. */
function board(text: string | null) {
  // A null text also gives a null fingerprint, which stands for an agent that has no command of
  // its own.
  const stored: ShownCommand = { text, fingerprint: text && `print of ${text}`, approved: false };
  const change = (next: string) => {
    // Changes the stored object in place, so the source keeps its identity and only its answers
    // differ. The approval is withdrawn too, as it belonged to the old text.
    Object.assign(stored, { text: next, fingerprint: `print of ${next}`, approved: false });
  };
  const source: CommandSource = {
    // Returns a copy, so that a later approval can't alter what the component already holds.
    read: async () => ({ ...stored }),
    async approve(fingerprint) {
      if (fingerprint !== stored.fingerprint) return "The command changed.";
      stored.approved = true;
      return null;
    },
    // Fails without touching the stored approval, so the command remains approved.
    revoke: async () => Promise.reject(new Error("The disk is full")),
  };
  return { source, change };
}

function Card({ source, version }: { source: CommandSource; version?: string }) {
  return <CommandApproval approval={useCommandApproval(source, version)} texts={TEXTS} />;
}

it("approves only the command that is on screen", async () => {
  // U+202E reverses the direction of the text after it and is itself invisible, so it must appear
  // as a code. The 500 repeats and the anchored pattern make sure that a long command isn't cut.
  const { source, change } = board(`run \u202e${"long-".repeat(500)}`);
  render(<Card source={source} />);
  await screen.findByText("Not approved.");
  expect(screen.getByText(/^run \[U\+202E\](long-){500}$/)).toBeTruthy();

  // The screen still holds the old fingerprint, so the first click is refused and the new command
  // appears. The second click sends the new fingerprint and succeeds, which must also clear the
  // alert.
  change("run something else");
  fireEvent.click(screen.getByRole("button", { name: "Approve" }));
  await screen.findByText("The command changed.");
  expect(screen.getByText("run something else")).toBeTruthy();
  expect(screen.getByText("Not approved.")).toBeTruthy();

  fireEvent.click(screen.getByRole("button", { name: "Approve" }));
  await screen.findByText("Approved.");
  expect(screen.queryByRole("alert")).toBeNull();
});

it("keeps showing why an approval was refused when the new command arrives", async () => {
  const { source, change } = board("run it");
  const { rerender } = render(<Card source={source} version="1" />);
  const approve = await screen.findByRole("button", { name: "Approve" });
  change("run something else");
  fireEvent.click(approve);
  // The version changes straight after the click, before the refusal is on screen, and once more
  // afterwards. The message has to outlast both changes, or the user would see a different command
  // without learning why.
  rerender(<Card source={source} version="2" />);
  await screen.findByText("The command changed.");
  rerender(<Card source={source} version="3" />);
  await screen.findByText("run something else");
  expect(screen.getByText("The command changed.")).toBeTruthy();
});

it("says that a revocation failed", async () => {
  const { source } = board("run it");
  render(<Card source={source} />);
  fireEvent.click(await screen.findByRole("button", { name: "Approve" }));
  fireEvent.click(await screen.findByRole("button", { name: "Revoke" }));
  await screen.findByText("The disk is full.");
  // The view must not claim a revocation that didn't happen.
  expect(screen.getByText("Approved.")).toBeTruthy();
});

it("shows nothing for an agent without a command of its own", async () => {
  const { source } = board(null);
  const { container } = render(<Card source={source} />);
  await waitFor(() => expect(container.innerHTML).toBe(""));
});
