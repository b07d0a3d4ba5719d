import { rm } from "node:fs/promises";
import { errorMessageOf } from "../../common/lib/errorMessage.js";
import { DOWNLOAD_URL, isSet } from "../../common/product.js";
import type { UpdateState } from "../../common/shell/updates.js";
import {
  downloadRelease,
  findRelease,
  type Release,
  startInstaller,
  UpdateNotVerified,
  type UpdateSource,
  verifyInstaller,
} from "../platform/updater.js";
import type { UpdateSwitches } from "./devSwitches.js";

export interface AppUpdaterDependencies extends UpdateSwitches, Omit<UpdateSource, "key"> {
  /** Informs every window. */
  publish(state: UpdateState): void;
  /** Asks the operator about active runs and records them. False when he cancels. */
  settle(): Promise<boolean>;
  /** Quits after `settle`. */
  quit(): void;
}

export interface AppUpdater {
  getUpdateState(): UpdateState;
  checkForAppUpdate(): Promise<UpdateState>;
  downloadAppUpdate(): Promise<UpdateState>;
  /** True when the application will quit and the installer takes over. */
  installAppUpdate(): Promise<boolean>;
}

const ADVICE = isSet(DOWNLOAD_URL)
  ? {
      retry: `, or download the latest version from ${DOWNLOAD_URL}`,
      instead: ` Download the latest version from ${DOWNLOAD_URL}.`,
    }
  : { retry: ".", instead: "" };
export const UPDATE_CHECK_FAILED_MESSAGE = `Couldn't check for updates — check your connection and try again${ADVICE.retry}`;
const UPDATE_DOWNLOAD_FAILED_MESSAGE = `Couldn't download the update — check your connection and try again${ADVICE.retry}`;
const UPDATE_NOT_VERIFIED_MESSAGE = `This update couldn't be verified, so it wasn't installed.${ADVICE.instead}`;

/**
 * Updates the application. It checks, downloads and installs only at the operator's request. Errors
 * are reported in one of three sentences; the details are in the log.
 */
export function createAppUpdater(dependencies: AppUpdaterDependencies): AppUpdater {
  const { mayCheck, feedUrl, key, currentVersion } = dependencies;
  let state: UpdateState = {
    phase: "idle",
    currentVersion,
    availableVersion: null,
    percent: null,
    message: "Updates are checked only when you ask.",
  };
  let check: Promise<UpdateState> | undefined;
  let offered: Release | undefined;
  let installer: string | undefined;
  /** Prevents a new check from replacing a release that is being downloaded or installed. */
  let isBusy = false;

  // A download from an earlier session was installed or is no longer needed.
  const swept = rm(dependencies.downloadFolder, { recursive: true, force: true }).catch(() => {});

  function publish(change: Partial<UpdateState>): UpdateState {
    state = { ...state, ...change };
    dependencies.publish(state);
    return state;
  }

  function publishUpdateError(error: unknown, during: "check" | "download"): UpdateState {
    console.error(`[appUpdater] update ${during} failed:`, errorMessageOf(error));
    const failed =
      during === "download" ? UPDATE_DOWNLOAD_FAILED_MESSAGE : UPDATE_CHECK_FAILED_MESSAGE;
    const isUnverified = error instanceof UpdateNotVerified;
    const message = isUnverified ? UPDATE_NOT_VERIFIED_MESSAGE : failed;
    return publish({ phase: "error", percent: null, message });
  }

  async function lookForRelease(source: UpdateSource): Promise<UpdateState> {
    publish({ phase: "checking", percent: null, message: "Checking the signed release feed…" });
    try {
      offered = (await findRelease(source)) ?? undefined;
    } catch (error) {
      return publishUpdateError(error, "check");
    }
    if (!offered) {
      const message = "Ostrand is up to date.";
      return publish({ phase: "current", availableVersion: null, message });
    }
    const { version } = offered;
    const message = `Version ${version} is available.`;
    return publish({ phase: "available", availableVersion: version, message });
  }

  return {
    getUpdateState: () => state,

    async checkForAppUpdate() {
      if (isBusy) return state;
      if (!mayCheck) {
        const message = "Update checks run from an installed Ostrand build.";
        return publish({ phase: "error", message });
      }
      if (!key || !URL.canParse(feedUrl) || !isSet(feedUrl)) {
        const message = "This build of Ostrand has no update feed, so it can't look for updates.";
        return publish({ phase: "error", message });
      }
      check ??= lookForRelease({ ...dependencies, key }).finally(() => {
        check = undefined;
      });
      return check;
    },

    async downloadAppUpdate() {
      if (state.phase !== "available" || !offered) return state;
      const { version } = offered;
      const showProgress = (percent: number) => {
        const message = `Downloading update… ${percent}%`;
        publish({ phase: "downloading", percent, message });
      };
      isBusy = true;
      showProgress(0);
      // Wait for the old files to be deleted. On a slow disk, the new one could otherwise be
      // deleted too.
      await swept;
      try {
        installer = await downloadRelease(offered, dependencies, (exactly) => {
          const percent = Math.round(exactly);
          if (percent !== state.percent) showProgress(percent);
        });
        const message = "Update verified and ready to install.";
        return publish({ phase: "ready", availableVersion: version, percent: 100, message });
      } catch (error) {
        return publishUpdateError(error, "download");
      } finally {
        isBusy = false;
      }
    },

    async installAppUpdate() {
      if (state.phase !== "ready" || !offered || !installer || isBusy) return false;
      const program = installer;
      const { file } = offered;
      isBusy = true;
      try {
        // Checked before the operator is asked to end his runs.
        await verifyInstaller(program, file);
        if (!(await dependencies.settle())) return false;
      } catch (error) {
        publishUpdateError(error, "download");
        return false;
      } finally {
        isBusy = false;
      }
      // Runs later, so that the page gets its answer first. Quitting can't be cancelled any more.
      setImmediate(async () => {
        try {
          // Checked again, because the question may have been open for hours, and agents could
          // change the file meanwhile.
          await verifyInstaller(program, file);
          await startInstaller(program);
        } catch (error) {
          console.error("[appUpdater] the installer was not started:", errorMessageOf(error));
        }
        dependencies.quit();
      });
      return true;
    },
  };
}
