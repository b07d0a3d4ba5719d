/*
 * Runs the updater against a test feed and a fresh folder, while small functions stand in for the
 * operator's answer and for quitting. Each test publishes releases, often spoils a file
 * afterwards, and then goes through check, download and install, because each step needs the state
 * left by the one before. The results are read from the returned state, the feed's requests, the
 * recorded calls and the files on disk. Expected log lines are announced before the step that
 * prints them.
 */
import { readdir, readFile, stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import type { UpdateState } from "../../common/shell/updates.js";
import { makeFolder } from "../platform/testing/folders.js";
import { type ReleaseFeed, startReleaseFeed } from "../platform/testing/releaseFeed.js";
import {
  type AppUpdater,
  type AppUpdaterDependencies,
  createAppUpdater,
  UPDATE_CHECK_FAILED_MESSAGE,
} from "./appUpdater.js";

let feed: ReleaseFeed;
let folder: string;
let published: UpdateState[];
/**
 * Records "asked" for each question to the operator and "quit" for the end, to show their
 * sequence.
 */
let order: string[];
/**
 * Read when the question is asked, so a test can change the answer between two installs.
 */
let mayQuit: boolean;

beforeEach(async () => {
  feed = await startReleaseFeed();
  onTestFinished(() => feed.close());
  folder = await makeFolder();
  published = [];
  order = [];
  mayQuit = true;
});

/**
 * The changes are spread last, so they replace the defaults, including whole functions such as
 * `settle`.
 */
function openUpdater(changes: Partial<AppUpdaterDependencies> = {}): AppUpdater {
  return createAppUpdater({
    mayCheck: true,
    feedUrl: feed.url,
    key: feed.key,
    currentVersion: "2.4.0",
    isPackaged: false,
    downloadFolder: join(folder, "updates"),
    publish: (state) => published.push(state),
    async settle() {
      order.push("asked");
      return mayQuit;
    },
    quit: () => order.push("quit"),
    ...changes,
  });
}

/** A program that writes its arguments to a file. */
const installerProgram = () => `#!/bin/sh\necho "$@" > '${folder}/started'\n`;
/**
 * The message is compared whole. It matches only while `DOWNLOAD_URL` isn't set, because the
 * updater otherwise appends advice to it.
 */
const NOT_VERIFIED = {
  phase: "error",
  message: "This update couldn't be verified, so it wasn't installed.",
};

describe("an update", () => {
  it("is found, loaded and started, each only when the operator asks", async () => {
    // 2.10.0 must win over 2.9.0, so the parts are compared as numbers and not as text. The beta
    // isn't offered to a stable version.
    feed.publish(["2.4.1", "2.10.0", "2.9.0", "3.0.0-beta.1"], installerProgram());
    const updater = openUpdater();
    expect(updater.getUpdateState()).toMatchObject({ phase: "idle" });
    // Nothing was found yet, so the download returns the idle state and sends no request.
    expect(await updater.downloadAppUpdate()).toMatchObject({ phase: "idle" });
    expect(feed.requests).toEqual([]);

    const found = { phase: "available", availableVersion: "2.10.0" };
    expect(await updater.checkForAppUpdate()).toMatchObject(found);
    // Deliberately not awaited. The updater marks itself busy before its first wait, so the check
    // on the next line returns the downloading state and doesn't fetch the feed again.
    const download = updater.downloadAppUpdate();
    expect(await updater.checkForAppUpdate()).toMatchObject({ phase: "downloading" });
    expect(await download).toMatchObject({ phase: "ready", percent: 100 });
    expect(feed.requests).toEqual(["releases.json", "installer"]);
    expect(published.map(({ phase }) => phase)).toContain("checking");

    // A refusal leaves the phase at "ready", so the same download can be installed later.
    mayQuit = false;
    expect(await updater.installAppUpdate()).toBe(false);
    expect(updater.getUpdateState()).toMatchObject({ phase: "ready" });
    mayQuit = true;
    expect(await updater.installAppUpdate()).toBe(true);
    // Quitting happens after the answer was returned, so the test has to poll for it. The first
    // "asked" belongs to the refused attempt.
    await expect.poll(() => order).toEqual(["asked", "asked", "quit"]);
    // The installer here is a shell script, which Windows can't start.
    if (process.platform === "win32") return;
    // The file doesn't exist until the script has run, and until then the text counts as empty.
    const started = () => readFile(join(folder, "started"), "utf8").catch(() => "");
    await expect.poll(started).toBe(`--silent --wait-for=${process.pid} --start-after\n`);
  });

  // A stable version isn't offered a beta. A beta is offered later betas, where 11 is more than 3,
  // and also the stable release of its own number.
  it.each([
    ["2.4.0", ["2.4.0", "2.3.9", "2.5.0-beta.1"], "current"],
    ["2.4.0-beta.3", ["2.4.0-beta.2", "2.4.0-beta.3"], "current"],
    ["2.4.0-beta.3", ["2.4.0-beta.11"], "available"],
    ["2.4.0-beta.3", ["2.4.0"], "available"],
  ])("of %s is one that is newer and meant for it: %j", async (currentVersion, versions, phase) => {
    feed.publish(versions, "program");
    expect(await openUpdater({ currentVersion }).checkForAppUpdate()).toMatchObject({ phase });
  });
});

describe("what the maker didn't sign", () => {
  // Each function damages a different part of the published text: a version, the start of the
  // signature, or the name of a required property.
  it.each([
    ["the manifest", (text: string) => text.replace("2.5.0", "2.6.0")],
    ["the signature", (text: string) => text.replace(/"signature":"../, '"signature":"!!')],
    ["the form", (text: string) => text.replace('"manifest"', '"x"')],
  ])("is no update, when %s was changed", async (_what, spoil) => {
    expectMessages("update check failed: ERR_UPDATER_INVALID_SIGNATURE");
    feed.publish(["2.5.0"], installerProgram());
    // Spoiled only after publishing, so the signature still belongs to the unchanged text.
    feed.files.set("releases.json", spoil(String(feed.files.get("releases.json"))));
    expect(await openUpdater().checkForAppUpdate()).toMatchObject(NOT_VERIFIED);
  });

  it("isn't examined, when a network's login page answers in place of the feed", async () => {
    expectMessages("update check failed: Something else answered for the feed.");
    feed.files.set("releases.json", "<html>Welcome to the hotel");
    // An answer that isn't a feed at all counts as a failed check, not as an update that couldn't
    // be verified.
    const notLookedUp = { phase: "error", message: UPDATE_CHECK_FAILED_MESSAGE };
    expect(await openUpdater().checkForAppUpdate()).toMatchObject(notLookedUp);
  });

  it("is no update, when another key signed it or a file lies elsewhere", async () => {
    const failure = "update check failed: ERR_UPDATER_INVALID_SIGNATURE";
    // Listed twice because both checks below log the same failure.
    expectMessages(failure, failure);
    feed.publish(["2.5.0"], installerProgram());
    const other = await startReleaseFeed();
    onTestFinished(() => other.close());
    // The feed signs with its own key, while this updater expects the key of the other feed.
    const { key } = other;
    expect(await openUpdater({ key }).checkForAppUpdate()).toMatchObject(NOT_VERIFIED);
    // Now the updater has the matching key, but the file is named by a full address on the other
    // server.
    const file = { path: `${other.url}/installer`, size: 1, sha512: "0".repeat(128) };
    // Uses the platform and processor of the machine that runs the test, as in "linux-x64", so
    // that the release has a file for it.
    const files = { [`${process.platform}-${process.arch}`]: file };
    feed.publishManifest({ releases: [{ version: "2.5.0", files }] });
    expect(await openUpdater().checkForAppUpdate()).toMatchObject(NOT_VERIFIED);
  });

  // "echo" and "exec" are equally long, so the first case keeps the size and only the checksum can
  // reveal it. The other two change the size as well.
  it.each([
    ["changed", (program: string) => program.replace("echo", "exec")],
    ["longer", (program: string) => `${program}\n`],
    ["shorter", (program: string) => program.slice(1)],
  ])("is never kept, when the file is %s", async (_what, spoil) => {
    expectMessages("update download failed: ERR_CHECKSUM_MISMATCH");
    feed.publish(["2.5.0"], installerProgram());
    // The manifest still describes the program as it was published.
    feed.files.set("installer", spoil(installerProgram()));
    const updater = openUpdater();
    await updater.checkForAppUpdate();
    expect(await updater.downloadAppUpdate()).toMatchObject(NOT_VERIFIED);
    expect(await readdir(join(folder, "updates"))).toEqual([]);
  });

  it("is never started, when the file was changed while it waited", async () => {
    expectMessages("update download failed: ERR_CHECKSUM_MISMATCH");
    feed.publish(["2.5.0"], installerProgram());
    const updater = openUpdater();
    await updater.checkForAppUpdate();
    await updater.downloadAppUpdate();
    // The test doesn't assume a file name and takes the first entry of the folder.
    const [name = ""] = await readdir(join(folder, "updates"));
    const installer = join(folder, "updates", name);
    // The mask leaves only the permission bits: the owner may read, write and run the file, and
    // others may do nothing.
    if (process.platform !== "win32") expect((await stat(installer)).mode & 0o777).toBe(0o700);
    await writeFile(installer, installerProgram().replace("echo", "exec"));
    expect(await updater.installAppUpdate()).toBe(false);
    expect(updater.getUpdateState()).toMatchObject(NOT_VERIFIED);
    // The file is verified before the question, so the operator isn't asked to end runs for an
    // installer that can't be used.
    expect(order).toEqual([]);
  });

  it("isn't started when another program took its place during the question", async () => {
    expectMessages("the installer was not started: ERR_CHECKSUM_MISMATCH");
    feed.publish(["2.5.0"], installerProgram());
    const updater = openUpdater({
      // Replaces the file while the question is open, when the first verification has already
      // passed. Only the second one, just before the start, can notice it.
      async settle() {
        const [name = ""] = await readdir(join(folder, "updates"));
        await writeFile(join(folder, "updates", name), `${installerProgram()}# another one`);
        return true;
      },
    });
    await updater.checkForAppUpdate();
    await updater.downloadAppUpdate();
    // True, because the answer is given before the second verification runs.
    expect(await updater.installAppUpdate()).toBe(true);
    // The application quits even though the installer wasn't started. "asked" is missing because
    // this `settle` doesn't record it.
    await expect.poll(() => order).toEqual(["quit"]);
    expect(await readdir(folder)).not.toContain("started");
    expect(await readdir(join(folder, "updates"))).toEqual([]);
  });
});

describe("without an update", () => {
  const NO_FEED = "This build of Ostrand has no update feed, so it can't look for updates.";

  // After the changes and the message shown come the expected log lines. The first three cases
  // return before a check begins and so log nothing; the packaged build fails inside the check
  // because the test feed uses plain http.
  it.each<[Partial<AppUpdaterDependencies>, shown: string, ...printed: string[]]>([
    [{ mayCheck: false }, "Update checks run from an installed Ostrand build."],
    [{ key: null }, NO_FEED],
    [{ feedUrl: "no address" }, NO_FEED],
    [
      { isPackaged: true },
      "Couldn't check for updates — check your connection and try again.",
      "update check failed: Updates aren't looked for at http://",
    ],
  ])("the operator reads why: %j", async (changes, message, ...printed) => {
    expectMessages(...printed);
    feed.publish(["2.5.0"], installerProgram());
    const state = await openUpdater(changes).checkForAppUpdate();
    expect(state).toMatchObject({ phase: "error", message });
    expect(feed.requests).toEqual([]);
  });

  it("a failed download says so, and can be tried again", async () => {
    expectMessages("update download failed: The feed answered 404.");
    feed.publish(["2.5.0"], installerProgram());
    const updater = openUpdater();
    await updater.checkForAppUpdate();
    // The release was already found, so only the download meets the missing file.
    feed.files.delete("installer");
    expect(await updater.downloadAppUpdate()).toMatchObject({
      phase: "error",
      message: "Couldn't download the update — check your connection and try again.",
    });
    // A failure clears the busy mark, so a new check works. It has to come first, because a
    // download starts only from the "available" phase.
    expect(await updater.checkForAppUpdate()).toMatchObject({ phase: "available" });
  });
});
