import { createChannelRegistry } from "../channelRegistry.js";
import type {
  AppFacts,
  AppWindow,
  ChannelRequest,
  Desktop,
  FolderName,
  JumpListTask,
  LifeEvents,
  MenuItem,
  MessageBox,
  Notice,
  PathPicker,
  PromptPage,
  PromptWindow,
  Rectangle,
  WindowEvents,
  WindowOptions,
} from "../desktop.js";
import { createEvents, type EventSource, wasHeld } from "../events.js";

/**
 * A desktop without a screen, for tests. It behaves as the interface promises and stores what it
 * was asked to show. Any part can be replaced: `desktop.system.openPath = async () => "No program
 * is set for this file."`.
 */
export interface FakeDesktop extends Desktop {
  facts: FakeFacts;
  /** Raises an event of the application. */
  emit: EventSource<LifeEvents>["emit"];
  /** Every window that was opened, including closed ones. */
  opened: FakeWindow[];
  /** What the window was asked to show or do, oldest first. */
  messageBoxes: MessageBox[];
  pickers: PathPicker[];
  prompts: PromptPage[];
  notices: Notice[];
  openedAddresses: string[];
  openedPaths: string[];
  shownPaths: string[];
  menu: readonly MenuItem[];
  jumpList: readonly JumpListTask[];
  /** How often the application quit, and the exit codes of immediate ends. */
  quits: number;
  exitCodes: number[];
  /** The next answers of message boxes, pickers and prompts. Without one, they are cancelled. */
  answers: { buttons: number[]; paths: string[]; prompts: unknown[] };
  /** Sends a request from the page of the first window. `from` changes the sender. */
  request(channel: string, payloads?: unknown[], from?: Partial<ChannelRequest>): Promise<unknown>;
  /** The same for a message without an answer. */
  send(channel: string, payloads?: unknown[], from?: Partial<ChannelRequest>): void;
  handledChannels(): string[];
}

type FakeFacts = {
  -readonly [Name in keyof AppFacts]: AppFacts[Name];
} & { folders: Partial<Record<FolderName, string>> };

interface FakeWindow extends AppWindow {
  options: WindowOptions;
  emit: EventSource<WindowEvents>["emit"];
  /** Changed by the window's own functions. Tests may also set it like a user would. */
  state: {
    address: string;
    loaded: boolean;
    title: string;
    focused: boolean;
    minimized: boolean;
    maximized: boolean;
    destroyed: boolean;
    flashing: boolean;
    progress: "indeterminate" | "none";
    bounds: Rectangle;
  };
  pushes: { channel: string; payload: unknown }[];
  /** Closes the window like a user would. False when a listener prevented it. */
  close(): boolean;
  /** Whether the page may navigate to an address, according to the function that was set. */
  mayNavigate(address: string): boolean;
}

export function createFakeDesktop(
  facts: Partial<Omit<FakeFacts, "folder">> & { folders?: FakeFacts["folders"] } = {},
): FakeDesktop {
  const life = createEvents<LifeEvents>();
  const registry = createChannelRegistry();
  let ready = false;
  let nextPageId = 1;

  const openWindows = () => desktop.opened.filter((window) => !window.isDestroyed());

  function senderOf(from: Partial<ChannelRequest>): ChannelRequest {
    const window = from.window ?? openWindows()[0];
    if (!window) throw new Error("Open a window first: every request comes from one.");
    const address = window.address();
    return { frameAddress: address, pageAddress: address, pageId: window.pageId, window, ...from };
  }

  const desktop: FakeDesktop = {
    facts: {
      packaged: false,
      version: "0.0.0",
      platform: "linux",
      systemVersion: "6.1.0",
      arguments: [],
      executable: "/opt/ostrand/ostrand",
      resourcesFolder: "/opt/ostrand/resources",
      pageCacheFolder: "/nowhere/caches",
      folders: {},
      folder(name) {
        const path = desktop.facts.folders[name];
        if (path === undefined) throw new Error(`This system has no ${name} folder.`);
        return path;
      },
      prefersDark: () => false,
      workAreas: () => [{ x: 0, y: 0, width: 1920, height: 1080 }],
      ...facts,
    },
    life: {
      claimSingleInstance: async () => true,
      ready: async () => {
        ready = true;
      },
      isReady: () => ready,
      quit() {
        if (!wasHeld((detail) => life.emit("quitAsked", detail))) desktop.quits += 1;
      },
      exit: (code) => void desktop.exitCodes.push(code),
      on: life.on,
    },
    windows: {
      async open(options) {
        const window = createFakeWindow(options, nextPageId++, () => {
          if (openWindows().length === 0) life.emit("allWindowsClosed", undefined);
        });
        desktop.opened.push(window);
        return window;
      },
      all: openWindows,
      setMenu(items) {
        desktop.menu = items;
      },
    },
    channels: registry.channels,
    dialogs: {
      setTheme() {},
      async showMessage(box) {
        desktop.messageBoxes.push(box);
        return desktop.answers.buttons.shift() ?? box.cancelButton;
      },
      async pickPath(picker) {
        desktop.pickers.push(picker);
        return desktop.answers.paths.shift() ?? null;
      },
      async openPrompt(prompt) {
        desktop.prompts.push(prompt);
        return createFakePrompt(desktop.answers.prompts);
      },
    },
    system: {
      openAddress: async (address) => void desktop.openedAddresses.push(address),
      async openPath(path) {
        desktop.openedPaths.push(path);
        return "";
      },
      showInFolder: (path) => void desktop.shownPaths.push(path),
      noticesSupported: () => true,
      showNotice: (notice) => void desktop.notices.push(notice),
      setApplicationId() {},
      async setJumpList(tasks) {
        desktop.jumpList = tasks;
      },
    },
    secrets: {
      available: async () => true,
      // Not readable as it is, so that tests can search for plain text.
      seal: async (text) => Buffer.from(`sealed:${Buffer.from(text).toString("base64")}`),
      async unseal(bytes) {
        const [mark, sealed] = Buffer.from(bytes).toString().split(":");
        if (mark !== "sealed" || sealed === undefined) throw new Error("These bytes are damaged.");
        return Buffer.from(sealed, "base64").toString();
      },
    },
    emit: life.emit,
    opened: [],
    messageBoxes: [],
    pickers: [],
    prompts: [],
    notices: [],
    openedAddresses: [],
    openedPaths: [],
    shownPaths: [],
    menu: [],
    jumpList: [],
    quits: 0,
    exitCodes: [],
    answers: { buttons: [], paths: [], prompts: [] },
    request: async (channel, payloads = [], from = {}) =>
      registry.request(channel, senderOf(from), payloads),
    send: (channel, payloads = [], from = {}) => registry.send(channel, senderOf(from), payloads),
    handledChannels: registry.handledChannels,
  };
  return desktop;
}

/** Opens a window for tests that merely need a sender for requests. */
export function openPlainWindow({ windows }: Desktop): Promise<AppWindow> {
  return windows.open({
    title: "",
    width: 1,
    height: 1,
    minimumWidth: 1,
    minimumHeight: 1,
    background: "",
  });
}

function createFakeWindow(
  options: WindowOptions,
  pageId: number,
  afterClose: () => void,
): FakeWindow {
  const events = createEvents<WindowEvents>();
  let judge: (address: string) => boolean = () => true;
  const state: FakeWindow["state"] = {
    address: "",
    loaded: false,
    title: options.title,
    focused: true,
    minimized: false,
    maximized: false,
    destroyed: false,
    flashing: false,
    progress: "none",
    bounds: { x: 0, y: 0, ...options.place, width: options.width, height: options.height },
  };

  const window: FakeWindow = {
    pageId,
    options,
    state,
    pushes: [],
    emit: events.emit,
    on: events.on,
    load(address) {
      state.address = address;
      events.emit("documentReplaced", undefined);
      state.loaded = true;
      events.emit("loaded", undefined);
      events.emit("readyToShow", undefined);
    },
    show() {},
    focus() {
      state.focused = true;
      events.emit("focused", undefined);
    },
    restore() {
      state.minimized = false;
      events.emit("restored", undefined);
    },
    maximize() {
      state.maximized = true;
      events.emit("maximized", undefined);
    },
    setTitle(title) {
      state.title = title;
    },
    flash(on) {
      state.flashing = on;
    },
    setProgress(progress) {
      state.progress = progress;
    },
    isFocused: () => state.focused,
    isMinimized: () => state.minimized,
    isMaximized: () => state.maximized,
    isDestroyed: () => state.destroyed,
    normalBounds: () => state.bounds,
    address: () => state.address,
    isLoaded: () => state.loaded,
    push(channel, payload) {
      if (!state.destroyed) window.pushes.push({ channel, payload });
    },
    evaluate: async () => undefined,
    capture: async () => Buffer.alloc(0),
    openDeveloperTools() {},
    judgeNavigation(judgeAddress) {
      judge = judgeAddress;
    },
    onNewWindow() {},
    close() {
      if (wasHeld((detail) => events.emit("closing", detail))) return false;
      if (state.destroyed) return true;
      state.destroyed = true;
      state.focused = false;
      events.emit("destroyed", undefined);
      afterClose();
      return true;
    },
    mayNavigate: (address) => judge(address),
  };
  return window;
}

/**
 * Returns the next prepared answer to each evaluation. Without one, the user has closed the dialog.
 */
function createFakePrompt(answers: unknown[]): PromptWindow {
  let close = () => {};
  const closed = new Promise<void>((resolve) => {
    close = resolve;
  });
  return {
    closed,
    destroy: () => close(),
    async evaluate() {
      if (answers.length > 0) return answers.shift();
      close();
      throw new Error("The window was closed.");
    },
  };
}
