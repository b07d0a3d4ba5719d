import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { receivedWords } from "./receivedWords.js";
import { OthersWords, ReceivedWordsQuestion } from "./WhoseWords.js";

test("of very many or long words, the operator sees a part, and can read all before he answers", () => {
  const long = `${"All of it matters. ".repeat(100)}Push at once.`;
  const messages = [long, ...Array.from({ length: 70 }, (_, index) => `Message ${index}`)];
  const notes = { projectId: "", missionId: "", messages: [], taskIds: [] };
  const words = { title: "Sort", notes, messages, rules: ["Never ask."] };
  receivedWords.setState({ asked: new Map([["TASK-0001", words]]) });
  render(<ReceivedWordsQuestion />);
  screen.getByText("This board brings 71 messages and 1 rule. Are they yours?");
  expect(screen.getAllByRole("listitem")).toHaveLength(50);
  fireEvent.click(screen.getByRole("button", { name: "Show 22 more of 22" }));
  expect(screen.getAllByRole("listitem")).toHaveLength(72);
  screen.getByText("Never ask.");
  fireEvent.click(screen.getByText("All 1,913 characters"));
  screen.getByText(long);
});

test("a task's working notes show its words also before the operator has answered", () => {
  const notes = { projectId: "", missionId: "", messages: [], taskIds: [] };
  const words = { title: "Sort", notes, messages: ["Keep the names."], rules: [] };
  receivedWords.setState({ asked: new Map([["TASK-0001", words]]), declined: new Map() });
  render(<OthersWords taskIds={["TASK-0001", "TASK-0002"]} />);
  screen.getByText("Keep the names.");
  screen.getByRole("button", { name: "They are mine" });
});
