import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, it } from "vitest";
import { FileDisputeForm } from "./FileDisputeForm.js";

it("keeps the draft until it is filed, and changes made meanwhile", async () => {
  const answers: ((problem: null) => void)[] = [];
  const form = (
    <FileDisputeForm fileDispute={() => new Promise((resolve) => answers.push(resolve))} />
  );
  const { unmount } = render(form);
  fireEvent.change(screen.getByLabelText("Question"), { target: { value: "Which" } });
  // The operator leaves the form to look up what the agents said.
  unmount();
  render(form);
  const question = screen.getByLabelText<HTMLTextAreaElement>("Question");
  expect(question.value).toBe("Which");
  const button = screen.getByRole("button", { name: "File dispute" });
  const write = (value: string) => fireEvent.change(question, { target: { value } });
  const file = async () => {
    fireEvent.submit(button);
    await waitFor(() => expect(button.getAttribute("aria-disabled")).toBe("true"));
  };
  write("Which runner?");
  await file();
  write("Which runner, and why?");
  answers[0]?.(null);
  await waitFor(() => expect(button.getAttribute("aria-disabled")).toBeNull());
  expect(question.value).toBe("Which runner, and why?");

  await file();
  answers[1]?.(null);
  await waitFor(() => expect(question.value).toBe(""));
});
