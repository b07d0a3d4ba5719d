/*
 * Shows what is attached to a text and lets the operator change it. One hook holds the attached
 * sources and the panel's state, and the outer component hands its result to one of three faces:
 * the open panel, a card for a folder, or a row of chips. The faces keep no sources themselves;
 * they call the hook's methods, and the changed intake comes back through the props. A folder's
 * sampled files and the uploaded files share one list, so faces that treat them differently
 * separate them with uploadsOf.
 */
import { Folder, Paperclip, X } from "lucide-react";
import { type DragEvent, useRef, useState } from "react";
import { Button } from "../../components/ui/Button.js";
import { Chip } from "../../components/ui/Chip.js";
import { Choice } from "../../components/ui/Choice.js";
import { Field } from "../../components/ui/Field.js";
import { Icon } from "../../components/ui/Icon.js";
import { Spinner } from "../../components/ui/Spinner.js";
import { TextArea, TextInput } from "../../components/ui/TextInput.js";
import { hasHostedService } from "../../lib/bridge.js";
import { classNames } from "../../lib/classNames.js";
import { countNoun } from "../../lib/shortTexts.js";
import { useKeptFocus } from "../../lib/useKeptFocus.js";
import { hasIntake, type SourceIntake } from "./attachedSource.js";
import { bridgePickSourceTarget, directoryPickerOrNull } from "./folderPickers.js";
import { type AttachTab, uploadsOf, useSourceAttach } from "./useSourceAttach.js";
import "./sourceContextAttach.css";

interface Props {
  /** Names the text. What is attached to it is kept until it is sent, see `attachedDraft`. */
  place: string;
  /** In a browser, no path is available. The page reads a sample of the folder's files instead. */
  web: boolean;
  /**
   * Applies to the buttons of the closed faces; the open panel doesn't read it.
   */
  disabled?: boolean;
}

type Attach = ReturnType<typeof useSourceAttach>;

/**
 * The place is left out because attach is already bound to it.
 */
interface FaceProps extends Omit<Props, "place"> {
  intake: SourceIntake;
  attach: Attach;
}

/** Lets the operator attach sources to a text he is writing. */
export function SourceContextAttach({ place, ...props }: Props) {
  // Called here and not in the faces, so that the chosen tab and a running read outlast the change
  // from one face to another.
  const attach = useSourceAttach(place, props.web);
  const { intake } = attach;
  const panel = useRef<HTMLDivElement>(null);
  // Opening or closing replaces the face, and with it the button that was just pressed. The ref is
  // on the outer element because that one stays mounted.
  useKeptFocus(panel);
  // The order matters: an open panel wins even if a folder is attached, otherwise Change on the
  // folder card would show nothing new. The faces are defined at module level, so React keeps the
  // same one mounted between renders; a component created here would be remounted each time, and
  // text fields would lose focus while typing.
  const Face = attach.isOpen ? AttachPanel : intake.folder ? FolderCard : AttachedItems;
  return (
    <div ref={panel} className={classNames("source-attach", attach.isOpen && "open")}>
      <Face {...props} intake={intake} attach={attach} />
      {attach.searchedFolder && (
        <p className="line muted" role="status">
          <Spinner />
          Reading {attach.searchedFolder}…
        </p>
      )}
    </div>
  );
}

const TAB_NAMES: Readonly<Record<AttachTab, string>> = {
  link: "Link",
  upload: "Upload",
  paste: "Paste",
  folder: "Folder",
};

function AttachPanel(props: FaceProps) {
  const { intake, web, attach } = props;
  // In a browser the tab is offered even if there is no folder picker, because FolderTab then
  // explains what to use instead. On the desktop it is left out when the bridge has no picker.
  const hasFolders = web || bridgePickSourceTarget() !== null;
  const tabs = (["link", "upload", "paste", "folder"] as const).filter(
    (tab) => tab !== "folder" || hasFolders,
  );
  return (
    <>
      <header className="line">
        <Choice
          label="What to attach"
          value={attach.tab}
          options={tabs.map((tab) => ({ value: tab, name: TAB_NAMES[tab] }))}
          onChange={attach.setTab}
        />
        <Button kind="quiet" small className="end" onClick={attach.close}>
          Done
        </Button>
      </header>
      {attach.tab === "link" && <LinkTab {...props} />}
      {attach.tab === "upload" && <UploadTab {...props} />}
      {attach.tab === "paste" && (
        <Field label="Paste context">
          <TextArea
            rows={4}
            placeholder="Paste code, an error, requirements, or any context the crew should build against."
            value={intake.pasted ?? ""}
            onChange={({ currentTarget }) => attach.change({ pasted: currentTarget.value })}
          />
        </Field>
      )}
      {attach.tab === "folder" && <FolderTab {...props} />}
      {attach.notice && <p role="status">{attach.notice}</p>}
      <footer className="line">
        <small className="hint">
          {web
            ? "Attached items ground the roadmap. Web folder reads are browser-local and capped; local agent dispatch remains in the desktop app."
            : "Your agents get attached texts without passwords and keys. A folder on this computer also becomes the task’s source."}
        </small>
        {hasIntake(intake) && (
          <Button kind="quiet" small className="end" onClick={attach.clear}>
            Clear all
          </Button>
        )}
      </footer>
    </>
  );
}

/**
 * The field shows the target stored in the draft and has no text of its own, so whatever typeLink
 * stores is what the operator sees while typing. Without a link the field is empty and has no
 * hint.
 */
function LinkTab({ intake: { link }, attach }: FaceProps) {
  return (
    <Field
      label="Repo / git URL or a live URL"
      hint={
        link &&
        `Recognized as a ${link.kind === "repo" ? "repository" : "live URL"} · used as context the roadmap is grounded in.`
      }
    >
      <TextInput
        placeholder="https://example.com/team/app.git, git@example.com:team/app.git or https://app.example.com"
        value={link?.target ?? ""}
        onChange={({ currentTarget }) => attach.typeLink(currentTarget.value)}
      />
    </Field>
  );
}

function UploadTab({ intake, attach }: FaceProps) {
  const chooser = useRef<HTMLInputElement>(null);
  // Only for the highlight, so it can be lost when the tab changes.
  const [isDraggedOver, setDraggedOver] = useState(false);
  const uploads = uploadsOf(intake);
  // With 5 files of which 2 are uploads, 3 are folder samples. Samples share one row and are
  // removed together, while each upload has its own row and is removed by its name.
  const samples = intake.files.length - uploads.length;
  const onDrop = (event: DragEvent) => {
    // Without this, the browser would open the dropped file in place of the page.
    event.preventDefault();
    setDraggedOver(false);
    void attach.upload([...event.dataTransfer.files]);
  };
  return (
    <>
      <input
        ref={chooser}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          // The files are copied into an array first, because resetting the input below empties
          // its own list while the upload may still be running.
          void attach.upload([...(currentTarget.files ?? [])]);
          // Allows the same file to be chosen again.
          currentTarget.value = "";
        }}
      />
      <button
        type="button"
        className={classNames("drop-zone", isDraggedOver && "over")}
        onClick={() => chooser.current?.click()}
        onDragOver={(event) => {
          // By default an element refuses drops; the drop event only comes if dragging over it is
          // prevented from doing the default.
          event.preventDefault();
          setDraggedOver(true);
        }}
        onDragLeave={() => setDraggedOver(false)}
        onDrop={onDrop}
      >
        Drop files here, or browse
        <small>Text & code files are read for context · up to 20 files</small>
      </button>
      {(samples > 0 || uploads.length > 0) && (
        <ul>
          {samples > 0 && (
            <Item removeLabel="Remove folder samples" onRemove={attach.removeSamples}>
              Sampled {countNoun(samples, "folder file")} from {intake.folder} for context
            </Item>
          )}
          {uploads.map(({ name, truncated }) => (
            <Item
              key={name}
              removeLabel={`Remove ${name}`}
              onRemove={() => attach.removeFile(name)}
            >
              {name}
              {truncated && " · truncated"}
            </Item>
          ))}
        </ul>
      )}
    </>
  );
}

/**
 * Shown if there is a hosted service. The other text is for pages without one and therefore speaks
 * of no sending.
 */
const SAMPLE_SENT =
  "Ostrand cannot hand a local path to the cloud. It records the folder as the mission source and sends a small sampled text/code context bundle.";
const SAMPLE_TAKEN =
  "Ostrand records the folder as the mission source, with a small sample of its texts and code.";

function FolderTab({ intake: { folder }, web, attach }: FaceProps) {
  // The two environments have different pickers: the browser's own, or the one of the desktop
  // bridge. If a browser has none, the button is disabled and the hint names Upload and Paste as
  // the other ways.
  const canPick = web ? directoryPickerOrNull() !== null : bridgePickSourceTarget() !== null;
  return (
    <>
      <Button icon={Folder} disabled={!canPick} onClick={() => void attach.chooseFolder()}>
        {web && canPick ? "Choose local folder…" : "Choose a folder…"}
      </Button>
      {web && (
        <small className="hint">
          {canPick
            ? `${hasHostedService() ? SAMPLE_SENT : SAMPLE_TAKEN} Hidden folders, caches, binaries, and build output are skipped.`
            : "Browser folder access is available in Chromium-based browsers on secure origins. Use Upload or Paste here when the picker is unavailable."}
        </small>
      )}
      {folder && (
        <ul>
          <Item removeLabel="Remove folder" onRemove={attach.removeFolder}>
            {folder}
          </Item>
        </ul>
      )}
    </>
  );
}

/**
 * Takes the place of the chips as soon as a folder is attached. A link, pasted text or uploads
 * attached as well aren't listed here; Change leads to the panel, whose tabs show them.
 */
function FolderCard({ intake, web, disabled, attach }: FaceProps) {
  // Uploads don't count as sampled: 12 files with 2 uploads give 10. At 0, as before a folder has
  // been read, the count is hidden.
  const samples = intake.files.length - uploadsOf(intake).length;
  return (
    <div className="line">
      <Icon of={Folder} />
      <b>Source attached</b>
      <Chip>Folder</Chip>
      <span className="measured cut" title={intake.folder}>
        {intake.folder}
      </span>
      {samples > 0 && (
        <span className="muted">{countNoun(samples, "prioritized file")} sampled</span>
      )}
      <span className="line end">
        <Button kind="quiet" small disabled={disabled} onClick={() => attach.open("folder")}>
          Change
        </Button>
        <Button kind="quiet" small disabled={disabled} onClick={attach.removeFolder}>
          Remove
        </Button>
      </span>
      {web && hasHostedService() && (
        <small className="hint">
          Ostrand keeps the local path private and sends only a capped text/code sample for
          planning.
        </small>
      )}
    </div>
  );
}

/**
 * Used while the panel is closed and no folder is attached, so the files listed here need no
 * separate wording for samples. With nothing attached, a single button invites the operator to add
 * something.
 */
function AttachedItems({ intake, disabled, attach }: FaceProps) {
  // Pasted text that is only white space gets no chip, though it stays in the draft.
  const { link, pasted, files } = intake;
  if (!hasIntake(intake)) {
    return (
      <Button kind="quiet" small icon={Paperclip} disabled={disabled} onClick={() => attach.open()}>
        Attach a repo, files, or a link <small>optional</small>
      </Button>
    );
  }
  // Each kind is removed in its own way: a link by typing an empty one, as if the field had been
  // cleared, a file by its name, and pasted text by setting it to undefined.
  return (
    <ul className="line">
      {link && (
        <SourceChip
          label={link.kind === "repo" ? "Repo" : "Link"}
          text={link.target}
          disabled={disabled}
          onRemove={() => attach.typeLink("")}
        />
      )}
      {files.map(({ name }) => (
        <SourceChip
          key={name}
          label="File"
          text={name}
          disabled={disabled}
          onRemove={() => attach.removeFile(name)}
        />
      ))}
      {pasted?.trim() && (
        <SourceChip
          label="Context"
          text="pasted text"
          disabled={disabled}
          onRemove={() => attach.change({ pasted: undefined })}
        />
      )}
      <li>
        <Button kind="quiet" small disabled={disabled} onClick={() => attach.open()}>
          + Add more
        </Button>
      </li>
    </ul>
  );
}

interface ChipProps {
  label: string;
  text: string;
  /**
   * Not optional, so the compiler reports a chip that forgets to pass it on; undefined is still
   * accepted.
   */
  disabled: boolean | undefined;
  onRemove: () => void;
}

/**
 * The title holds the whole text, so it can be read by hovering even where the chip shows only
 * part of it.
 */
function SourceChip({ label, text, disabled, onRemove }: ChipProps) {
  return (
    <li className="source-chip">
      <span className="muted">{label}</span>
      <span className="cut" title={text}>
        {text}
      </span>
      <Button
        kind="quiet"
        small
        icon={X}
        aria-label={`Remove ${label}`}
        disabled={disabled}
        onClick={onRemove}
      />
    </li>
  );
}

interface ItemProps {
  /**
   * The button has just an icon, so this is the only name that screen readers and tests can find
   * it by.
   */
  removeLabel: string;
  onRemove: () => void;
  children: React.ReactNode;
}

/**
 * A row in the lists of the upload and folder tabs. It leaves the removing to its caller and
 * disappears once the changed intake no longer contains it.
 */
function Item({ removeLabel, onRemove, children }: ItemProps) {
  return (
    <li>
      <span>{children}</span>
      <Button kind="quiet" small icon={X} aria-label={removeLabel} onClick={onRemove} />
    </li>
  );
}
