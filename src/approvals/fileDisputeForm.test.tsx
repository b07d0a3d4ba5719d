import { fireEvent, render, screen, waitFor } from "@testing-library/react";
import { expect, it } from "vitest";
import { FileDisputeForm } from "./FileDisputeForm.js";

it("empties itself when a dispute is filed, but for what was written meanwhile", async () => {
  const answers: ((problem: null) => void)[] = [];
  render(<FileDisputeForm fileDispute={() => new Promise((resolve) => answers.push(resolve))} />);
  const question = screen.getByLabelText<HTMLTextAreaElement>("Question");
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
