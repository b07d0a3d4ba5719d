/*
 * Compares the cost of the bridge between page and main process with bare protocol calls, and a
 * repeated scan of the queue with a first one. The environment, the screen, the handlers and the
 * window are set up in this order while the module loads, and all three measurements share the one
 * window. Each result is a ratio, so it depends less on the speed of the computer.
 */
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { afterAll } from "vitest";
import { TASK_FILE_RE } from "../common/board/packet/packet.js";
import { isJsonObject } from "../common/lib/json.js";
import { scanQueueFolder } from "../main/board/queueScan.js";
import { createDesktop } from "../main/platform/browser/createDesktop.js";
import { benchLimit, medianMs } from "../tools/benchLimits.js";
import { openScreen } from "./machine.js";

const REQUESTS = 200;
/**
 * 11 characters times 2,000,000 make 22 million. The first letter isn't ASCII, so the text can't
 * pass as plain ASCII.
 */
const LONG_ANSWER = "åbcdefghij\n".repeat(2_000_000);

const home = await mkdtemp(join(tmpdir(), "ostrand-bench-"));
process.env.HOME = home;
const screen = await openScreen();
process.env.DISPLAY = screen.display;
const desktop = createDesktop({
  productName: "Ostrand",
  version: "0",
  packaged: false,
  resourcesFolder: home,
});
await desktop.life.ready();
desktop.channels.handle("bench:small", (_request, payload) => payload);
desktop.channels.handle("bench:long", () => LONG_ANSWER);
desktop.channels.handle("bench:scan", (_request, known) =>
  scanQueueFolder(home, {
    taskFileRe: TASK_FILE_RE,
    known: new Map(Object.entries(isJsonObject(known) ? known : {})),
  }),
);
const window = await desktop.windows.open({
  title: "Bench",
  width: 900,
  height: 700,
  minimumWidth: 900,
  minimumHeight: 700,
  background: "#000000",
  bridge: "window.request = transport.request;",
});
const page = join(home, "page.html");
await writeFile(page, "<title>Bench</title>");
/**
 * Listens before loading starts; otherwise the event could be missed and the wait would never end.
 */
const loaded = new Promise<void>((resolve) => window.on("loaded", () => resolve()));
window.load(pathToFileURL(page).href);
await loaded;

afterAll(async () => {
  screen.process.kill();
  await rm(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Returns a function instead of starting the script, so that the measurement decides when it runs.
 */
const evaluate = (script: string) => () => window.evaluate(script);

benchLimit(`${REQUESTS} requests through the bridge, against bare protocol calls`, 4, async () => {
  const [requests = 0, calls = 1] = await medianMs(
    evaluate(
      `(async () => { for (let n = 0; n < ${REQUESTS}; n++) await request("bench:small", n); })()`,
    ),
    async () => {
      // Here each of the 200 calls crosses from outside, while the script above crosses once and
      // loops inside the page.
      for (let n = 0; n < REQUESTS; n += 1) await window.evaluate(String(n));
    },
  );
  return requests / calls;
});

benchLimit("an answer of 20 MB through the bridge, against one bare call", 2, async () => {
  // Only the length is returned, so that the long text isn't carried back and counted a second
  // time.
  const [answer = 0, call = 1] = await medianMs(
    evaluate(`request("bench:long").then((text) => text.length)`),
    evaluate(`${JSON.stringify(LONG_ANSWER)}.length`),
  );
  return answer / call;
});

const PACKET = `# TASK-10000 - Mend\n\n${"A sentence about the work.\n".repeat(160)}`;
await mkdir(join(home, "queue"));
const packets = Array.from({ length: 2000 }, (_, n) => join(home, "queue", `TASK-${n}-mend.md`));
for (const packet of packets) await writeFile(packet, PACKET);

benchLimit(
  "the queue of 2,000 packets after one change, against the first scan",
  0.25,
  async () => {
    // Files that were written very recently are always read again, so this waits until that no
    // longer applies.
    await delay(2500);
    // The argument is inserted as script text: "{}" is an empty object, and "known" is the
    // variable kept in the page. That variable is set only once, so later scans are still compared
    // with the first one.
    const scan = (known: string) =>
      window.evaluate(`request("bench:scan", ${known}).then(({ packets }) => {
      window.known ??= Object.fromEntries(packets.map(({ filename, sha256 }) => [filename, sha256]));
    })`);
    // Has to run before the measurement, since it fills the variable that the refreshing scan
    // uses.
    await scan("{}");
    let changes = 0;
    const [refreshMs = 0, firstMs = 1] = await medianMs(
      async () => {
        // The counter makes the first packet different in each round, so exactly one of the 2,000
        // files has changed content to be read.
        changes += 1;
        await writeFile(packets[0] ?? "", `${PACKET}${changes}`);
        await scan("known");
      },
      () => scan("{}"),
    );
    return refreshMs / firstMs;
  },
);
