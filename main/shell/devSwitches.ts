import { privateOrigin } from "../../common/lib/parseUrl.js";
import { UPDATE_FEED_URL, UPDATE_KEY } from "../../common/product.js";

/**
 * Environment variables that could send a credential or run a script in the page. They are a
 * developer's convenience: an installed build that inherits one must behave as if it were unset.
 */
export function getDevAuthToken(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
): string | null {
  return isPackaged ? null : environment.CORVANE_DEV_JWT?.trim() || null;
}

/**
 * An origin on this machine that takes the place of every vendor outside: the model providers, the
 * usage analytics and Slack. Each has a first path part of its own there.
 */
export function resolveOutsideBase(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
): string | null {
  const origin = isPackaged ? undefined : privateOrigin(environment.CORVANE_OUTSIDE_BASE ?? "");
  // Without encryption, only this machine is private.
  return origin?.startsWith("http:") ? origin : null;
}

export interface UpdateSwitches {
  mayCheck: boolean;
  feedUrl: string;
  /** The public key of the releases. */
  key: string | null;
}

/** A developer names a feed together with its key: no switch leaves the check of a release out. */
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

/** What the screen-capture harness is to show, and where its pictures go. */
export interface CaptureConfig {
  board: string;
  outDir: string;
  route: string;
  /** Runs in the page once it is ready, for example to expand a row. */
  clickJs: string | null;
  /** Its value is written beside the picture. */
  domJs: string | null;
}

export function resolveCaptureConfig(
  isPackaged: boolean,
  environment: NodeJS.ProcessEnv,
): CaptureConfig | null {
  const { CV_CAPTURE_BOARD: board, CV_CAPTURE_OUT: outDir } = environment;
  if (isPackaged || !board || !outDir) return null;
  return {
    board,
    outDir,
    route: environment.CV_CAPTURE_ROUTE || "#/ledger",
    clickJs: environment.CV_CAPTURE_CLICK || null,
    domJs: environment.CV_CAPTURE_DOM || null,
  };
}
