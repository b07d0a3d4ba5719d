import { createStore, useStore } from "zustand";

/**
 * The folder that is being read for a text, by the place of its draft. Reading goes on when the
 * operator looks at another page, and whoever sends the text waits for it.
 */
interface Reading {
  folder: string;
  /** Resolves to false if the folder couldn't be read. */
  ended: Promise<boolean>;
}

const readings = createStore<Readonly<Record<string, Reading>>>()(() => ({}));

/** The name of the folder being read now. */
export function useFolderReading(place: string): string | undefined {
  return useStore(readings, (all) => all[place]?.folder);
}

/** Undefined if nothing is being read. */
export function folderRead(place: string): Promise<boolean> | undefined {
  return readings.getState()[place]?.ended;
}

/** `read` should stop when its argument returns false: then another folder was chosen, or none. */
export async function readFolderFor(
  place: string,
  folder: string,
  read: (isWanted: () => boolean) => Promise<void>,
): Promise<void> {
  let end = (_isRead: boolean) => {};
  const ended = new Promise<boolean>((resolve) => {
    end = resolve;
  });
  const own = { folder, ended };
  readings.setState({ [place]: own });
  const isWanted = () => readings.getState()[place] === own;
  try {
    await read(isWanted);
    end(true);
  } finally {
    if (isWanted()) dropFolderReading(place);
    end(false);
  }
}

export function dropFolderReading(place: string): void {
  readings.setState(({ [place]: _dropped, ...others }) => others, true);
}
