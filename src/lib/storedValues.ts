/**
 * Small values that the page keeps on this computer. Storage may be refused or full: a value that
 * can't be read counts as absent, and one that can't be written is lost.
 */
export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Whether the browser keeps anything for this page at all. */
export function canStore(): boolean {
  const key = "corvane.storageTry";
  return writeStored(key, "1") && writeStored(key, null);
}

/** Null removes the value. Answers whether the change was kept. */
export function writeStored(key: string, value: string | null): boolean {
  try {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
    return true;
  } catch {
    return false;
  }
}
