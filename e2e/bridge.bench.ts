import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll } from "vitest";
import { createDesktop } from "../main/platform/browser/createDesktop.js";
import { benchLimit, medianMs } from "../main/platform/testing/benchLimits.js";
import { openScreen } from "./machine.js";

const REQUESTS = 200;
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
const loaded = new Promise<void>((resolve) => window.on("loaded", () => resolve()));
window.load(pathToFileURL(page).href);
await loaded;

afterAll(async () => {
  screen.process.kill();
  await rm(home, { recursive: true, force: true, maxRetries: 5 });
});

const evaluate = (script: string) => () => window.evaluate(script);

benchLimit(`${REQUESTS} requests through the bridge, against bare protocol calls`, 2, async () => {
  const [requests = 0, calls = 1] = await medianMs(
    evaluate(
      `(async () => { for (let n = 0; n < ${REQUESTS}; n++) await request("bench:small", n); })()`,
    ),
    async () => {
      for (let n = 0; n < REQUESTS; n += 1) await window.evaluate(String(n));
    },
  );
  return requests / calls;
});

benchLimit("an answer of 20 MB through the bridge, against one bare call", 1.5, async () => {
  const [answer = 0, call = 1] = await medianMs(
    evaluate(`request("bench:long").then((text) => text.length)`),
    evaluate(`${JSON.stringify(LONG_ANSWER)}.length`),
  );
  return answer / call;
});
