import type { ProjectRecord } from "./projectRecord.js";

/** Finds out whether an entry in the board's record is about a project. */

/** The operator's first message, from which the project was made. */
export function operatorAsk({ chat, title }: Pick<ProjectRecord, "chat" | "title">): string {
  return chat.find(({ role }) => role === "operator")?.body ?? title;
}

const MATCH_MIN_CHARS = 6;

export function mentionsProject(
  text: string | null | undefined,
  project: Pick<ProjectRecord, "id" | "title" | "chat" | "source">,
): boolean {
  if (!text) return false;
  if (text.toLowerCase().includes(project.id.toLowerCase())) return true;
  const searched = matchText(text);
  const compact = withoutBlanks(searched);
  return [project.title, operatorAsk(project), project.source?.target]
    .map(matchText)
    .filter((words) => words.length >= MATCH_MIN_CHARS)
    .some((words) => searched.includes(words) || compact.includes(withoutBlanks(words)));
}

/** Lower-case letters and digits, with one space for everything between them. */
function matchText(text: string | null | undefined): string {
  return (text ?? "")
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, " ")
    .trim();
}

function withoutBlanks(words: string): string {
  return words.replaceAll(" ", "");
}
