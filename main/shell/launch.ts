import { existsSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { pathToFileURL } from "node:url";
import type { PageFacts } from "../../common/bridge.js";
import { isSet } from "../../common/product.js";
import { getApiBase } from "../account/accountApiBase.js";
import type { AppFacts } from "../platform/desktop.js";
import {
  type CaptureConfig,
  getDevAuthToken,
  resolveCaptureConfig,
  resolveOutsideBase,
  resolveUpdateSwitches,
  type UpdateSwitches,
} from "./devSwitches.js";
import type { TrustOptions } from "./ipcSecurity.js";

/** How this process was started. It never changes. */
export interface Launch {
  /** The page comes from the development server, with reload and developer tools. */
  isDev: boolean;
  capture: CaptureConfig | null;
  /** The origin of the hosted service. */
  apiBase: string;
  devAuthToken: string | null;
  /** Replaces all outside services in a development build. */
  outsideBase: string | null;
  updates: UpdateSwitches;
  /** Screenshots use the built page, so the rules of an installed build apply to them. */
  trust: TrustOptions;
  pageAddress: string;
  /** The script that connects the page to the main process. */
  pageBridge: string;
  iconPath: string;
}

const DEVELOPMENT_SERVER = "http://localhost:5173/";
const WINDOW_ICON_CANDIDATES = ["icon-256.png", "icon.ico", "icon.png"];

/** `mainFolder` contains the built main process. The page and the icons lie beside it. */
export function readLaunch(
  facts: Pick<AppFacts, "packaged" | "resourcesFolder">,
  environment: NodeJS.ProcessEnv,
  mainFolder: string,
): Launch {
  const applicationFolder = dirname(mainFolder);
  const appIndexPath = join(applicationFolder, "dist", "index.html");
  const capture = resolveCaptureConfig(facts.packaged, environment);
  const isDev = !facts.packaged && environment.NODE_ENV !== "production";
  const fromServer = isDev && !capture;
  const apiBase = getApiBase(facts.packaged, environment);
  const pageFacts: PageFacts = { hasHostedService: isSet(apiBase) };
  const pageBridge = readFileSync(join(mainFolder, "pageBridge.js"), "utf8");
  return {
    isDev,
    capture,
    apiBase,
    devAuthToken: getDevAuthToken(facts.packaged, environment),
    outsideBase: resolveOutsideBase(facts.packaged, environment),
    updates: resolveUpdateSwitches(facts.packaged, environment),
    trust: { isDev: fromServer, appIndexPath },
    pageAddress: fromServer ? DEVELOPMENT_SERVER : pathToFileURL(appIndexPath).href,
    pageBridge: `const facts = ${JSON.stringify(pageFacts)};\n${pageBridge}`,
    iconPath: resolveWindowIconPath(facts.packaged ? facts.resourcesFolder : applicationFolder),
  };
}

function resolveWindowIconPath(folder: string): string {
  const candidates = WINDOW_ICON_CANDIDATES.map((name) => join(folder, "build-resources", name));
  const found = candidates.find(existsSync);
  if (found) return found;
  const missing = join(folder, "build-resources", "icon.ico");
  console.error("[Ostrand] Window icon failed to load:", missing);
  return missing;
}
