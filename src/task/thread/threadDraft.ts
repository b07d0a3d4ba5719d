import { type DraftForm, readDraft, writeDraft } from "../../lib/drafts.js";
import { attachedDraft, hasIntake } from "../attach/attachedSource.js";
import { folderRead } from "../attach/folderReading.js";
import { submitThreadMessage } from "./threadInput.js";

/** What the operator types into a project's message box. */
export const messageDraft: DraftForm<string> = {
  name: "working-notes",
  empty: "",
  endsWithWindow: true,
};

/**
 * Sends what the message box holds, also if that is nothing. Returns false if it holds a folder
 * that can't be read.
 */
export async function sendThreadDraft(projectId: string): Promise<boolean> {
  const reading = folderRead(projectId);
  if (reading && !(await reading)) return false;
  const text = readDraft(messageDraft, projectId).trim();
  const intake = readDraft(attachedDraft, projectId);
  const attached = hasIntake(intake) ? intake : undefined;
  writeDraft(messageDraft, projectId, messageDraft.empty);
  writeDraft(attachedDraft, projectId, attachedDraft.empty);
  if (text !== "" || attached) void submitThreadMessage(projectId, text, attached);
  return true;
}
