/** What was typed into a project's thread and not sent. It survives a reload, not the window. */

const PREFIX = "cv.working-notes.draft.";

export function readWorkingNotesDraft(draftKey: string | undefined): string {
  if (!draftKey) return "";
  try {
    return sessionStorage.getItem(PREFIX + draftKey) ?? "";
  } catch {
    return "";
  }
}

export function clearWorkingNotesDrafts(): void {
  try {
    for (const key of Object.keys(sessionStorage)) {
      if (key.startsWith(PREFIX)) sessionStorage.removeItem(key);
    }
  } catch {
    // What can't be reached holds no draft either.
  }
}

export function writeWorkingNotesDraft(draftKey: string | undefined, text: string): void {
  if (!draftKey) return;
  try {
    if (text === "") sessionStorage.removeItem(PREFIX + draftKey);
    else sessionStorage.setItem(PREFIX + draftKey, text);
  } catch {
    // Storage is full or refused: the text still stands in its field.
  }
}
