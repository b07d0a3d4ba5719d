/*
 * Checks which names filesForAgents passes on, with real files, because the function reads each
 * one's type, size and change time from disk. Where whole lists are compared, both sides are
 * sorted, so the order of the result isn't tested.
 */
import { truncate, utimes, writeFile } from "node:fs/promises";
import path from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, test } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { filesForAgents } from "./newFiles.js";

async function folderWith(names: readonly string[]): Promise<string> {
  const folder = await makeFolder();
  for (const name of names) await writeFile(path.join(folder, name), "");
  return folder;
}

test("agents are told of what people put there to have it used, and of nothing that may hold keys", async () => {
  const used = ["Foto.JPG", "logo.svg", "film.mp4", "list.xlsx", "menu.pdf", "talk.pptx"];
  const others = ["token.txt", "shop-4711.json", "notes.md", "menu.js", "key", "photo.jpg.bak"];
  const secrets = ["Zugangsdaten.xlsx", "recovery-codes.pdf", "API Key.docx", "bitwarden.csv"];
  const names = [...used, ...others, ...secrets];
  const found = await filesForAgents(await folderWith(names), names);
  expect(found.sort()).toEqual(used.sort());
});

test("among many, agents are told of the newest that a git server takes", async () => {
  const names = Array.from({ length: 21 }, (_, index) => `${index}.jpg`);
  const folder = await folderWith(names);
  // The pause sets the change time of 0.jpg apart from the others', which utimes renews even as it
  // sets old dates.
  await setTimeout(20);
  // A copied photo keeps the time when it was taken.
  for (const name of names.slice(1)) await utimes(path.join(folder, name), 0, 0);
  const newest = await filesForAgents(folder, names);
  expect(newest.sort()).toEqual(names.slice(1).sort());
  // 60,000,000 bytes exceed the limit of 50 * 1024 * 1024 = 52,428,800, so the file drops out
  // although truncate makes it the newest.
  await truncate(path.join(folder, "20.jpg"), 60_000_000);
  expect(await filesForAgents(folder, names)).not.toContain("20.jpg");
  const thousands = Array.from({ length: 1000 }, (_, index) => `gone-${index}.jpg`);
  // All 1021 names pass the name filters, and the 1001st ends the search with an empty list.
  expect(await filesForAgents(folder, [...names, ...thousands])).toEqual([]);
});
