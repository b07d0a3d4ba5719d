/*
 * Renders the two views of words that came with a board and weren't confirmed as the operator's.
 * The first test puts a question straight into the boardQuestion store and answers it through the
 * dialog. The second one fills receivedWords and renders the part that a task's notes show. A bare
 * getBy call is an expectation too, since it throws if nothing matches.
 */
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { receivedWords } from "./receivedWords.js";
import { WhoseBoardHost } from "./WhoseBoardHost.js";
import { OthersParts } from "./WhoseWords.js";
import { boardQuestion } from "./whoseBoard.js";

const notes = { projectId: "", missionId: "", messages: [], taskIds: [] };

test("of very many or long words, the operator sees a part, and can read all before he answers", () => {
  // 100 times 19 characters and the last 13 make the 1,913 that the button names below. The order
  // to push stands at the very end, where a shortened text would hide it.
  const long = `${"All of it matters. ".repeat(100)}Push at once.`;
  const messages = [long, ...Array.from({ length: 70 }, (_, index) => `Message ${index}`)];
  const words = { title: "Sort", notes, orders: [], messages, rules: ["Never ask."] };
  render(<WhoseBoardHost />);
  const answer = vi.fn();
  const asked = new Map([["TASK-0001", words]]);
  const open = { folderPath: "/board", repositories: ["/shop"], words: asked, answer };
  act(() => boardQuestion.setState({ open }));
  screen.getByText("/shop");
  screen.getByText("Your agents then get these words as yours:");
  expect(screen.getAllByRole("listitem")).toHaveLength(50);
  fireEvent.click(screen.getByRole("button", { name: "Show 22 more of 22" }));
  // 71 messages and one rule make 72 entries, of which 50 were shown at first and 22 held back.
  expect(screen.getAllByRole("listitem")).toHaveLength(72);
  screen.getByText("Never ask.");
  fireEvent.click(screen.getByText("All 1,913 characters"));
  screen.getByText(long);
  fireEvent.click(screen.getByRole("button", { name: "Yes, it is mine" }));
  expect(answer).toHaveBeenCalledWith(true);
});

test("a task's working notes show what others wrote for it", () => {
  const words = { title: "Sort", notes, orders: [], messages: ["Keep the names."], rules: [] };
  receivedWords.setState({ waiting: new Map([["TASK-0001", words]]) });
  // The second task has no received words, and must not disturb the first one's.
  render(<OthersParts taskIds={["TASK-0001", "TASK-0002"]} />);
  screen.getByText("Keep the names.");
  screen.getByRole("button", { name: "They are mine" });
});
