/**
 * The page's only connection to the main process. It runs before the page's own scripts. Nothing is
 * checked here, because the main process validates everything that it receives.
 */
import {
  type MenuCommandPayload,
  type MessageChannel,
  type NotificationOpenPayload,
  type PushChannel,
  REQUESTS,
  type RequestChannel,
  type RequestOperation,
  type TavrinBridge,
} from "../../common/bridge.js";
import type { PageTransport } from "../platform/desktop.js";

/**
 * Merges three groups of operations, and the later ones win: a shaped operation replaces the plain
 * one of the same name. The call itself already listens on the two held channels, so it has to
 * come before the first push that should be kept.
 */
export function createPageBridge(transport: PageTransport): TavrinBridge {
  const request = (channel: RequestChannel, ...payloads: unknown[]) =>
    transport.request(channel, ...payloads);
  const send = (channel: MessageChannel, payload: unknown) => transport.send(channel, payload);
  const on = (channel: PushChannel, listener: (payload: unknown) => void) =>
    transport.on(channel, listener);

  // Gives each entry of the request table a function that passes its arguments on unchanged,
  // however many there are.
  const plainOperations = Object.fromEntries(
    Object.entries(REQUESTS).map(([operation, [channel]]) => [
      operation,
      (...payloads: unknown[]) => request(channel, ...payloads),
    ]),
  );

  // These operations convert their arguments first. A value of the wrong type never counts as an
  // answer or confirmation.
  const shapedOperations = {
    // Sends only the options that say something. `{ connect: false, known: { a: "1" } }` becomes
    // `{ known: { a: "1" } }`, and `{ connect: "true" }` leaves nothing, so the folder path goes
    // alone.
    scanBoardFolder(folderPath: unknown, options: unknown) {
      const known = field(options, "known");
      const asked = {
        ...(field(options, "connect") === true && { connect: true }),
        ...(known !== undefined && { known }),
      };
      return Object.keys(asked).length > 0
        ? request("board:scanFolder", folderPath, asked)
        : request("board:scanFolder", folderPath);
    },
    // Leaving the options out differs from passing empty ones: `{}` sends `confirmUnreadable:
    // false`, while `undefined` sends only the path.
    boardClearStaleLock: (boardFolderPath: unknown, options: unknown) =>
      options === undefined
        ? request("board:clearStaleLock", boardFolderPath)
        : request("board:clearStaleLock", boardFolderPath, {
            confirmUnreadable: field(options, "confirmUnreadable") === true,
          }),
    // A value of the wrong type becomes null instead of being left out, so the second argument
    // keeps its position. `("yes", 7)` sends null twice.
    confirmBrowserSignIn: (accept: unknown, confirmationId: unknown) =>
      request(
        "auth:confirm-browser",
        typeof accept === "boolean" ? accept : null,
        typeof confirmationId === "string" ? confirmationId : null,
      ),
    // Only null and undefined are replaced by an empty object. Other values go through as they
    // are.
    provisionAgents: (input: unknown) => request("agents:provision", input ?? {}),
    readGuardRules: (boardFolderPath: unknown) => request("guardRules:read", { boardFolderPath }),
    setThemePreference: (theme: unknown) => request("ui:setTheme", { theme }),
    setWindowTitle: (title: unknown) => request("window:setTitle", { title }),
  } satisfies { [O in RequestOperation]?: (...args: unknown[]) => Promise<unknown> };

  const menuCommands = heldChannel(on, "menu:command", menuCommandOf);
  const notificationOpens = heldChannel(on, "notification:open", notificationOpenOf);
  // Counts up for the life of this bridge and is never reset, so two watches of the same folder
  // still get different ids.
  let boardWatchSequence = 0;

  const subscriptions = {
    onRunEvent: (callback: (payload: unknown) => void) => on("run:event", callback),
    onUpdateState: (callback: (payload: unknown) => void) => on("updates:state", callback),
    onMenuCommand: (callback: (command: string, source: string) => void) =>
      menuCommands(({ command, source }) => callback(command, source)),
    onNotificationOpen: notificationOpens,
    // The callback gets whatever is pushed on the shared channel, because nothing here filters by
    // folder. The id is what connects the later unwatch message to this watch.
    watchBoardFolder(folderPath: string, callback: (change: unknown) => void) {
      boardWatchSequence += 1;
      const subscriptionId = `board-watch-${boardWatchSequence}`;
      // Listens before the watch is requested, so a change that is pushed in response finds its
      // listener.
      const stop = on("board:changed", callback);
      send("board:watchFolder", { folderPath, subscriptionId });
      return () => {
        stop();
        send("board:unwatchFolder", { subscriptionId });
      };
    },
  };

  // The type of the request table guarantees that no operation is missing, but `fromEntries` loses
  // that information.
  return { ...plainOperations, ...shapedOperations, ...subscriptions } as unknown as TavrinBridge;
}

type Parsed<T> = T | undefined;

/**
 * If a message arrives while there is no subscriber, the last one is kept for the first subscriber.
 * A menu command may arrive while the page is still loading.
 */
function heldChannel<T>(
  on: (channel: PushChannel, listener: (payload: unknown) => void) => () => void,
  channel: PushChannel,
  parse: (payload: unknown) => Parsed<T>,
): (callback: (payload: T) => void) => () => void {
  // Holds one message at most. A payload that can't be parsed sets it to undefined and so also
  // removes an older, readable one.
  let pending: Parsed<T>;
  let subscribers = 0;
  // Stays registered as long as the bridge exists. It stores only while nobody is subscribed;
  // otherwise the subscribers' own listeners handle the message, and it isn't delivered a second
  // time later.
  on(channel, (payload) => {
    if (subscribers === 0) pending = parse(payload);
  });

  return (callback) => {
    const stop = on(channel, (payload) => {
      const parsed = parse(payload);
      if (parsed !== undefined) callback(parsed);
    });
    subscribers += 1;
    // Taken out before the microtask runs, so a second subscriber finds nothing and the message is
    // delivered once.
    const held = pending;
    pending = undefined;
    // Waits for a microtask so that the subscriber has its unsubscribe function before its
    // callback is first called.
    if (held !== undefined) queueMicrotask(() => callback(held));
    return () => {
      subscribers = Math.max(0, subscribers - 1);
      stop();
    };
  };
}

function menuCommandOf(
  payload: unknown,
): Parsed<{ command: string; source: MenuCommandPayload["source"] }> {
  const command = field(payload, "command");
  if (typeof command !== "string") return undefined;
  // A source that is missing or unknown doesn't invalidate the command; it counts as "menu".
  return { command, source: field(payload, "source") === "jump_list" ? "jump_list" : "menu" };
}

function notificationOpenOf(payload: unknown): Parsed<NotificationOpenPayload> {
  const taskId = field(payload, "taskId");
  // An empty id is treated like a missing one, and the message is dropped.
  return typeof taskId === "string" && taskId !== "" ? { taskId } : undefined;
}

/**
 * Reads a property from a value of unknown type. Null and primitives give undefined instead of an
 * exception, so the callers need no checks of their own.
 */
function field(value: unknown, name: string): unknown {
  return typeof value === "object" && value !== null ? Reflect.get(value, name) : undefined;
}
