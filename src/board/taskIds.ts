/** The tasks that a text names, each once, in upper case. */
export function taskIdsInText(text: string | null | undefined): string[] {
  const ids = text?.match(/TASK-\d+/gi) ?? [];
  return [...new Set(ids.map((id) => id.toUpperCase()))];
}
