/*
 * Runs the paste form on the real projects store and page store, with a stub on window in place of
 * the bridge. openForm creates a project whose agents were all sent one task, then opens the form
 * by setting pastedAgentId. The tests follow the text through a failed save, a retry, and a save
 * that finishes after the form has moved on to another agent.
 */
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { boardClient } from "../../board/useBoard.js";
import { projectsStore, useProjects } from "../../project/projectsStore.js";
import { createTaskPageStore, TaskPageContext } from "../state/taskPageStore.js";
import { PasteReturnDialog } from "./PasteReturnDialog.js";

// The bridge stub sits on the window that the tests share, so it has to be removed by hand;
// cleanup takes away just the rendered form.
afterEach(() => {
  cleanup();
  Reflect.deleteProperty(window, "tavrin");
});

/**
 * Reads the project from the store, so that the form sees the lanes as later updates leave them.
 */
function OpenProject({ id }: { id: string }) {
  const project = useProjects(({ byId }) => byId[id]);
  return project && <PasteReturnDialog project={project} />;
}

/** Opens the form for the first of these agents. */
function openForm(ingest: unknown, agents: readonly string[]) {
  Object.assign(window, { tavrin: { ingestManualAgentReturn: ingest } });
  // Without a folder path, save stops with a message and never reaches the bridge.
  boardClient.setState({ folderPath: "/board" });
  const { create, updateCrewStatus } = projectsStore.getState();
  const { id } = create({ ask: "Sort", workflow: "build", agents: [...agents] });
  const sent = { status: "sent", taskId: "TASK-0007" } as const;
  updateCrewStatus(
    id,
    agents.map((agent) => ({ id: agent, ...sent })),
  );
  const page = createTaskPageStore();
  page.setState({ pastedAgentId: agents[0] ?? null });
  render(
    <TaskPageContext value={page}>
      <OpenProject id={id} />
    </TaskPageContext>,
  );
  return { id, page };
}

const signal = { at: "2026-03-02T10:00:00.000Z", state: "RETURNED", verdict: "Sorted" };
const paste = (value: string) =>
  fireEvent.change(screen.getByRole("textbox"), { target: { value } });
const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));

test("saves an answer exactly as pasted, and keeps it in the form until it is saved", async () => {
  const ingest = vi
    .fn()
    .mockRejectedValueOnce(new Error("ingestManualAgentReturn: the board is not started"))
    .mockResolvedValue({ signal, reportPath: "/board/report.md", warning: "Saved, but late." });
  const { id } = openForm(ingest, ["cursor"]);
  const save = () => press("Save return");
  // Blank text counts as no answer, although it isn't empty.
  paste(" \n");
  save();
  await screen.findByText("Paste the Cursor response first.");
  expect(ingest).not.toHaveBeenCalled();

  paste("\n\nSorted.");
  save();
  await screen.findByText(/the board is not started\.$/);
  // Nothing is pasted again before this second attempt, so it succeeds only if the failed one left
  // the text in the field.
  save();
  await vi.waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect(ingest).toHaveBeenLastCalledWith(
    expect.objectContaining({ taskId: "TASK-0007", agentId: "cursor", body: "\n\nSorted." }),
  );
  const { crewStatus, chat = [] } = projectsStore.getState().get(id) ?? {};
  expect(crewStatus).toMatchObject([{ status: "returned", returnState: "RETURNED" }]);
  expect(chat.at(-1)?.body).toBe("Cursor return saved to:\n/board/report.md\nSaved, but late.");
});

test("leaves another agent's form alone when an answer is saved late", async () => {
  // The test resolves the save by hand, so it can change agents while the request is still
  // pending.
  let answer = (_saved: object) => {};
  const saved = new Promise<object>((resolve) => {
    answer = resolve;
  });
  const { id, page } = openForm(() => saved, ["cursor", "codex"]);
  paste("Sorted.");
  press("Save return");
  // Closing takes the form away in the middle of the save, and its text becomes the draft for
  // cursor.
  press("Cancel");
  act(() => page.setState({ pastedAgentId: "codex" }));
  paste("Half of an answer");
  answer({ signal, reportPath: "/board/report.md" });
  await vi.waitFor(() => {
    const [cursor] = projectsStore.getState().get(id)?.crewStatus ?? [];
    expect(cursor?.status).toBe("returned");
  });
  const pasted = () => screen.getByRole<HTMLTextAreaElement>("textbox").value;
  expect(pasted()).toBe("Half of an answer");

  // The first Cancel stores the codex text as a draft. Reopening cursor gives an empty field
  // because its text was sent and its draft dropped; reopening codex brings the unfinished text
  // back.
  const reopened = ["cursor", "codex"].map((agent) => {
    press("Cancel");
    act(() => page.setState({ pastedAgentId: agent }));
    return pasted();
  });
  expect(reopened).toEqual(["", "Half of an answer"]);
});
