/*
 * Connects the attachment controls of one text with its stored draft. Every action reads the
 * newest draft, changes some of its fields and writes it back, while the open state, tab and
 * notice live only in the component. Choosing a folder in the browser stores its name first and
 * adds the sampled files once they are read. Removing the folder or clearing everything ends that
 * reading, so that a late result isn't written.
 */
import { useState } from "react";
import { readDraft, useDraft, writeDraft } from "../../lib/drafts.js";
import { plainErrorText } from "../../lib/errorTexts.js";
import { countNoun } from "../../lib/shortTexts.js";
import { attachedDraft, looksLikeRepoUrl, type SourceIntake } from "./attachedSource.js";
import { bridgePickSourceTarget, directoryPickerOrNull } from "./folderPickers.js";
import { dropFolderReading, readFolderFor, useFolderReading } from "./folderReading.js";
import { type FolderSample, sampleFolder } from "./folderSample.js";
import { withoutFilesUnder } from "./sampleLimits.js";
import { ATTACHED_FILES_MAX, readUploads, type Uploads } from "./uploads.js";

export type AttachTab = "link" | "upload" | "paste" | "folder";

const TRUNCATED = "large files were truncated for context";

/** The operator's actions on the sources attached to a text, which `place` names. */
export function useSourceAttach(place: string, isWeb: boolean) {
  const [intake] = useDraft(attachedDraft, place);
  const [isOpen, setOpen] = useState(false);
  const [tab, setTab] = useState<AttachTab>("link");
  const [notice, setNotice] = useState("");
  const searchedFolder = useFolderReading(place);
  // Reading takes time, and the operator may attach something else meanwhile.
  const latest = () => readDraft(attachedDraft, place);
  // A field given as undefined replaces the stored one and is then dropped, which is how callers
  // remove a link or folder.
  const change = (part: Partial<SourceIntake>) =>
    writeDraft(attachedDraft, place, withoutEmptyFields({ ...latest(), ...part }));

  const pickOnDesktop = async (pick: NonNullable<ReturnType<typeof bridgePickSourceTarget>>) => {
    // Only the path is stored here; no files are sampled. Without a choice the draft stays as it
    // is.
    const folder = await pick({ kind: "folder" });
    if (!folder) return;
    change({ folder });
    setOpen(false);
  };

  const pickInBrowser = async () => {
    const pick = directoryPickerOrNull();
    if (!pick) {
      setNotice(
        "Folder picking is not available in this browser. Use Upload or Paste for context.",
      );
      return;
    }
    // Rejects if the operator cancels, before anything in the draft has changed.
    const folder = await pick({ mode: "read" });
    // The folder is added before its files have been read, because the operator may start the work
    // or attach something else meanwhile.
    change({ folder: folder.name, files: uploadsOf(latest()) });
    setOpen(false);
    await readFolderFor(place, folder.name, async (isWanted) => {
      try {
        // Samples of the folder chosen before are already gone from the draft, so only uploads can
        // be duplicates.
        const known = uploadsOf(latest()).map(({ name }) => name);
        const sample = await sampleFolder(folder, known, isWanted);
        // Another folder was chosen or this one was removed meanwhile, so writing the sample would
        // attach files that no longer belong to the draft.
        if (!isWanted()) return;
        // The uploads are read again because some may have been added during the walk. They come
        // first, so the limit cuts samples: 15 uploads leave room for the best 5 of 12.
        const files = [...uploadsOf(latest()), ...sample.files].slice(0, ATTACHED_FILES_MAX);
        change({ files });
        setNotice(sampleNotice(sample));
      } catch (error) {
        if (!isWanted()) return;
        change({ folder: undefined });
        setOpen(true);
        // Passed on so that whoever waits for the folder learns that reading failed, and
        // `chooseFolder` can show why.
        throw error;
      }
    });
  };

  return {
    intake,
    isOpen,
    tab,
    notice,
    /** The folder being read now. */
    searchedFolder,
    change,
    open(on: AttachTab = tab) {
      setTab(on);
      setOpen(true);
    },
    close: () => setOpen(false),
    setTab,
    typeLink(target: string) {
      // The kind is judged anew with each change of the text. Blank text removes the link.
      const kind = looksLikeRepoUrl(target) ? "repo" : "url";
      change({ link: target.trim() ? { kind, target } : undefined });
    },
    async upload(chosen: readonly File[]) {
      setNotice("");
      const uploads = await readUploads(chosen, latest().files);
      // Compared with the draft once more, because the same name may have been attached while the
      // files were being read.
      const names = new Set(latest().files.map(({ name }) => name));
      const added = uploads.files.filter(({ name }) => !names.has(name));
      change({ files: [...latest().files, ...added].slice(0, ATTACHED_FILES_MAX) });
      setNotice(uploadNotice(uploads));
    },
    async chooseFolder() {
      setNotice("");
      // Without a desktop picker, the browser's own is used.
      const pick = isWeb ? null : bridgePickSourceTarget();
      try {
        await (pick ? pickOnDesktop(pick) : pickInBrowser());
      } catch (error) {
        // Browsers report a closed folder picker as an `AbortError`, which needs no message.
        const isCancelled = error instanceof DOMException && error.name === "AbortError";
        if (!isCancelled) setNotice(plainErrorText(error));
      }
    },
    removeFolder() {
      // Ends a running walk at its next entry and keeps its sample from being written.
      dropFolderReading(place);
      // Samples are recognized by the folder's path, so they are filtered while the draft still
      // contains the folder.
      change({ folder: undefined, files: uploadsOf(latest()) });
    },
    removeSamples: () => change({ files: uploadsOf(latest()) }),
    removeFile: (name: string) =>
      change({ files: latest().files.filter((file) => file.name !== name) }),
    clear() {
      // Must end the reading too, or its sample could fill the emptied draft again.
      dropFolderReading(place);
      writeDraft(attachedDraft, place, attachedDraft.empty);
      setNotice("");
    },
  };
}

/** The attached files that the operator uploaded himself, without the samples of a folder. */
export function uploadsOf({ files, folder }: SourceIntake) {
  // Without a folder, all files count as uploads.
  return withoutFilesUnder(files, folder);
}

/**
 * Drops empty strings as well as undefined, but keeps `files` even if empty, since the type
 * requires it.
 */
function withoutEmptyFields({ link, folder, pasted, files }: Partial<SourceIntake>): SourceIntake {
  return {
    files: files ?? [],
    ...(link && { link }),
    ...(folder && { folder }),
    ...(pasted && { pasted }),
  };
}

function uploadNotice({ files, skipped, isFull }: Uploads): string {
  return noticeOf("Added", [
    skipped > 0 && `skipped ${countNoun(skipped, "non-text file")}`,
    isFull && `reached the ${ATTACHED_FILES_MAX}-file limit`,
    files.some(({ truncated }) => truncated) && TRUNCATED,
  ]);
}

function sampleNotice({ files, skipped, isPartial }: FolderSample): string {
  return (
    noticeOf("Folder selected", [
      files.length > 0 && `sampled ${countNoun(files.length, "prioritized text/code file")}`,
      skipped > 0 && `skipped ${countNoun(skipped, "cache, binary, or unreadable item")}`,
      isPartial && "kept the best 12-file folder sample",
      files.some(({ truncated }) => truncated) && TRUNCATED,
    ]) || "Folder selected, but no readable text/code files were found."
  );
}

function noticeOf(what: string, parts: readonly (string | false)[]): string {
  // Stays empty if there is nothing to say. An upload then shows no notice, and `sampleNotice`
  // falls back to its own sentence.
  const said = parts.filter(Boolean).join("; ");
  return said && `${what} — ${said}.`;
}
