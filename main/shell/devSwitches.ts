import { resolve } from "node:path";
import { UPDATE_FEED_URL, UPDATE_KEY } from "../../common/product.js";
import { privateOrigin } from "../platform/parseUrl.js";

/**
 * Environment variables that could send credentials or run a script in the page. They are for
 * development only, and an installed build ignores them.
 */
export function getDevAuthToken(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
): string | null {
  return isPackaged ? null : environment.CORVANE_DEV_JWT?.trim() || null;
}

/**
 * The address of a local stand-in for all outside services: model providers, usage analytics and
 * Slack. Each of them gets its own path there.
 */
export function resolveOutsideBase(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
): string | null {
  const origin = isPackaged ? undefined : privateOrigin(environment.CORVANE_OUTSIDE_BASE ?? "");
  // Without encryption, only connections within this machine are safe.
  return origin?.startsWith("http:") ? origin : null;
}

export interface UpdateSwitches {
  mayCheck: boolean;
  feedUrl: string;
  /** The public key of the releases. */
  key: string | null;
}

/**
 * In development, a feed must be configured together with its key. Checking signatures can't be
 * switched off.
 */
export function resolveUpdateSwitches(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
): UpdateSwitches {
  if (isPackaged) return { mayCheck: true, feedUrl: UPDATE_FEED_URL, key: UPDATE_KEY };
  return {
    mayCheck: environment.CORVANE_ALLOW_DEV_UPDATE_CHECK === "true",
    feedUrl: environment.CORVANE_UPDATE_FEED_URL?.trim() || UPDATE_FEED_URL,
    key: environment.CORVANE_UPDATE_KEY?.trim() || UPDATE_KEY,
  };
}

/** What to take screenshots of, and where to save them. */
export interface CaptureConfig {
  board: string;
  outDir: string;
  route: string;
  /** A script that runs in the page once it is ready, for example to expand a row. */
  clickJs: string | null;
  /** An expression whose value is saved beside the screenshot. */
  domJs: string | null;
}

export function resolveCaptureConfig(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
): CaptureConfig | null {
  const { CV_CAPTURE_BOARD: board, CV_CAPTURE_OUT: outDir } = environment;
  if (isPackaged || !board || !outDir) return null;
  return {
    // The page knows a board by its full path alone.
    board: resolve(board),
    outDir,
    route: environment.CV_CAPTURE_ROUTE || "#/ledger",
    clickJs: environment.CV_CAPTURE_CLICK || null,
    domJs: environment.CV_CAPTURE_DOM || null,
  };
}
