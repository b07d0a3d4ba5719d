/*
 * Checks that provider keys share one sealed file without losing each other, and that a failed
 * read is treated by its cause: keys that are out of reach block every change, while damaged ones
 * are given up. Each test has its own folder, and swapping `place.secrets` locks or unlocks the
 * key store between calls.
 */
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, it, test } from "vitest";
import { expectMessages } from "../../common/lib/testing/expectMessages.js";
import type { Secrets } from "../platform/desktop.js";
import { createFakeDesktop } from "../platform/testing/fakeDesktop.js";
import { makeFolder } from "../platform/testing/folders.js";
import {
  describeProviderKeys,
  getProviderKeys,
  type ProviderKeysPlace,
  setProviderKey,
} from "./operatorProviderKeys.js";

/**
 * Must equal the file name used by the tested module, so that the tests can put a folder or
 * foreign bytes in its place.
 */
const FILE = "operator-provider-keys.bin";
let place: ProviderKeysPlace;
let secrets: Secrets;

beforeEach(async () => {
  ({ secrets } = createFakeDesktop());
  place = { dataFolder: await makeFolder(), secrets };
});

/** A key store that the operator has locked. */
const locked: Secrets = {
  available: async () => false,
  seal: () => Promise.reject(new Error("locked")),
  unseal: () => Promise.reject(new Error("locked")),
};

test("stores several keys, and removes the file with the last one", async () => {
  // Both calls overlap, and each stores the full set of keys, so the second has to read what the
  // first wrote.
  const set = [setProviderKey(place, "openai", " key-1 "), setProviderKey(place, "kimi", "key-2")];
  expect(await Promise.all(set)).toEqual(Array(2).fill({ ok: true, cleared: false }));
  expect(await getProviderKeys(place)).toEqual({ openai: "key-1", kimi: "key-2" });
  expect(await describeProviderKeys(place)).toEqual({
    configured: { anthropic: false, openai: true, google: false, kimi: true },
    storeAvailable: true,
  });
  // A key of spaces is empty after trimming and therefore removes the stored one.
  expect(await setProviderKey(place, "openai", " ")).toEqual({ ok: true, cleared: true });
  expect(await getProviderKeys(place)).toEqual({ kimi: "key-2" });
  await setProviderKey(place, "kimi", "");
  expect(await readdir(place.dataFolder)).toEqual([]);
});

test("keys that can't be read at the moment are not overwritten", async () => {
  await setProviderKey(place, "openai", "key-1");
  place.secrets = locked;
  // Even a removal is refused, though no kimi key is stored: the file also holds the openai key
  // and can't be rewritten unread.
  expect(await setProviderKey(place, "kimi", "")).toMatchObject({ reason: "unavailable" });
  expect(await setProviderKey(place, "kimi", "key-2")).toMatchObject({ reason: "unavailable" });
  place.secrets = secrets;
  expect(await getProviderKeys(place)).toEqual({ openai: "key-1" });

  const unreadable = { dataFolder: await makeFolder(), secrets };
  // A folder at the file's path makes the change fail even though the key store is available.
  await mkdir(join(unreadable.dataFolder, FILE));
  const refusal = { ok: false, reason: "write_failed" };
  expect(await setProviderKey(unreadable, "kimi", "key-2")).toMatchObject(refusal);
});

test("damaged keys are lost but don't prevent a new one", async () => {
  // Logged by `getProviderKeys`; `setProviderKey` reads the same damaged file without logging.
  expectMessages("read failed: damaged");
  await writeFile(join(place.dataFolder, FILE), "other bytes");
  expect(await getProviderKeys(place)).toEqual({});
  expect(await setProviderKey(place, "kimi", "key-2")).toEqual({ ok: true, cleared: false });
  expect(await getProviderKeys(place)).toEqual({ kimi: "key-2" });
});

// Provider names are compared exactly, including case. Both refusals come before the key store or
// the file is used.
it.each([
  ["OpenAI", "key", "Unknown provider. Expected one of: anthropic, openai, google, kimi."],
  ["openai", 7, "Key must be a string."],
])("refuses %j with %j", async (provider, key, message) => {
  const refusal = { ok: false, reason: "invalid_input", message };
  expect(await setProviderKey(place, provider, key)).toEqual(refusal);
});
