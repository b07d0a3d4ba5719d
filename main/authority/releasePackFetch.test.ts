/*
 * Evidence exports run against a ledger service on this machine, and their answers and the files
 * in a download folder are checked. A pack from the service is saved unchanged; if it can't be
 * fetched, a local pack takes its place and the answer gives the reason. The last test covers the
 * file name alone. Account, board and folder are made anew before each test, so services closed or
 * changed in one don't affect the next.
 */
import { readdir, readFile, writeFile } from "node:fs/promises";
import path from "node:path";
import { beforeEach, expect, it, vi } from "vitest";
import { makeFolder } from "../platform/testing/folders.js";
import { serveLocally } from "../platform/testing/localServer.js";
import { appendRecord, makeBoard } from "../record/testing/boards.js";
import { exportEvidence } from "./evidenceExport.js";
import { appendMissionEvent } from "./missionStore.js";
import { releasePackFilename } from "./releasePackFetch.js";
import { openLedgerAccount } from "./testing/ledgerService.js";
import { makeSealedPack } from "./testing/sealedPack.js";
import { saveWriteThroughMapping } from "./writeThroughMapping.js";

/**
 * Contains the service's id for the project, `project-1`, while the board knows it as `p-1`.
 */
const PACK_PATH = "/v1/tavrin/export/release-pack/project-1";

let test: Awaited<ReturnType<typeof openLedgerAccount>>;
let board: string;
let downloads: string;
beforeEach(async () => {
  test = await openLedgerAccount();
  board = await makeBoard();
  downloads = await makeFolder("Downloads-");
  const init = { type: "mission_init", missionId: "m1", projectId: "p-1" };
  await appendMissionEvent({ boardFolderPath: board, event: init });
  const entry = { tavrinProjectId: "project-1", memberId: null, projectName: "Login" };
  // Connects the two ids. It is saved in the folder that `exported` passes as `dataFolder`, so the
  // export can find it.
  const mapping = new Map([["p-1", { ...entry, principalRef: "user-1", tenantId: null }]]);
  await saveWriteThroughMapping(test.account.store.folder, mapping);
});

const exported = () =>
  exportEvidence(
    { projectId: "p-1", boardFolderPath: board },
    {
      account: test.account,
      dataFolder: test.account.store.folder,
      facts: { version: "1.0.0", folder: () => downloads },
    },
  );

it("saves the service's pack as it comes, each with its own attestation", async () => {
  const pack = await makeSealedPack();
  // `exportEvidence` is given no environment here, so the key is pinned in the process's own. It
  // has to stay until the second export is done.
  vi.stubEnv("CORVANE_RELEASE_PACK_KEY_FINGERPRINTS", pack.fingerprint);
  await test.ledger.offer(pack.path);
  // The export has to succeed even though the access token is no longer valid.
  test.service.expireAccessTokens();
  await appendRecord(board, "v-1");
  expect(await exported()).toMatchObject({
    source: "platform-release-pack",
    filename: "sealed.tar.gz",
    packFormat: "2",
    signatureVerification: { status: "verified" },
    chainValid: true,
  });
  // A second export of the same pack must not overwrite the first, so it is saved with "(2)" and
  // has an attestation of its own.
  await exported();
  vi.unstubAllEnvs();
  expect((await readdir(downloads)).sort()).toEqual([
    "sealed (2).tar.gz",
    "sealed (2).tar.gz.verify-attestation.json",
    "sealed.tar.gz",
    "sealed.tar.gz.verify-attestation.json",
  ]);
  // The seal covers exact contents, so the saved file is compared byte for byte.
  const saved = await readFile(path.join(downloads, "sealed.tar.gz"));
  expect(saved.equals(await readFile(pack.path))).toBe(true);
});

it("builds a pack here when the service's doesn't come, and says why", async () => {
  const { service, ledger } = test;
  // Also checks that the export as a whole succeeds. An answer without a reason gives an empty
  // text, which fails the comparisons below.
  const reasonOf = async () => {
    const answer = await exported();
    expect(answer).toMatchObject({ ok: true, source: "local-evidence-pack" });
    return "platformFallbackReason" in answer ? answer.platformFallbackReason : "";
  };
  const heard: string[] = [];
  // Notes every request it gets. The list must stay empty, which shows that the redirect to this
  // other origin isn't followed.
  const second = await serveLocally((request, response) => {
    heard.push(request.url ?? "");
    response.end();
  });
  const headers = { location: `${second.origin}/pack` };
  service.before.set(PACK_PATH, async () => ({ status: 307, headers }));
  expect(await reasonOf()).toBe("Backend returned 307 Temporary Redirect");
  second.close();
  expect(heard).toEqual([]);

  service.before.set(PACK_PATH, async () => ({ status: 404, body: { detail: "No pack yet." } }));
  expect(await reasonOf()).toBe("Backend 404: No pack yet.");
  // Removes the prepared 404, so that the next request reaches the ledger's own pack.
  service.before.clear();
  const large = path.join(await makeFolder(), "large");
  await writeFile(large, Buffer.alloc(300_000));
  await ledger.offer(large);
  // The answer begins normally and fails within its 300,000 bytes, which gives a different reason
  // from a failed connection.
  if (ledger.pack) ledger.pack.breaksOff = true;
  expect(await reasonOf()).toMatch(/^Failed reading the release pack body: /);
  service.close();
  expect(await reasonOf()).toMatch(/^Network error fetching the release pack: /);
  // None of the failed downloads may leave a file behind, not even a partial one: all names are
  // those of local packs.
  expect((await readdir(downloads)).every((name) => /^corvane-evidence-.*\.gz$/.test(name))).toBe(
    true,
  );
});

// Folders and outer spaces are removed from an offered name. Undefined marks names that are
// refused as a whole, for instance for a wrong ending, a leading period or a reserved device name.
it.each([
  ['attachment; filename="../../x.tar.gz"', "x.tar.gz"],
  ['attachment; filename="x.tgz "', "x.tgz"],
  ['attachment; filename=".."', undefined],
  ['attachment; filename="report.pdf.exe"', undefined],
  ['attachment; filename=".hidden.tar"', undefined],
  ['attachment; filename="a:b.tar"', undefined],
  ['attachment; filename="con.tar"', undefined],
  [null, undefined],
])("a pack offered with %j is saved under a safe name", (disposition, name) => {
  // Built from the project's id: for `/a b.c/` the outer slashes go and the space becomes a
  // hyphen.
  const fallback = "tavrin-release-pack-a-b.c.tar.gz";
  expect(releasePackFilename(disposition, "/a b.c/")).toBe(name ?? fallback);
  // Nothing usable remains of this id, so the word `project` stands in for it.
  expect(releasePackFilename(null, "!")).toBe("tavrin-release-pack-project.tar.gz");
});
