import { dirname } from "node:path";
import { fileURLToPath } from "node:url";
import { APPLICATION_ID, PRODUCT_NAME } from "../../common/product.js";
import { PRODUCT_VERSION } from "../../common/productVersion.js";
import { createDesktop } from "../platform/browser/createDesktop.js";
import { START_LABEL } from "../platform/processTable.js";
import { logProcessFailures } from "./crashLog.js";
import { releaseRecords } from "./finishBeforeQuit.js";
import { readLaunch } from "./launch.js";
import { leaveNpmEnvironment, mendPath } from "./npmEnvironment.js";
import { runSupervisor } from "./runSupervisor.js";
import { createShell } from "./shell.js";
import { startUp } from "./startUp.js";

/** There is no installer yet, so the application always runs from its source folder. */
const packaged = false;

async function run(): Promise<void> {
  const mainFolder = dirname(fileURLToPath(import.meta.url));
  const resourcesFolder = dirname(mainFolder);
  const launch = readLaunch({ packaged, resourcesFolder }, process.env, mainFolder);
  const { CORVANE_E2E_PORT: debuggingPort } = process.env;
  leaveNpmEnvironment();
  mendPath();
  // Agents inherit this environment, and one that prints it would write the token to its run log.
  delete process.env.CORVANE_DEV_JWT;
  // An agent may have opened the terminal. What this application starts isn't part of that run.
  delete process.env[START_LABEL];
  const desktop = createDesktop({
    productName: PRODUCT_NAME,
    version: PRODUCT_VERSION,
    packaged,
    resourcesFolder,
    reachableHosts: launch.trust.isDev ? ["localhost"] : [],
    developerTools: launch.isDev,
    ...(!packaged && debuggingPort && { debuggingPort }),
    lastWork: releaseRecords,
  });
  desktop.system.setApplicationId(APPLICATION_ID);
  if (!(await desktop.life.claimSingleInstance())) {
    const running = `${PRODUCT_NAME} is already running.`;
    if (launch.capture) throw new Error(`${running} Quit it before you take pictures.`);
    console.log(running);
    return desktop.life.exit(0);
  }

  const shell = createShell(desktop, launch, runSupervisor);
  logProcessFailures(shell.appendRuntimeCrashLog);
  await startUp(shell);
}

run().catch((error: Error) => {
  console.error(error.message);
  process.exit(1);
});
