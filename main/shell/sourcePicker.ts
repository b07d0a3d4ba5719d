/*
 * Shows the dialogs for choosing a source and supplies the repository modules with what they need
 * from the desktop. For a repository, pickSource passes callbacks to pickRepositoryWithCheck,
 * which decides when to inspect, report a problem or make the repository; other kinds return the
 * picked path unchecked. Both ways of making a repository go through makeRepositoryFromApp, which
 * adds the window for the Git identity and the list of well-known folders.
 */
import { boardOverlapText } from "../../common/repository/boardOverlap.js";
import type { MakeRepositoryResult } from "../../common/repository/repository.js";
import { paragraphs } from "../../common/repository/repositoryProblemCopy.js";
import { boardInRepository } from "../agents/boardWorkdir.js";
import type { FolderName } from "../platform/desktop.js";
import { askGitIdentityInWindow } from "../repository/gitIdentityWindow.js";
import { knowRepository } from "../repository/knownRepositories.js";
import { defaultWellKnownFolders } from "../repository/protectedFolders.js";
import { inspectRepository } from "../repository/repositoryInspect.js";
import { makeRepositoryAsking } from "../repository/repositoryMake.js";
import {
  pickRepositoryWithCheck,
  repositoryProblemButtons,
} from "../repository/repositoryPicker.js";
import type { Shell } from "./shell.js";

/** Dialogs in which the operator chooses a source, or turns a folder into a repository. */

type Needs = Pick<Shell, "desktop" | "windowState">;
/**
 * Picking also needs the last connected board, to tell the operator if the chosen folder overlaps
 * with it.
 */
type PickerNeeds = Needs & Pick<Shell, "lastConnectedBoardFolder">;

/**
 * A kind that isn't listed here still gets a dialog, with a general title and for folders only.
 */
const PICKER_TITLES = new Map([
  ["repo", "Choose source repository"],
  ["app-export", "Choose app export or project folder"],
  ["automation", "Choose automation export or folder"],
  ["docs", "Choose docs bundle or folder"],
]);
/**
 * For these kinds a single file may be chosen as well as a folder.
 */
const FILE_KINDS = ["app-export", "automation", "docs"];
const BOX_TITLE = "Choose a repository";

/**
 * The chosen path, or null. A repository is checked immediately, and the dialog offers to make the
 * folder one if possible.
 */
export async function pickSource(shell: PickerNeeds, kind: string): Promise<string | null> {
  const { dialogs } = shell.desktop;
  const withFiles = FILE_KINDS.includes(kind);
  const picker = {
    title: PICKER_TITLES.get(kind) ?? "Choose source folder",
    button: withFiles ? "Use source" : "Use folder",
    allow: withFiles ? "either" : "folders",
  } as const;
  // A function, so that the check can open the dialog again after a problem.
  const showOpen = () => dialogs.pickPath(picker);
  if (kind !== "repo") return await showOpen();

  return await pickRepositoryWithCheck({
    showOpen,
    inspect: inspectRepository,
    own: knowRepository,
    async showProblem(problem, folder) {
      // This is a path only if the folder can become a repository and a board was connected.
      // Otherwise the overlap isn't looked up and the problem's own text stands alone.
      const board = problem.canMakeRepository && shell.lastConnectedBoardFolder;
      const overlap = board && (await boardInRepository(folder, board));
      // The last button has to be the one that cancels, because closing the box counts as pressing
      // it: with three buttons that is index 2.
      const buttons = repositoryProblemButtons(problem);
      const box = {
        kind: "warning",
        title: BOX_TITLE,
        message: problem.title,
        // Its first commit would contain the board's tasks, too.
        detail: overlap ? paragraphs(problem.detail, boardOverlapText(overlap)) : problem.detail,
        buttons: buttons.map(({ label }) => label),
        defaultButton: 0,
        cancelButton: buttons.length - 1,
      } as const;
      const pressed = await dialogs.showMessage(box);
      // The dialog answers with an index into the same list. An index without a button counts as
      // cancelling.
      return buttons[pressed]?.choice ?? "cancel";
    },
    makeRepository: (folder) => makeRepositoryFromApp(shell, folder),
    async showMade({ title, detail }) {
      const box = { kind: "information", title: BOX_TITLE, message: title, detail } as const;
      const button = { buttons: ["OK"], defaultButton: 0, cancelButton: 0 };
      await dialogs.showMessage({ ...box, ...button });
    },
  });
}

/** "Make this a repository", for both the picker and the page. */
export async function makeRepositoryFromApp(
  { desktop, windowState }: Needs,
  folder: string,
): Promise<MakeRepositoryResult> {
  const { dialogs, facts } = desktop;
  // Gives a list of one path, or an empty one if the desktop can't name the folder. Spread into
  // the list below, a missing folder adds nothing instead of ending the whole request.
  const folderOf = (name: FolderName) => {
    try {
      return [facts.folder(name)];
    } catch {
      return [];
    }
  };
  const [homeDir = ""] = folderOf("home");
  const { theme } = await windowState.load();
  // Only "system" asks the desktop. Otherwise the window is dark for "dark" and light for all
  // else, including a theme that was never stored.
  const dark = theme === "system" ? facts.prefersDark() : theme === "dark";
  return await makeRepositoryAsking(
    folder,
    (ask) => askGitIdentityInWindow(dialogs, ask, { dark }),
    {
      homeDir,
      wellKnownFolders: [
        ...defaultWellKnownFolders(homeDir),
        // The operator may have moved these folders.
        ...folderOf("desktop"),
        ...folderOf("documents"),
        ...folderOf("downloads"),
      ],
    },
  );
}
