/*
 * Runs the shared workspaces page against the real team client and draft functions, with a hosted
 * service that lives in the test. `openTeams` wires these together, and the `signInAs` it returns
 * must be called before anything is pressed, because it renders the page. What outlasts a change
 * of account is in the service and the draft folder; the page itself is rendered anew each time.
 * The tests act through buttons and labelled fields, as an operator would.
 */
import { cleanup, fireEvent, render, screen, waitFor, within } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test, vi } from "vitest";
import { clearDraft, readDraft, saveDraft } from "../../main/account/messageDrafts.js";
import { handleLogout } from "../../main/account/signOut.js";
import { openHostedAccount } from "../../main/hosted/testing/hostedService.js";
import { playTeams } from "../../main/hosted/testing/teamService.js";
import { requestTeam } from "../../main/hosted/workspaces/teamClient.js";
import { SharedWorkspacesPage } from "./SharedWorkspacesPage.js";

// The page is unmounted before the stubbed globals go, so that nothing still mounted has to run
// without them.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The number becomes the last digit of the UUID, so it must be a single digit: 2 gives an id that
 * ends in `0002`, while 10 would make the id too long.
 */
const tenantOf = (number: number) => `7d2f9a10-0000-4000-8000-00000000000${number}`;

/**
 * Opens the page with the real team client and draft store, and a service with several accounts.
 */
async function openTeams() {
  // The test environment of the page has its own `Uint8Array`, which the main process's buffers
  // aren't instances of.
  vi.stubGlobal("Uint8Array", Object.getPrototypeOf(Buffer));
  const hosted = await openHostedAccount();
  const { service, account, signIn } = hosted;
  const teams = playTeams(service);
  const drafts = { folder: account.store.folder, secrets: account.store.secrets };
  // The email is read from the service at each call, so the drafts follow the account that
  // `signInAs` set last.
  const place = { ...drafts, accountEmail: async () => String(service.email) };
  vi.stubGlobal("tavrin", {
    teamRequest: (request: unknown) => requestTeam(account, request),
    draftRead: ({ scope }: { scope: string }) => readDraft(place, scope),
    draftSave: ({ scope, draft }: { scope: string; draft: unknown }) =>
      saveDraft(place, scope, draft),
    draftClear: ({ scope, messageId }: { scope: string; messageId: string }) =>
      clearDraft(place, scope, messageId),
  });
  // The identity changes between logout and sign-in, so the logout still belongs to the old
  // account and the sign-in to the new one. The same number twice gives a new session of the same
  // account.
  async function signInAs(number: number): Promise<void> {
    cleanup();
    await handleLogout(account);
    service.email = `user-${number}@example.com`;
    service.claims = { sub: `user-${number}`, tenant_id: tenantOf(number) };
    await signIn();
    render(
      <MemoryRouter>
        <SharedWorkspacesPage />
      </MemoryRouter>,
    );
  }
  return { teams, signInAs, readDraft: (scope: string) => readDraft(place, scope) };
}

/** Clicks the button as soon as the page isn't busy. */
async function press(name: string | RegExp): Promise<void> {
  const button = await screen.findByRole("button", { name });
  // `findByRole` finds a disabled button too, and a click on it would be lost.
  await waitFor(() => expect(button.getAttribute("aria-disabled")).toBeNull());
  fireEvent.click(button);
}

const fill = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });

test("lets a second account join with a code, and shows the workspace once it is admitted", async () => {
  const { signInAs } = await openTeams();
  await signInAs(1);
  await screen.findByText(/No shared workspaces were returned/);
  fill("Workspace name", " Payments ");
  await press("Create workspace");
  await press(/^Payments/);
  await press("Create invitation code");
  const code = (await screen.findByText(/^inv_/)).textContent;

  await signInAs(2);
  await screen.findByText(/No shared workspaces were returned/);
  fill("Invitation code", code);
  await press("Use invitation code");
  await screen.findByText(/still has to admit this account/);

  await signInAs(1);
  await press(/^Payments/);
  await press("Admit");
  await screen.findByText("user-2 is now a contributor.");
  const members = screen.getByRole("region", { name: "Workspace members" });
  // The owner and the account that was just admitted.
  expect(within(members).getAllByRole("listitem")).toHaveLength(2);

  await signInAs(2);
  await press(/^Payments.*owned by another account/);
  await screen.findByText(/Conversation is not available yet/);
  // The invite panel needs the role `policy_owner`, and this account joined as a contributor.
  expect(screen.queryByText("Invite someone")).toBeNull();
});

test("sends a message whose answer was lost only once, even after a restart", async () => {
  const { teams, signInAs, readDraft: draftOf } = await openTeams();
  await signInAs(1);
  fill("Workspace name", "Payments");
  await press("Create workspace");
  await press(/^Payments/);
  await screen.findByText(/No messages in this part/);
  teams.losesNextAnswer = true;
  // `AKIA` and eight times `A1` make 20 characters, which has the form of an AWS access key id, so
  // the redaction has to replace it.
  const secret = `AKIA${"A1".repeat(8)}`;
  fill("Message your team", ` The key is ${secret} `);
  await press("Send message");
  await screen.findByText(/could not be confirmed/);
  // Waits for the delayed save of the draft, which must not remove the message's id.
  await new Promise((resolve) => setTimeout(resolve, 700));

  // In another session only the draft knows about the message, as after a restart.
  await signInAs(1);
  await press(/^Payments/);
  await press("Retry delivery");
  await screen.findByRole("button", { name: "Send message" });
  // A retry stored under a second id would land in `others` and fail the comparison.
  const [message, ...others] = teams.messages.values();
  expect([message?.text, ...others]).toEqual(["The key is [REDACTED aws_access_key]"]);
  expect(await draftOf(`team:${message?.workspaceId}`)).toEqual({ ok: true, draft: null });
});
