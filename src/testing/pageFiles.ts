import type { LoadedPageValues, PageValueChange } from "../../common/shell/pageValues.js";

/** The main process's end of what the page keeps, with the texts in a map. */
export function createPageFiles(told: Partial<LoadedPageValues> = {}) {
  const texts = new Map<string, string>();
  const files = {
    texts,
    /** Why nothing can be written. */
    problem: "",
    loadPageValues: async () => ({ values: [...texts], unsaved: [], unreadable: [], ...told }),
    async savePageValue({ key, text }: PageValueChange) {
      if (files.problem) return { ok: false as const, reason: files.problem };
      if (text === null) texts.delete(key);
      else texts.set(key, text);
      return { ok: true as const };
    },
  };
  return files;
}
