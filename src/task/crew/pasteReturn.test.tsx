/*
 * Takes the paste dialog through three attempts to save: blank text, a board that refuses, and one
 * that works. The bridge is a mock on `window`, while the project and page stores are the real
 * ones, so the test can check both what was sent and what the project recorded afterwards.
 */
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { boardClient } from "../../board/useBoard.js";
import { createTaskPageStore, TaskPageContext } from "../page/taskPageStore.js";
import { projectsStore, useProjects } from "../projectsStore.js";
import { PasteReturnDialog } from "./PasteReturnDialog.js";

// The bridge is a global of the window, so it would otherwise still be there for the next test.
afterEach(() => {
  cleanup();
  Reflect.deleteProperty(window, "tavrin");
});

/**
 * Reads the project through the store's hook, so the dialog is rendered again with the new record
 * when a save changes it.
 */
function OpenProject({ id }: { id: string }) {
  const project = useProjects(({ byId }) => byId[id]);
  return project && <PasteReturnDialog project={project} />;
}

test("an answer is saved as it was pasted, and stays in the form until that has worked", async () => {
  const signal = { at: "2026-03-02T10:00:00.000Z", state: "RETURNED", verdict: "Sorted" };
  // The first call fails and later ones succeed, so the order of the saves below matters.
  const ingest = vi
    .fn()
    .mockRejectedValueOnce(new Error("ingestManualAgentReturn: the board is not started"))
    .mockResolvedValue({ signal, reportPath: "/board/report.md", warning: "Saved, but late." });
  Object.assign(window, { tavrin: { ingestManualAgentReturn: ingest } });
  boardClient.setState({ folderPath: "/board" });
  const { create, updateCrewStatus } = projectsStore.getState();
  const { id } = create({ ask: "Sort", workflow: "build", agents: ["cursor"] });
  updateCrewStatus(id, [{ id: "cursor", status: "sent", taskId: "TASK-0007" }]);

  const page = createTaskPageStore();
  page.setState({ pastedAgentId: "cursor" });
  render(
    <TaskPageContext value={page}>
      <OpenProject id={id} />
    </TaskPageContext>,
  );
  const field = screen.getByRole("textbox");
  const save = () => fireEvent.click(screen.getByRole("button", { name: "Save return" }));
  // White space alone counts as empty: the form asks for text, and the bridge isn't called.
  fireEvent.change(field, { target: { value: " \n" } });
  save();
  await screen.findByText("Paste the Cursor response first.");
  expect(ingest).not.toHaveBeenCalled();

  // The leading blank lines are there to show that the text isn't trimmed on its way to the
  // bridge.
  fireEvent.change(field, { target: { value: "\n\nSorted." } });
  save();
  await screen.findByText(/the board is not started$/);
  // Nothing is typed before this second try, so it can only send the right body if the failed save
  // left the text in the field.
  save();
  await vi.waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  expect(ingest).toHaveBeenLastCalledWith(
    expect.objectContaining({ taskId: "TASK-0007", agentId: "cursor", body: "\n\nSorted." }),
  );
  const { crewStatus, chat = [] } = projectsStore.getState().get(id) ?? {};
  expect(crewStatus).toMatchObject([{ status: "returned", returnState: "RETURNED" }]);
  expect(chat.at(-1)?.body).toBe("Cursor return saved to:\n/board/report.md\nSaved, but late.");
});
