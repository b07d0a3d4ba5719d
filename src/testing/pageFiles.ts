import type { LoadedPageValues, PageValueChange } from "../../common/shell/pageValues.js";

/** Replaces the main process for the page's stored values. The texts are kept in a map. */
export function createPageFiles(told: Partial<LoadedPageValues> = {}) {
  const texts = new Map<string, string>();
  const files = {
    texts,
    /** If set, nothing can be written, for this reason. */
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
