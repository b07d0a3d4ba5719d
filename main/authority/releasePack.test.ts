/*
 * Packs built by shell commands go through the release-pack verifier, and its verdicts are
 * compared with expected ones. The rows of the table hand commands to `makeSealedPack`: `after`
 * commands change files below `root`, `archive` commands write `pack.tar`, and `zip` commands
 * write `pack.tar.gz`. The resulting path and key fingerprint go to `verifyReleasePackSignature`.
 * Two further tests cover the order in which problems are reported and a key of another kind.
 */
import { expect, it } from "vitest";
import { verifyReleasePackSignature } from "./releasePack.js";
import { makeSealedPack, type PackOptions } from "./testing/sealedPack.js";

/**
 * Tests pass this variable in an object of their own, so a value in the real environment has no
 * influence.
 */
const PINNED = "CORVANE_RELEASE_PACK_KEY_FINGERPRINTS";
/**
 * Ends with the redirection sign, so a row must add the file to overwrite.
 */
const FORGED = "printf 'No tests passed.\\n' >";

/** Adds to the sealed archive. */
const append = (changes: string) => `tar -cf pack.tar root\n${changes}`;

// `message` is a part of the expected text, and an empty one leaves the text unchecked. Where a
// shape problem is expected, it must win over a hash mismatch, because the verifier looks at the
// list later. The 200,000 members come from doubling up one 512-byte header: 10 × 10 × 10 × 10 ×
// 10 × 2 copies. The 17 MB seal is just above the limit of 16 MB. In the header of another
// version, "00" becomes "1/", and 48 + 48 equals 49 + 47, so the header's checksum still holds.
it.each<[what: string, PackOptions, status: string, message: string]>([
  ["an untouched pack", {}, "verified", "verified against the pinned"],
  ["one in an older form", { archive: "tar --format=v7 -cf pack.tar root" }, "verified", ""],
  [
    "one in two compressed parts",
    { zip: "split -n 2 pack.tar; gzip xa*; cat xa* > pack.tar.gz" },
    "verified",
    "",
  ],
  ["one with ./", { archive: "tar --format=pax -cf pack.tar ./root" }, "verified", ""],
  [
    "one with times and a comment",
    { archive: "tar --format=pax --pax-option=comment:=x,LIBARCHIVE.xattr.a:=b -cf pack.tar root" },
    "verified",
    "",
  ],
  ["a file nobody listed", { after: "echo more > root/more.txt" }, "verified", ""],
  [
    "a changed file",
    { after: `${FORGED} root/report.txt` },
    "manifest-mismatch",
    "hash mismatch: report.txt",
  ],
  [
    "a removed file",
    { after: "rm root/report.txt" },
    "manifest-mismatch",
    "missing file: report.txt",
  ],
  ["no list", { after: "rm root/SHA256SUMS" }, "manifest-mismatch", "missing or unreadable"],
  [
    "a changed list",
    { after: `${FORGED} root/report.txt; (cd root; sha256sum report.txt > SHA256SUMS)` },
    "invalid",
    "is invalid",
  ],
  [
    "a seal that was taken away",
    { after: "rm root/SHA256SUMS.sig" },
    "unsigned-anchor-configured",
    "",
  ],
  [
    "a missing key",
    { after: "rm root/tessaly_public_key.pem" },
    "broken",
    "is missing or unreadable",
  ],
  ["a second root", { archive: "mkdir other; tar -cf pack.tar root other" }, "broken", "found 2."],
  ["no archive", { archive: "echo text > pack.tar" }, "broken", "could not be inspected"],

  [
    "200,000 members",
    {
      archive:
        "tar --no-recursion -cf one.tar root; head -c 512 one.tar > header; for n in 10 10 10 10 10 2; do for i in $(seq $n); do cat header; done > more; mv more header; done; mv header pack.tar",
    },
    "broken",
    "it has more than 100000 members",
  ],
  [
    "a seal of 17 MB",
    { after: "truncate -s 17M root/SHA256SUMS.sig" },
    "broken",
    "SHA256SUMS.sig exceeds the verification size limit",
  ],
  [
    "a link beside the seal",
    { archive: append("ln -sf x root/SHA256SUMS.sig; tar -rf pack.tar root/SHA256SUMS.sig") },
    "broken",
    "duplicate SHA256SUMS.sig files",
  ],

  [
    "a link in the place of a file",
    { archive: append("ln -sf sub/agents.txt root/report.txt; tar -rf pack.tar root/report.txt") },
    "broken",
    "duplicate entries for root/report.txt",
  ],
  [
    "a hard link in the place of a file",
    {
      archive: append(
        "ln -f root/sub/agents.txt root/report.txt; tar -rf pack.tar root/sub/agents.txt root/report.txt",
      ),
    },
    "broken",
    "duplicate entries for root/sub/agents.txt",
  ],
  [
    "a file twice",
    { archive: append(`${FORGED} root/report.txt; tar -rf pack.tar root/report.txt`) },
    "broken",
    "duplicate entries for root/report.txt",
  ],
  [
    "a name in other letters",
    { after: `${FORGED} root/Report.txt` },
    "broken",
    "duplicate entries for root/",
  ],
  [
    "a file below a linked folder",
    {
      archive:
        "mv root/sub elsewhere; ln -s ../elsewhere root/sub; tar -cf pack.tar root; tar -rf pack.tar --transform=s,elsewhere,root/sub, elsewhere/agents.txt",
    },
    "broken",
    "invalid entry path: root/sub/agents.txt",
  ],
  [
    "a sparse file that takes the name",
    {
      archive:
        "tar --format=pax -cf pack.tar root; truncate -s 1M root/rep0rt.txt; tar --format=pax --sparse --sparse-version=1.0 -rf pack.tar root/rep0rt.txt; LC_ALL=C sed -i s,name=root/rep0rt,name=root/report, pack.tar; tar -tvf pack.tar | grep 1048576.*root/report.txt",
    },
    "broken",
    "invalid entry path: root/",
  ],
  [
    "a member with another real size",
    { archive: "tar --format=pax --pax-option=SCHILY.realsize:=17 -cf pack.tar root" },
    "broken",
    "an extended header may change a member's content",
  ],
  [
    "a header of another version",
    // These two characters have the same checksum as the right ones.
    {
      archive:
        "tar --format=ustar -cf pack.tar root; LC_ALL=C sed -i 's,ustar\\x0000,ustar\\x001/,' pack.tar",
    },
    "broken",
    "a header has an unknown form",
  ],
  [
    "an older sparse file",
    { after: "truncate -s 1M root/hole", archive: "tar --format=gnu --sparse -cf pack.tar root" },
    "broken",
    "invalid entry path: root/hole",
  ],
  [
    "a long name",
    { after: `echo > root/${"a".repeat(120)}` },
    "broken",
    `invalid entry path: root/${"a".repeat(95)}`,
  ],
  [
    "a checked file behind the end mark",
    {
      archive:
        "tar -cf pack.tar --exclude=report.txt root; tar -cf rest.tar root/report.txt; cat rest.tar >> pack.tar",
    },
    "broken",
    "behind the archive's end mark",
  ],
  [
    "another archive behind a gap in the compressed file",
    {
      after: "tar -c root | gzip > rest.gz",
      archive: "tar -cf pack.tar root; truncate -s -5K pack.tar",
      zip: "(gzip -c pack.tar; head -c 9 /dev/zero; cat rest.gz) > pack.tar.gz",
    },
    "broken",
    "behind the compressed archive",
  ],
  [
    "a file that has a second name in a header before its own",
    {
      after: `${FORGED} root/more.txt`,
      archive: `named() { tar -c --format=pax --pax-option=path:=root/$1.txt root/more.txt; }
        (named report | head -c 1K; named more | head -c 2K; tar -c --exclude=more.txt root) > pack.tar`,
    },
    "broken",
    "a member has two extended headers",
  ],
])("judges %s", async (_, options, status, message) => {
  // The prefix is in capitals on purpose of the comparison: fingerprints are lowered before
  // `sha256:` is cut off. The empty list replaces the built-in keys, which leaves the pack's own
  // key as the sole anchor.
  const { path, fingerprint } = await makeSealedPack(options);
  const verdict = await verifyReleasePackSignature(path, { [PINNED]: `SHA256:${fingerprint}` }, []);
  // `toEqual` also fails if the verdict carries a further defined field.
  expect(verdict).toEqual({ status, message: expect.stringContaining(message) });
});

it("reports an untrusted key first, and claims nothing that isn't proven", async () => {
  // The same intact pack serves the first three checks, so their different results come from the
  // pinned value alone.
  const pack = await makeSealedPack();
  const status = async (pinned: string | undefined, path = pack.path) =>
    (await verifyReleasePackSignature(path, { [PINNED]: pinned }, [])).status;
  // Nothing is pinned, so the valid signature proves no origin.
  expect(await status(undefined)).toBe("unverified-no-anchor");
  // Too short for a digest, this value is ignored, which leaves no anchor, just as if nothing were
  // set.
  expect(await status("sha256:abc")).toBe("unverified-no-anchor");
  // 64 hex digits are a well-formed fingerprint, so here a key is pinned, and the pack's key isn't
  // it.
  expect(await status("0".repeat(64))).toBe("untrusted-key");
  // The no-break space makes the whole setting unusable. The path that doesn't exist shows that
  // this is decided before the pack is read; otherwise the status would be `broken`.
  expect(await status(`${pack.fingerprint}\u00a0`, "/nowhere")).toBe("anchor-config-invalid");
  const unsigned = await makeSealedPack({ after: "rm root/SHA256SUMS.sig" });
  // With a pinned key, the same pack gets `unsigned-anchor-configured`, as in the table above.
  expect(await status(undefined, unsigned.path)).toBe("unsigned");
});

it("refuses other kinds of keys, even with a valid signature", async () => {
  // Replaces both the key and the signature and leaves the list alone, so the manifest check still
  // passes and the judgement reaches the key.
  const rsa = `openssl genpkey -algorithm rsa -out key.pem; openssl pkey -in key.pem -pubout -out root/tessaly_public_key.pem
    openssl dgst -sha512 -sign key.pem -out root/SHA256SUMS.sig root/SHA256SUMS`;
  const { path, fingerprint } = await makeSealedPack({ after: rsa });
  // The pinned fingerprint has to be that of the RSA key. With another one the verdict would be
  // `untrusted-key`, and the kind of key would not be looked at.
  const verdict = await verifyReleasePackSignature(path, { [PINNED]: fingerprint }, []);
  expect(verdict).toMatchObject({ status: "broken", message: expect.stringContaining("Ed25519") });
});
