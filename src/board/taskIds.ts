/** The ids of the tasks mentioned in a text, in upper case and without duplicates. */
export function taskIdsInText(text: string | null | undefined): string[] {
  const ids = text?.match(/TASK-\d+/gi) ?? [];
  return [...new Set(ids.map((id) => id.toUpperCase()))];
}
