/*
 * Tests the bridge that `createPageBridge` builds, with a fake transport in place of the main
 * process. Requests and one-way messages go into the same `sent` list, so a test can check
 * channels, arguments and their order together. In the other direction, `push` plays the main
 * process and hands a payload to the listeners of a channel. The bridge is rebuilt before each
 * test, because held commands and the counter of board watches live inside it.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { REQUESTS, type TavrinBridge } from "../../common/bridge.js";
import { createPageBridge } from "./pageBridge.js";

let sent: unknown[][];
let listeners: Map<string, Set<(payload: unknown) => void>>;
let bridge: TavrinBridge;

beforeEach(() => {
  sent = [];
  listeners = new Map();
  bridge = createPageBridge({
    request: async (...request) => void sent.push(request),
    send: (...message) => void sent.push(message),
    on(channel, listener) {
      // `push` reads this same set, so a listener that has been removed hears nothing from the
      // next push on.
      const all = listeners.get(channel) ?? new Set();
      listeners.set(channel, all.add(listener));
      return () => all.delete(listener);
    },
  });
});

function push(channel: string, payload: unknown): void {
  // Goes through a copy, so a listener that subscribes or unsubscribes while it is called doesn't
  // change who gets this payload.
  for (const listener of [...(listeners.get(channel) ?? [])]) listener(payload);
}

/** Calls an operation with arguments that its type forbids, as a faulty page could. */
function call(operation: keyof TavrinBridge, ...args: unknown[]): void {
  Reflect.apply(bridge[operation], undefined, args);
}

test("each request has a channel of its own", () => {
  const channels = Object.values(REQUESTS).map(([channel]) => channel);
  expect(channels).toEqual([...new Set(channels)]);
});

// Each row holds the operation, its arguments and the one message expected. The string "true"
// isn't the boolean, so `connect` is dropped, and with nothing left to send the whole options
// argument disappears.
test.each<[keyof TavrinBridge, unknown[], unknown[]]>([
  ["createTask", [{ title: "A" }], ["board:createTask", { title: "A" }]],
  ["scanBoardFolder", ["/b", { connect: true }], ["board:scanFolder", "/b", { connect: true }]],
  ["scanBoardFolder", ["/b", { connect: "true" }], ["board:scanFolder", "/b"]],
  [
    "scanBoardFolder",
    ["/b", { connect: false, known: { a: "1" } }],
    ["board:scanFolder", "/b", { known: { a: "1" } }],
  ],
  ["boardClearStaleLock", ["/b"], ["board:clearStaleLock", "/b"]],
  ["boardClearStaleLock", ["/b", {}], ["board:clearStaleLock", "/b", { confirmUnreadable: false }]],
  ["confirmBrowserSignIn", ["yes", 7], ["auth:confirm-browser", null, null]],
  ["provisionAgents", [], ["agents:provision", {}]],
  ["readGuardRules", ["/b"], ["guardRules:read", { boardFolderPath: "/b" }]],
])("%s%j sends %j", (operation, args, expected) => {
  call(operation, ...args);
  expect(sent).toEqual([expected]);
});

describe("menu commands", () => {
  test("the last one before anybody subscribes reaches the first subscriber, once", async () => {
    const heard: string[][] = [];
    push("menu:command", { command: "new-task", source: "jump_list" });
    push("menu:command", { command: "theme:dark", source: "keyboard" });
    bridge.onMenuCommand((...command) => heard.push(["first", ...command]));
    bridge.onMenuCommand((...command) => heard.push(["second", ...command]));
    // Still empty, because a held command is delivered in a microtask. The source "keyboard" then
    // arrives as "menu", since only "jump_list" is kept as it is.
    expect(heard).toEqual([]);
    await Promise.resolve();
    expect(heard).toEqual([["first", "theme:dark", "menu"]]);
  });

  test("a payload that can't be read replaces what was held, and is never delivered", async () => {
    const heard: string[] = [];
    push("menu:command", { command: "new-task" });
    push("menu:command", { command: 7 });
    bridge.onMenuCommand((command) => heard.push(command));
    // This one reaches the live subscriber, whose own parsing drops it.
    push("menu:command", null);
    await Promise.resolve();
    expect(heard).toEqual([]);
  });
});

test("each board watch is a subscription of its own", () => {
  const heard: unknown[] = [];
  const stopFirst = bridge.watchBoardFolder("/a", () => heard.push("first"));
  bridge.watchBoardFolder("/b", () => heard.push("second"));
  // Both watches listen on the same channel, so stopping one must leave the other's listener and
  // id alone.
  stopFirst();
  push("board:changed", {});
  expect(heard).toEqual(["second"]);
  expect(sent).toEqual([
    ["board:watchFolder", { folderPath: "/a", subscriptionId: "board-watch-1" }],
    ["board:watchFolder", { folderPath: "/b", subscriptionId: "board-watch-2" }],
    ["board:unwatchFolder", { subscriptionId: "board-watch-1" }],
  ]);
});
