import type { ThemePreference } from "../../common/lib/theme.js";

/**
 * The desktop as the main process sees it: facts about the application, its start and end, windows,
 * request channels, dialogs, system services and the key store. Nothing else in the main process
 * knows about the browser that draws the windows. `createDesktop` in `./browser/` implements it;
 * tests use `./testing/fakeDesktop.ts`.
 */
export interface Desktop {
  facts: AppFacts;
  life: AppLife;
  windows: Windows;
  channels: Channels;
  dialogs: Dialogs;
  system: SystemServices;
  secrets: Secrets;
}

/** Adds a listener and returns a function that removes it. */
export type Subscribe<Events> = <Name extends keyof Events>(
  event: Name,
  listener: (detail: Events[Name]) => void,
) => () => void;

/** An event that a listener can prevent by calling `hold` before it returns. */
export interface Holdable {
  hold(): void;
}

// Facts

export interface AppFacts {
  packaged: boolean;
  version: string;
  platform: NodeJS.Platform;
  /** As the system words it: "10.0.22000" on Windows, "14.2.1" on macOS. */
  systemVersion: string;
  /** The arguments of this start, without the program and its entry file. */
  arguments: readonly string[];
  executable: string;
  resourcesFolder: string;
  /** Where the browser keeps the pages' caches. It may be cleared only before `ready`. */
  pageCacheFolder: string;
  /** The absolute path of one of the user's folders. Throws when the system doesn't have it. */
  folder(name: FolderName): string;
  /** Whether the system prefers dark colours. False until the first window is open. */
  prefersDark(): boolean;
  /** The usable areas of all displays, the main one first. Known once the desktop is ready. */
  workAreas(): readonly Rectangle[];
}

export type FolderName = "data" | "home" | "desktop" | "documents" | "downloads";

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The room that the window manager may need for a window's frame. */
export const FRAME_HEIGHT = 48;

// Life

interface AppLife {
  /**
   * True for the one process that owns the data folder. Any other process has then passed its
   * arguments to the owner, which receives them as `secondStart`, and should exit. If the owner is
   * ending, this waits until it has ended.
   */
  claimSingleInstance(): Promise<boolean>;
  /** Starts the browser on the first call. Afterwards windows and dialogs can be opened. */
  ready(): Promise<void>;
  isReady(): boolean;
  /** Asks to quit. The event `quitAsked` comes first, and a listener can prevent quitting. */
  quit(): void;
  /** Ends the process immediately, without asking. */
  exit(code: number): void;
  on: Subscribe<LifeEvents>;
}

export interface LifeEvents {
  /** If a listener holds it, the other process waits until this one has ended, or asks again. */
  secondStart: Holdable & { arguments: readonly string[] };
  quitAsked: Holdable;
  allWindowsClosed: undefined;
  /** The user activated the application itself and not one of its windows (macOS). */
  activated: undefined;
  processGone: ProcessGone;
}

/**
 * A process of the browser ended unexpectedly. If its type is "browser", all windows are gone, and
 * opening a window starts a new browser.
 */
interface ProcessGone {
  type: string;
  reason: string;
  exitCode: number;
}

// Windows

export interface Windows {
  /**
   * Opens a window that shows only its background colour. Add listeners and guards, then call
   * `load`.
   */
  open(options: WindowOptions): Promise<AppWindow>;
  /** All open windows, oldest first. Dialogs aren't included. */
  all(): readonly AppWindow[];
  /**
   * Sets the menu for windows that are opened later. It isn't visible; only its shortcuts work. The
   * browser's own shortcuts are switched off.
   */
  setMenu(items: readonly MenuItem[]): void;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  /** Without a position, the window opens in the centre. */
  place?: { x: number; y: number };
  minimumWidth: number;
  minimumHeight: number;
  /** One colour, or one for each preference of the system. */
  background: string | { light: string; dark: string };
  /** The path of an image. */
  icon?: string;
  /**
   * The text of a script that runs in every document before the page's own scripts. It can use
   * `transport`, a `PageTransport`, which nothing else in the page can reach.
   */
  bridge?: string;
  /** Keeps drawing and timers at full speed while the window is covered. */
  neverThrottle?: boolean;
}

/** The page's end of the channels, as available to the bridge script. */
export interface PageTransport {
  /**
   * Rejects with the handler's error. Its message follows `remoteErrorPrefix(channel)`, and a
   * refusal keeps its code and detail.
   */
  request(channel: string, ...payloads: unknown[]): Promise<unknown>;
  send(channel: string, ...payloads: unknown[]): void;
  /** Calls the listener for every message on the channel. Returns a function that stops it. */
  on(channel: string, listener: (payload: unknown) => void): () => void;
}

export interface AppWindow {
  /** Identifies the window's page in requests. Later windows never get the same id. */
  readonly pageId: number;
  load(address: string): void;

  show(): void;
  focus(): void;
  restore(): void;
  maximize(): void;
  setTitle(title: string): void;
  /** Makes the taskbar button flash until it is switched off. */
  flash(on: boolean): void;
  /** Throws where the taskbar can't show progress. */
  setProgress(progress: "indeterminate" | "none"): void;

  isFocused(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isDestroyed(): boolean;
  /** The current bounds or, while the window is maximised, those from before. */
  normalBounds(): Rectangle;

  /** The address of the page, including the hash. */
  address(): string;
  /** True once the page at `address` has finished loading. */
  isLoaded(): boolean;
  /** Sends to the page without waiting. Messages arrive in order; a closed window ignores them. */
  push(channel: string, payload: unknown): void;
  /** Evaluates an expression in the page, and waits if the result is a promise. */
  evaluate(expression: string): Promise<unknown>;
  /** A new picture of the page as PNG. Empty when there is nothing to see. */
  capture(): Promise<Buffer>;
  openDeveloperTools(): void;

  /** Called before any frame navigates to another address. Return false to prevent that. */
  judgeNavigation(judge: (address: string) => boolean): void;
  /** Called when the page tries to open a new window, which is never opened. */
  onNewWindow(listener: (address: string) => void): void;
  on: Subscribe<WindowEvents>;
}

export interface WindowEvents {
  resized: undefined;
  moved: undefined;
  maximized: undefined;
  restored: undefined;
  focused: undefined;
  /** The loaded page was painted for the first time. */
  readyToShow: undefined;
  /** A new document has replaced the old one, whose requests and subscriptions are void. */
  documentReplaced: undefined;
  /** A page finished loading, which also happens after every reload. */
  loaded: undefined;
  closing: Holdable;
  destroyed: undefined;
  pageGone: { reason: string; exitCode: number };
  /** Reported once, and again only after the page has responded. */
  unresponsive: undefined;
  consoleLine: { text: string };
}

// Menu

export interface MenuItem {
  separator?: boolean;
  label?: string;
  /** For example "CmdOrCtrl+N", which means Cmd on macOS and Ctrl elsewhere. */
  shortcut?: string;
  /** A standard action, used in place of `action`. */
  role?: MenuRole;
  action?: () => void;
  submenu?: readonly MenuItem[];
}

export type MenuRole =
  | "appMenu"
  | "quit"
  | "zoomIn"
  | "zoomOut"
  | "resetZoom"
  | "reload"
  | "toggleDevTools"
  | "toggleFullScreen";

// Channels

/**
 * Both functions are properties so that the sender guard can replace them, once, before anything is
 * registered.
 */
export interface Channels {
  /** Registers the only handler of a request channel. Its result or error is the answer. */
  handle: (channel: string, handler: ChannelHandler) => void;
  /** Registers a listener for messages without an answer. */
  listen: (channel: string, listener: ChannelListener) => void;
}

export type ChannelHandler = (request: ChannelRequest, ...payloads: unknown[]) => unknown;
export type ChannelListener = (request: ChannelRequest, ...payloads: unknown[]) => void;

export interface ChannelRequest {
  /** The address of the frame that sent the request. Undefined when the frame no longer exists. */
  frameAddress: string | undefined;
  /** The address that the window shows now. Undefined when it can't be determined. */
  pageAddress: string | undefined;
  pageId: number;
  window: AppWindow;
}

// Dialogs: in front of the application's window, or separate when there is none.

export interface Dialogs {
  /** The theme for all dialogs opened from now on. By default they follow the system. */
  setTheme(theme: ThemePreference): void;
  /** Returns the index of the chosen button. Rejects when the box can't be shown. */
  showMessage(box: MessageBox): Promise<number>;
  /** Returns an absolute path, or null when the user chose none. */
  pickPath(picker: PathPicker): Promise<string | null>;
  /**
   * Opens one of the application's own pages that asks something. The page has no access to the
   * main process.
   */
  openPrompt(prompt: PromptPage): Promise<PromptWindow>;
}

export interface MessageBox {
  kind: "warning" | "information";
  title: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  /** The main button. Without one, Enter chooses nothing. */
  defaultButton?: number;
  /** The answer for Escape and for closing the box. */
  cancelButton: number;
  /** The answer for the shortcut that quits. By default the box ignores it. */
  quitButton?: number;
  /** Closes the box when nothing is left to answer. That counts as Cancel. */
  over?: Promise<unknown>;
}

export interface PathPicker {
  title: string;
  button: string;
  allow: "folders" | "files" | "either";
}

export interface PromptPage {
  title: string;
  /** The complete document. */
  html: string;
  width: number;
  height: number;
  background: string;
}

export interface PromptWindow {
  /** Evaluates an expression in the page, and waits if the result is a promise. */
  evaluate(expression: string): Promise<unknown>;
  /** Resolves when the window is closed, for whatever reason. */
  closed: Promise<void>;
  destroy(): void;
}

// System

export interface SystemServices {
  /** Opens a web address in the system's browser. Rejects when that fails. */
  openAddress(address: string): Promise<void>;
  /** Opens a file or folder with the system's program for it. Returns the error message, or "". */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): void;
  noticesSupported(): boolean;
  showNotice(notice: Notice): void;
  /** On Windows only; elsewhere it does nothing. */
  setApplicationId(id: string): void;
  /** On Windows only; elsewhere it does nothing. Rejects when the system refuses the list. */
  setJumpList(tasks: readonly JumpListTask[]): Promise<void>;
}

export interface Notice {
  title: string;
  body: string;
  onClick(): void;
}

export interface JumpListTask {
  program: string;
  arguments: string;
  title: string;
  description: string;
  iconPath: string;
  iconIndex: number;
}

// Secrets

/** Encrypts short texts with a key that is kept only in the system's key store. */
export interface Secrets {
  /**
   * Check this before every write, because the key store may become unavailable. A negative answer
   * is remembered, since each check of a locked store opens the system's unlock dialog. Pass `anew`
   * when the operator has just asked for something that needs the store.
   */
  available(options?: { anew: boolean }): Promise<boolean>;
  seal(text: string): Promise<Buffer>;
  /** Rejects when the bytes are damaged or were encrypted elsewhere. */
  unseal(bytes: Uint8Array): Promise<string>;
}
