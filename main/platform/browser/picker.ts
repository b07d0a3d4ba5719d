import { homedir } from "node:os";
import path from "node:path";
import type { FolderName, PathPicker } from "../desktop.js";
import type { DialogWindow } from "./dialogWindow.js";
import { fileSystemRoots, isFolderPath, listFolder, makeFolder } from "./pickerFolders.js";
import type { PickerPlace, PickerWish } from "./pickerPage.js";

const PLACES: [name: string, folder: FolderName][] = [
  ["Home", "home"],
  ["Desktop", "desktop"],
  ["Documents", "documents"],
  ["Downloads", "downloads"],
];

/** The folders in which people usually keep files, as far as they exist on this system. */
export function pickerPlaces(folder: (name: FolderName) => string): PickerPlace[] {
  return PLACES.flatMap(([name, kind]) => {
    try {
      return [{ name, path: folder(kind) }];
    } catch {
      return [];
    }
  });
}

/** Adds the file system, or its drives as they answer, until the window is closed. */
export async function addRoots(window: DialogWindow): Promise<void> {
  for await (const path of fileSystemRoots()) {
    await window.call("addPlace", { name: path === "/" ? "Computer" : path, path });
  }
}

/** Handles the user's actions until a path is chosen. Null when the window is closed. */
export async function pickedPath(
  window: DialogWindow,
  { allow }: PathPicker,
  start: string,
): Promise<string | null> {
  let folder = start;
  async function show(next: string, select: string | null = null): Promise<void> {
    const listing = await listFolder(next, allow !== "folders");
    folder = next;
    await window.call("show", listing, select);
  }

  await show(start);
  for (;;) {
    const wish = (await window.evaluate("nextWish()")) as PickerWish;
    if (wish.kind === "cancel") return null;
    if (wish.kind === "choose") return wish.path;
    if (wish.kind === "open") {
      const target = path.resolve(folder, wish.path.replace(/^~(?=$|[\\/])/, homedir()));
      // The user may have typed the path of a file.
      const isFile = allow !== "folders" && !(await isFolderPath(target));
      // On the way up, the folder that one comes from stays selected. Anywhere else, the folder that
      // was asked for is the choice.
      const selected = isFile ? target : wish.isUp ? folder : null;
      await show(isFile ? path.dirname(target) : target, selected);
    } else {
      const made = await makeFolder(folder, wish.name);
      if ("path" in made) await show(folder, made.path);
      else await window.call("complain", made.problem);
    }
  }
}
