/*
 * Runs `createSecrets` against stores held in memory, which can refuse or look locked, and on
 * Linux against the system's own store. Sealed bytes from one call are handed to a later `unseal`,
 * so the tests show which key was kept and when a refusal is remembered. The Linux test starts a
 * new desktop session for each step, with a temporary home as the only thing the two share.
 */
import { spawnSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createSecrets, type KeyStore, systemKeyStore } from "./secrets.js";

/**
 * Starts empty, so the first use makes a key. Two such stores hold different keys, which is how
 * bytes become foreign below.
 */
function memoryStore(): KeyStore {
  let kept: Uint8Array | null = null;
  return {
    read: async () => kept,
    async write(key) {
      kept = key;
    },
  };
}

test("two first secrets at once share one key, and damaged or foreign bytes are refused", async () => {
  const secrets = createSecrets(memoryStore());
  // Both calls find the store empty. With separate attempts the second key would replace the
  // first, and one text would be lost. The empty text seals to 29 bytes (1 + 12 + 16), the least
  // that `unseal` accepts.
  const [one, two] = await Promise.all([secrets.seal("çedilla"), secrets.seal("")]);
  expect(await secrets.unseal(one)).toBe("çedilla");
  expect(await secrets.unseal(two)).toBe("");

  const damaged = Buffer.from(one);
  // Changes one bit of the encrypted text in a copy, so that the tag no longer matches and `one`
  // stays intact for the foreign key below.
  damaged[damaged.length - 1] = (damaged.at(-1) ?? 0) ^ 1;
  await expect(secrets.unseal(damaged)).rejects.toThrow();
  await expect(secrets.unseal(Buffer.from("plain text"))).rejects.toThrow("not sealed here");
  await expect(createSecrets(memoryStore()).unseal(one)).rejects.toThrow();
});

test("a store that can't save a key counts as unavailable", async () => {
  const refusal = async () => Promise.reject(new Error("no keyring"));
  const secrets = createSecrets({ read: async () => null, write: refusal });
  expect(await secrets.available()).toBe(false);
  await expect(secrets.seal("text")).rejects.toThrow("no keyring");
});

test("a locked store is looked at once for all who ask, and again only when the operator acts", async () => {
  const store = memoryStore();
  let dialogs = 0;
  let isLocked = true;
  const secrets = createSecrets({
    ...store,
    // Replaces only `read`; `write` still goes to the memory store.
    async read() {
      if (!isLocked) return store.read();
      dialogs += 1;
      throw new Error("dismissed");
    },
  });
  // The middle call clears a refusal that doesn't exist yet, then joins the attempt already
  // running.
  const atOnce = [secrets.available(), secrets.available({ anew: true }), secrets.available()];
  expect(await Promise.all(atOnce)).toEqual([false, false, false]);
  // The key is asked for before the bytes are examined, so the remembered refusal comes first.
  await expect(secrets.unseal(Buffer.from("any"))).rejects.toThrow("dismissed");
  expect(dialogs).toBe(1);

  isLocked = false;
  // Unlocking alone changes nothing, because the remembered refusal is thrown without reading the
  // store.
  expect(await secrets.available()).toBe(false);
  expect(await secrets.available({ anew: true })).toBe(true);
  expect(await secrets.available()).toBe(true);
});

/** Runs a script in a separate desktop session with an open key store. */
function runInSession(home: string, script: string): string {
  const module = JSON.stringify(new URL("./secrets.ts", import.meta.url).href);
  const program = `import(${module}).then(async ({ createSecrets, systemKeyStore }) => {
    const secrets = createSecrets(systemKeyStore("Ostrand test"));
    console.log(await (async () => { ${script} })());
  })`;
  // `sh -c` puts the arguments after the script into `$0` and `$1`, here Node.js and the program,
  // so the program needs no quoting for the shell.
  const session = `printf pass | gnome-keyring-daemon --unlock --components=secrets >/dev/null
    exec "$0" --import tsx -e "$1"`;
  const { stdout, stderr } = spawnSync(
    "dbus-run-session",
    ["--", "sh", "-c", session, process.execPath, program],
    { env: { PATH: process.env.PATH, HOME: home }, encoding: "utf8" },
  );
  // A run without output returns its errors, which then appear in the failed expectation.
  return stdout.trim() || stderr;
}

test.runIf(process.platform === "linux")(
  "a secret outlives the session and stands nowhere in clear text",
  () => {
    const home = mkdtempSync(join(tmpdir(), "ostrand-secrets-"));
    try {
      const sealed = runInSession(
        home,
        `return await secrets.available() && (await secrets.seal("a-token")).toString("hex")`,
      );
      expect(sealed).toMatch(/^01[0-9a-f]+$/);
      const script = `return secrets.unseal(Buffer.from("${sealed}", "hex"))`;
      expect(runInSession(home, script)).toBe("a-token");

      const files = readdirSync(home, { recursive: true, withFileTypes: true });
      // Reading as latin1 turns each byte into one character, so binary files can be searched too.
      const texts = files
        .filter((file) => file.isFile())
        .map((file) => readFileSync(join(file.parentPath, file.name), "latin1"));
      expect(texts.length).toBeGreaterThan(0);
      expect(texts.join()).not.toContain("a-token");
    } finally {
      rmSync(home, { recursive: true, force: true });
    }
  },
);

test.runIf(process.platform === "linux")(
  "no session means no secrets, whatever else keeps keys",
  async () => {
    const address = process.env.DBUS_SESSION_BUS_ADDRESS;
    process.env.DBUS_SESSION_BUS_ADDRESS = "unix:path=/nowhere";
    try {
      expect(await createSecrets(systemKeyStore("Ostrand test")).available()).toBe(false);
    } finally {
      // Assigning undefined would store the text "undefined", so a variable that was unset must be
      // deleted.
      if (address === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
      else process.env.DBUS_SESSION_BUS_ADDRESS = address;
    }
  },
);
