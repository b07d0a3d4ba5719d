/*
 * Tests attaching sources with a folder whose reading the test can hold open, finish or fail. A
 * small component shows the attach control next to the target taken from the same draft, so the
 * tests see what would be sent as well as what the panel displays. Drafts are kept outside the
 * components and are cleared after each test.
 */
import { File } from "node:buffer";
import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { forgetDrafts, useDraft } from "../../lib/drafts.js";
import { projectsStore } from "../../project/projectsStore.js";
import { sendThreadDraft } from "../thread/threadDraft.js";
import { attachedDraft, sourceFromIntake } from "./attachedSource.js";
import { SourceContextAttach } from "./SourceContextAttach.js";

const press = (name: string | RegExp) => fireEvent.click(screen.getByRole("button", { name }));

/** The place of the text that the folder belongs to. */
let place = "a";

function Work() {
  // Subscribes to the draft that the control changes, so the output follows without any props
  // between the two.
  const [intake] = useDraft(attachedDraft, place);
  return (
    <>
      <SourceContextAttach place={place} web />
      <output>{sourceFromIntake(intake)?.target}</output>
    </>
  );
}

afterEach(forgetDrafts);

/** Lets the operator choose a folder. The test decides when reading it ends. */
async function chooseSlowFolder() {
  let end = (_file: File) => {};
  let fail = (_error: Error) => {};
  // The folder's listing waits for this promise before it yields its only file, which keeps the
  // reading unfinished until end or fail is called.
  const read = new Promise<File>((resolve, reject) => {
    end = resolve;
    fail = reject;
  });
  window.showDirectoryPicker = async () =>
    ({
      name: "shop",
      async *values() {
        const file = await read;
        yield { name: file.name, kind: "file", getFile: async () => file };
      },
    }) as unknown as FileSystemDirectoryHandle;
  render(<Work />);
  press(/Attach/);
  press("Folder");
  press("Choose local folder…");
  // Returning only now ensures that the picker has answered and the reading has begun.
  await screen.findByText("Reading shop…");
  return { end: () => end(new File(["x"], "a.md")), fail };
}

test("attaches a folder while it is still being read, and leaves the panel as it is", async () => {
  const { end } = await chooseSlowFolder();
  expect(screen.getByText("shop", { selector: "output" })).toBeTruthy();
  press("Change");
  // The operator moves to another tab before the reading ends. Its end may add a notice but must
  // not switch back to the folder tab.
  press("Link");
  end();
  await screen.findByText(/^Folder selected/);
  expect(screen.getByRole("textbox", { name: /Repo/ })).toBeTruthy();
});

test("keeps the keyboard focus when it opens and closes", async () => {
  render(<Work />);
  for (const [pressed, next] of [
    [/^Attach/, "Link"],
    ["Done", /^Attach/],
  ] as const) {
    screen.getByRole("button", { name: pressed }).focus();
    press(pressed);
    // The pressed button disappears with its face, so focus has to move to a button of the next
    // one.
    await waitFor(() =>
      expect(document.activeElement).toBe(screen.getByRole("button", { name: next })),
    );
  }
});

test("sends a folder with all that it holds, although reading it takes time", async () => {
  const { get, create } = projectsStore.getState();
  // The draft's place is the project's id, which is how sending finds the project. It must be set
  // before the control is rendered.
  ({ id: place } = create({ ask: "Sell tea", workflow: "build" }));
  const { end } = await chooseSlowFolder();
  const sent = sendThreadDraft(place);
  // Sending waits for the folder, so the project has no source until the reading ends.
  expect(get(place)?.source).toBeUndefined();
  end();
  expect(await sent).toBe(true);
  expect(get(place)?.source).toMatchObject({
    target: "shop",
    context: expect.stringContaining("--- shop/a.md ---"),
  });
});

test("says why a folder can't be read, and doesn't attach it", async () => {
  const { fail } = await chooseSlowFolder();
  fail(new Error("The folder is gone."));
  await screen.findByText("The folder is gone.");
  // The name appears as soon as reading starts, so a failure has to take it away again.
  expect(screen.queryByText("shop", { selector: "output" })).toBeNull();
});
