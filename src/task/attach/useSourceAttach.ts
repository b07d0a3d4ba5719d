import { useEffect, useRef, useState } from "react";
import { plainErrorText } from "../../lib/errorTexts.js";
import { countNoun } from "../../lib/shortTexts.js";
import { emptyIntake, looksLikeRepoUrl, type SourceIntake } from "../attachedSource.js";
import { withoutFilesUnder } from "../sourceSampler.js";
import { bridgePickSourceTarget, directoryPickerOrNull } from "./folderPickers.js";
import { type FolderSample, sampleFolder } from "./folderSample.js";
import { ATTACHED_FILES_MAX, readUploads, type Uploads } from "./uploads.js";

export type AttachTab = "link" | "upload" | "paste" | "folder";

const TRUNCATED = "large files were truncated for context";

/** The operator's actions on the sources attached to a text. */
export function useSourceAttach(
  intake: SourceIntake,
  onChange: (intake: SourceIntake) => void,
  isWeb: boolean,
) {
  const [isOpen, setOpen] = useState(false);
  const [tab, setTab] = useState<AttachTab>("link");
  const [notice, setNotice] = useState("");
  const [searchedFolder, setSearchedFolder] = useState<string | null>(null);
  // Reading takes time, and the operator may attach something else meanwhile.
  const latest = useRef(intake);
  latest.current = intake;
  const folderRequest = useRef(0);
  useEffect(
    () => () => {
      folderRequest.current += 1;
    },
    [],
  );

  const change = (part: Partial<SourceIntake>) => {
    latest.current = withoutEmptyFields({ ...latest.current, ...part });
    onChange(latest.current);
  };
  const dropFolderRequest = () => {
    setSearchedFolder(null);
    folderRequest.current += 1;
    return folderRequest.current;
  };

  const pickOnDesktop = async (pick: NonNullable<ReturnType<typeof bridgePickSourceTarget>>) => {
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
    const folder = await pick({ mode: "read" });
    const request = dropFolderRequest();
    setSearchedFolder(folder.name);
    // The folder is added before its files have been read, because the operator may start the work
    // or attach something else meanwhile.
    change({ folder: folder.name, files: uploadsOf(latest.current) });
    setOpen(false);
    try {
      const sample = await sampleFolder(
        folder,
        uploadsOf(latest.current).map(({ name }) => name),
        () => request === folderRequest.current,
      );
      if (request !== folderRequest.current) return;
      const files = [...uploadsOf(latest.current), ...sample.files].slice(0, ATTACHED_FILES_MAX);
      change({ files });
      setNotice(sampleNotice(sample));
    } catch (error) {
      if (request !== folderRequest.current) return;
      change({ folder: undefined });
      setOpen(true);
      throw error;
    } finally {
      if (request === folderRequest.current) setSearchedFolder(null);
    }
  };

  return {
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
      const kind = looksLikeRepoUrl(target) ? "repo" : "url";
      change({ link: target.trim() ? { kind, target } : undefined });
    },
    async upload(chosen: readonly File[]) {
      setNotice("");
      const uploads = await readUploads(chosen, latest.current.files);
      const names = new Set(latest.current.files.map(({ name }) => name));
      const added = uploads.files.filter(({ name }) => !names.has(name));
      change({ files: [...latest.current.files, ...added].slice(0, ATTACHED_FILES_MAX) });
      setNotice(uploadNotice(uploads));
    },
    async chooseFolder() {
      setNotice("");
      const pick = isWeb ? null : bridgePickSourceTarget();
      try {
        await (pick ? pickOnDesktop(pick) : pickInBrowser());
      } catch (error) {
        const isCancelled = error instanceof DOMException && error.name === "AbortError";
        if (!isCancelled) setNotice(plainErrorText(error));
      }
    },
    removeFolder() {
      dropFolderRequest();
      change({ folder: undefined, files: uploadsOf(latest.current) });
    },
    removeSamples: () => change({ files: uploadsOf(latest.current) }),
    removeFile: (name: string) =>
      change({ files: latest.current.files.filter((file) => file.name !== name) }),
    clear() {
      dropFolderRequest();
      latest.current = emptyIntake();
      onChange(latest.current);
      setNotice("");
    },
  };
}

/** The attached files that the operator uploaded himself, without the samples of a folder. */
export function uploadsOf({ files, folder }: SourceIntake) {
  return withoutFilesUnder(files, folder);
}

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
  const said = parts.filter(Boolean).join("; ");
  return said && `${what} — ${said}.`;
}
