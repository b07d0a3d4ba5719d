/*
 * Runs the hook against the real sheet store and a board whose `createTask` answers on command.
 * The helper `create` opens the form, starts the creation, lets the test act in the meantime and
 * only then delivers the answer. The tests compare a form that stayed open with one that was
 * closed and opened anew.
 */
import { act, cleanup, renderHook } from "@testing-library/react";
import { MemoryRouter, useLocation } from "react-router";
import { toast } from "sonner";
import { afterEach, expect, test, vi } from "vitest";
import type { CreateTaskResult } from "../../common/board/packet/newTask.js";
import { boardClient } from "../board/useBoard.js";
import { closeNewTaskSheet, newTaskSheetStore, openNewTaskSheet } from "./newTaskSheetStore.js";
import { type NewTaskOrder, useCreateTask } from "./useCreateTask.js";

// The sheet store outlives a test, so it is closed here, and the spies on `toast` are removed.
afterEach(() => {
  cleanup();
  closeNewTaskSheet();
  vi.restoreAllMocks();
});

const ORDER: NewTaskOrder = {
  input: {
    title: "Sort",
    objective: "Sort.",
    owner: "codex",
    reviewer: "operator",
    governor: "operator",
  },
  agent: { id: "codex", kind: "codex" },
  repository: "/shop",
};
const CREATED = { filename: "TASK-0012-sort.md" } as CreateTaskResult;

/** Presses "Create task" in the open form, and runs `meanwhile` before the answer arrives. */
async function create(meanwhile: () => void, answer: () => CreateTaskResult) {
  // Replaced once `createTask` is called. Until then it does nothing, so the hook must reach the
  // board without waiting first, or the answer would never come.
  let finish = () => {};
  const createTask = () =>
    new Promise<CreateTaskResult>((resolve, reject) => {
      // `answer` runs late and may throw, which turns into a rejected promise.
      finish = () => {
        try {
          resolve(answer());
        } catch (error) {
          reject(error);
        }
      };
    });
  // Set before the hook renders, so that it picks up this function.
  boardClient.setState({ createTask });
  openNewTaskSheet("sheet");
  const { result } = renderHook(() => ({ ...useCreateTask(), address: useLocation() }), {
    wrapper: MemoryRouter,
  });
  await act(async () => {
    const created = result.current.create(ORDER);
    meanwhile();
    finish();
    await created;
  });
  return result.current;
}

/**
 * Imitates an error that crossed Electron's IPC. The operator should see only "No room left.",
 * without the prefixes and with a full stop.
 */
const refuse = () => {
  throw new Error("Error invoking remote method 'board:createTask': BoardWriteError: No room left");
};

test("closes the form and opens the task, or shows the problem in the form", async () => {
  const refused = await create(() => {}, refuse);
  expect([refused.problem, newTaskSheetStore.getState().open]).toEqual(["No room left.", true]);
  const { address } = await create(
    () => {},
    () => CREATED,
  );
  // The id comes from the filename, TASK-0012-sort.md. The nonce may be any number.
  expect([address.pathname, address.state]).toEqual([
    "/ledger",
    { focusTaskId: "TASK-0012", focusNonce: expect.any(Number) },
  ]);
  expect(newTaskSheetStore.getState().open).toBe(false);
});

test("reports the result as a toast if the form was closed, and leaves other forms alone", async () => {
  const success = vi.spyOn(toast, "success");
  const error = vi.spyOn(toast, "error");
  // The sheet is open again afterwards, but it is another opening, so the hook must not take it
  // for its own.
  const beginAnew = () => {
    closeNewTaskSheet();
    openNewTaskSheet("sheet");
  };
  const { address } = await create(beginAnew, () => CREATED);
  await create(beginAnew, refuse);
  expect(success.mock.lastCall).toEqual(["TASK-0012 was created."]);
  expect(error.mock.lastCall).toEqual(["No room left."]);
  // The address did not change and the new form is still open.
  expect([address.pathname, newTaskSheetStore.getState().open]).toEqual(["/", true]);
});
