/*
 * Opens the identity page in a prompt window and waits for its answer or for the window to close,
 * whichever comes first. The answer is checked again in the main process, and a failure at any
 * step becomes null.
 */
import type { GitIdentity, GitIdentityAsk } from "../../common/repository/repository.js";
import { dialogGround } from "../platform/browser/dialogLook.js";
import type { Dialogs, PromptWindow } from "../platform/desktop.js";
import {
  checkGitIdentity,
  GIT_IDENTITY_ANSWER,
  GIT_IDENTITY_TITLE,
  gitIdentityPromptHtml,
} from "./gitIdentityPrompt.js";

/**
 * Asks for a name and email in a separate window. Null when the operator cancels or anything fails.
 */
export async function askGitIdentityInWindow(
  dialogs: Pick<Dialogs, "openPrompt">,
  ask: GitIdentityAsk,
  { dark }: { dark: boolean },
): Promise<GitIdentity | null> {
  let window: PromptWindow | undefined;
  try {
    const page = {
      title: GIT_IDENTITY_TITLE,
      html: gitIdentityPromptHtml(ask, { dark }),
      width: 480,
      height: 440,
      background: dialogGround(dark ? "dark" : "light").light,
    };
    window = await dialogs.openPrompt(page);
    const closed = window.closed.then(() => null);
    return checkGitIdentity(await Promise.race([window.evaluate(GIT_IDENTITY_ANSWER), closed]));
  } catch {
    return null;
  } finally {
    // Runs on every way out; the window is undefined if the page or the window couldn't be made.
    window?.destroy();
  }
}
