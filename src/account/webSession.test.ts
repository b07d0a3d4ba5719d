import { expect, test } from "vitest";
import { projectsStore } from "../project/projectsStore.js";
import { removesWork } from "./webSession.js";

test.each([
  { owner: null, signsIn: "ada@example.com", removes: false },
  { owner: null, signsIn: "", removes: false },
  { owner: "ada@example.com", signsIn: " Ada@Example.com ", removes: false },
  { owner: "ada@example.com", signsIn: "bob@example.com", removes: true },
  { owner: "ada@example.com", signsIn: "", removes: true },
  // Accounts without an address can't be told apart.
  { owner: "", signsIn: "", removes: true },
  { owner: "", signsIn: "ada@example.com", removes: true },
])("work of $owner, and $signsIn signs in: removes it: $removes", (row) => {
  localStorage.clear();
  if (row.owner !== null) localStorage.setItem("corvane.webEmail", row.owner);
  projectsStore.getState().create({ ask: "Sell tea", workflow: "build" });
  expect(removesWork(row.signsIn)).toBe(row.removes);
});
