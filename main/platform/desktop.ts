import type { ThemePreference } from "../../common/lib/theme.js";

/**
 * The desktop as the main process sees it: application facts and life, windows, request
 * channels, dialogs, the system's own services and its key store. Nothing else in the main
 * process knows the browser that draws the windows. The one real implementation is
 * `createDesktop` in `./browser/`; tests use `./testing/fakeDesktop.ts`.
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

/** Adds a listener; the function it returns removes it again. */
export type Subscribe<Events> = <Name extends keyof Events>(
  event: Name,
  listener: (detail: Events[Name]) => void,
) => () => void;

/** Something that is about to happen unless a listener calls `hold` before it returns. */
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
  /** Where the browser keeps the caches of the pages. Theirs alone to clear, before `ready`. */
  pageCacheFolder: string;
  /** The absolute path of one of the user's folders. Throws when the platform doesn't have it. */
  folder(name: FolderName): string;
  /** The system's colour preference. Known from the first window on, false before. */
  prefersDark(): boolean;
  /** The usable areas of all displays, the main one first. Known once the desktop is ready. */
  workAreas(): readonly Rectangle[];
}

export type FolderName = "data" | "home" | "desktop" | "documents" | "downloads" | "temp";

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

// Life

interface AppLife {
  /**
   * True for the one process that holds the data folder. Everybody else has by then handed its
   * arguments to the holder, which sees them as `secondStart`, and should exit.
   */
  claimSingleInstance(): Promise<boolean>;
  /** Starts the browser on the first call. Windows and dialogs can be opened afterwards. */
  ready(): Promise<void>;
  isReady(): boolean;
  /** Asks to quit: `quitAsked` comes first, and whoever holds it back keeps the application. */
  quit(): void;
  /** Ends the process now. Nobody is asked. */
  exit(code: number): void;
  on: Subscribe<LifeEvents>;
}

export interface LifeEvents {
  secondStart: { arguments: readonly string[] };
  quitAsked: Holdable;
  allWindowsClosed: undefined;
  /** The user turned to the application without naming a window (macOS). */
  activated: undefined;
  processGone: ProcessGone;
}

/**
 * A process of the browser that ended by itself. The one of type "browser" took every window along;
 * opening a window starts a new one.
 */
interface ProcessGone {
  type: string;
  reason: string;
  exitCode: number;
  serviceName?: string;
  name?: string;
}

// Windows

export interface Windows {
  /**
   * Opens a window that shows only its ground colour. Add listeners and guards, then `load`.
   */
  open(options: WindowOptions): Promise<AppWindow>;
  /** All open windows, oldest first. Dialogs are not among them. */
  all(): readonly AppWindow[];
  focused(): AppWindow | undefined;
  /**
   * Sets the application menu for windows that open later. Nobody sees it: its shortcuts are the
   * menu, and those of the browser are dead.
   */
  setMenu(items: readonly MenuItem[]): void;
}

export interface WindowOptions {
  title: string;
  width: number;
  height: number;
  /** Without a place the window opens centred. */
  place?: { x: number; y: number };
  minimumWidth: number;
  minimumHeight: number;
  /** One colour, or one for each preference of the system. */
  background: string | { light: string; dark: string };
  /** An image file. */
  icon?: string;
  /**
   * Text of a classic script that runs before any script of the page, in every document. It finds
   * `transport`, a `PageTransport`, in its scope; nothing else of the page can reach that.
   */
  bridge?: string;
  /** Keeps drawing and timers at full speed while the window is covered. */
  neverThrottle?: boolean;
}

/** The page's end of the channels, as the bridge script finds it. */
export interface PageTransport {
  /**
   * Rejects with the handler's error: its message behind `remoteErrorPrefix(channel)`, and the code
   * and detail of a refusal.
   */
  request(channel: string, ...payloads: unknown[]): Promise<unknown>;
  send(channel: string, ...payloads: unknown[]): void;
  /** Hears every push on the channel; the function it returns ends that. */
  on(channel: string, listener: (payload: unknown) => void): () => void;
}

export interface AppWindow {
  /** Names the window's page in requests. Never used again by a later window. */
  readonly pageId: number;
  load(address: string): void;

  show(): void;
  focus(): void;
  restore(): void;
  maximize(): void;
  setTitle(title: string): void;
  /** Flashes the taskbar button until it is told to stop. */
  flash(on: boolean): void;
  /** Throws where the taskbar has no such thing. */
  setProgress(progress: "indeterminate" | "none"): void;
  /** Closes the window; nobody is asked. */
  destroy(): void;

  isFocused(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isDestroyed(): boolean;
  /** The bounds that the window has, or had last, when not maximized. */
  normalBounds(): Rectangle;

  /** The address of the page, hash route included. */
  address(): string;
  /** True once the page that `address` names has finished loading. */
  isLoaded(): boolean;
  /** Sends to the page without waiting. Pushes arrive in order; a destroyed window ignores them. */
  push(channel: string, payload: unknown): void;
  /** The value of an expression in the page, its promise awaited. */
  evaluate(expression: string): Promise<unknown>;
  /** The page as a PNG, freshly painted. Empty when there was nothing to see. */
  capture(): Promise<Buffer>;
  openDeveloperTools(): void;

  /** Asked before any frame goes to another address; false keeps it where it is. */
  judgeNavigation(judge: (address: string) => boolean): void;
  /** Told about every new window the page asks for. None is ever opened. */
  onNewWindow(listener: (address: string) => void): void;
  on: Subscribe<WindowEvents>;
}

export interface WindowEvents {
  resized: undefined;
  moved: undefined;
  maximized: undefined;
  restored: undefined;
  focused: undefined;
  /** The loaded page has been painted for the first time. */
  readyToShow: undefined;
  /** A new document took the place of the old one, whose requests and subscriptions are dead. */
  documentReplaced: undefined;
  /** A page finished loading: the first one, and again after every reload. */
  loaded: undefined;
  closing: Holdable;
  destroyed: undefined;
  pageGone: { reason: string; exitCode: number };
  /** Once, until the page answers again. */
  unresponsive: undefined;
  consoleLine: { text: string };
}

// Menu

export interface MenuItem {
  separator?: boolean;
  label?: string;
  /** Such as "CmdOrCtrl+N": Cmd on macOS, Ctrl elsewhere. */
  shortcut?: string;
  /** A standard action in place of `action`. */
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
 * Both operations are properties because the sender guard replaces them, once, before the first
 * registration.
 */
export interface Channels {
  /** Registers the one handler of a request channel. What it returns or throws is the answer. */
  handle: (channel: string, handler: ChannelHandler) => void;
  /** Registers a listener for messages that get no answer. */
  listen: (channel: string, listener: ChannelListener) => void;
}

export type ChannelHandler = (request: ChannelRequest, ...payloads: unknown[]) => unknown;
export type ChannelListener = (request: ChannelRequest, ...payloads: unknown[]) => void;

export interface ChannelRequest {
  /** The address of the frame that sent it; absent when the frame is gone. */
  frameAddress: string | undefined;
  /** The address that the window shows now; absent when it can't be told. */
  pageAddress: string | undefined;
  pageId: number;
  window: AppWindow;
}

// Dialogs: over a window, or free when there is none (or it is destroyed).

export interface Dialogs {
  /** The look of every dialog that is opened from now on. Follows the system until it is told. */
  setTheme(theme: ThemePreference): void;
  /** Answers the index of the chosen button. Rejects when the box can't be shown. */
  showMessage(box: MessageBox, over?: AppWindow): Promise<number>;
  /** Answers one absolute path, or null when the user chose none. */
  pickPath(picker: PathPicker, over?: AppWindow): Promise<string | null>;
  /** Opens a page of our own that asks something. It gets no bridge. */
  openPrompt(prompt: PromptPage, over?: AppWindow): Promise<PromptWindow>;
}

export interface MessageBox {
  kind: "warning" | "information";
  title: string;
  message: string;
  detail?: string;
  buttons: readonly string[];
  defaultButton: number;
  /** What Escape and closing the box answer. */
  cancelButton: number;
}

export interface PathPicker {
  title: string;
  button: string;
  allow: "folders" | "files" | "either";
}

export interface PromptPage {
  title: string;
  /** The whole document. */
  html: string;
  width: number;
  height: number;
  background: string;
}

export interface PromptWindow {
  /** The value of an expression in the page, its promise awaited. */
  evaluate(expression: string): Promise<unknown>;
  /** Resolves when the window is gone, whoever closed it. */
  closed: Promise<void>;
  destroy(): void;
}

// System

export interface SystemServices {
  /** Opens a web address in the system's browser. Rejects when that fails. */
  openAddress(address: string): Promise<void>;
  /** Opens a file or folder with the program the system has for it. Answers the failure, or "". */
  openPath(path: string): Promise<string>;
  showInFolder(path: string): void;
  noticesSupported(): boolean;
  showNotice(notice: Notice): void;
  /** Windows only; elsewhere it does nothing. */
  setApplicationId(id: string): void;
  /** Windows only; elsewhere it does nothing. Rejects when the system refuses the list. */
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

/** Small texts, sealed with a key that only the system's key store holds. */
export interface Secrets {
  /**
   * Ask before every write: the key store can come and go. A "no" stands, since a locked store opens
   * the system's unlock dialog at each look. `anew`: the operator has just asked for something that
   * needs the store, so look again.
   */
  available(options?: { anew: boolean }): Promise<boolean>;
  seal(text: string): Promise<Buffer>;
  /** Rejects bytes that are damaged or were sealed elsewhere. */
  unseal(bytes: Uint8Array): Promise<string>;
}
