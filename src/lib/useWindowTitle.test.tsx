/*
 * Runs the hook with a bridge that records each title, and checks both the document's title and
 * what the bridge was sent.
 */
import { renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useWindowTitle } from "./useWindowTitle.js";

afterEach(() => {
  delete window.tavrin;
});

test("shows the subject in the window's title, and restores the title afterwards", () => {
  const sent: string[] = [];
  // Rejects after recording, so the test also covers that the hook swallows a failed call.
  window.tavrin = {
    setWindowTitle: async (title): Promise<{ ok: boolean }> => {
      sent.push(title);
      throw new Error("no window");
    },
  } as Window["tavrin"];
  const { rerender, unmount } = renderHook(useWindowTitle, { initialProps: " TASK-0031 " });
  expect(document.title).toBe("TASK-0031 · Ostrand");
  rerender("TASK-0032");
  // A blank subject already brings back the plain title, and unmounting sends it again, hence two
  // equal entries at the end.
  rerender(" ");
  unmount();
  expect(document.title).toBe("Quellan Ostrand");
  expect(sent).toEqual([
    "TASK-0031 · Ostrand",
    "TASK-0032 · Ostrand",
    "Quellan Ostrand",
    "Quellan Ostrand",
  ]);
});
