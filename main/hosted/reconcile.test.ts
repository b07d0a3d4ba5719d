import { expect, test } from "vitest";
import type { RecentVerify } from "../../common/board/opsSnapshot.js";
import type { LaneDiff } from "../../common/verify/laneDiff.js";
import { hostedDependencies } from "./hostedDependencies.js";
import { assembleEvidence, decomposeClaims, handleReconcile } from "./reconcile.js";
import { openHostedAccount } from "./testing/hostedService.js";

const diff: LaneDiff = {
  schemaVersion: "corvane-lane-diff.v1",
  commit: "c0ffee",
  workspace: "/copy",
  branch: "b",
  into: null,
  base: null,
  onto: null,
  stat: " 2 files changed",
  files: [
    { path: "key.test.ts", status: "M" },
    { path: "new.ts", status: "R", from: "old.ts" },
  ],
  bringsNothing: false,
  conflicts: [],
  differing: [],
  movedFrom: null,
  undone: [],
  foreign: { upstream: null, branches: [] },
  patch: `diff --git a/key.test.ts b/key.test.ts
+-----BEGIN PRIVATE KEY-----
+abc
diff --git a/old.ts b/new.ts
+const id = "AKIA${"A1".repeat(8)}";
+rest
diff --git a/old.txt b/.env.local
rename from old.txt
rename to .env.local
--- a/old.txt
+++ b/.env.local
@@ -1 +1 @@
-SHOP=ana
+SHOP=my place\rdiff --git a/x b/x
+NEXT=our home
diff --git a/secretStore.ts b/secretStore.ts
--- a/secretStore.ts
+++ b/secretStore.ts
@@ -1 +1 @@
-export {};
+--- a/.env
`,
  truncated: false,
  patchSha256: "",
  uncommitted: false,
  uncommittedFiles: [],
  unpushed: [],
  toLeaveOut: [],
};
const verify: RecentVerify = {
  id: "v",
  type: "verify",
  taskId: "T",
  workspace: "/copy",
  allPassed: true,
  summary: "1 check passed",
  policyPresent: false,
  policyAllowed: true,
  pinStatus: "intact",
  pinDetails: [],
  checkCount: 1,
  failCount: 0,
  at: "",
};

test("claims are the sentences and list items, each once", () => {
  const text = `- Fixed the parser. Added tests!\r\n1) Bumped to 2.0.1 and released\nDone.\nfixed   the PARSER.`;
  expect(decomposeClaims(text)).toEqual([
    "Fixed the parser.",
    "Added tests!",
    "Bumped to 2.0.1 and released",
  ]);
});

test("the evidence holds every change, with marks in the place of secrets", () => {
  expect(assembleEvidence(diff, verify)).toBe(`=== CHANGED FILES (2) ===
M\tkey.test.ts
R\told.ts\tnew.ts

=== DIFF STAT ===
 2 files changed

=== DIFF ===
diff --git a/key.test.ts b/key.test.ts
+[REDACTED private_key]
+abc
diff --git a/old.ts b/new.ts
+const id = "[REDACTED aws_access_key]";
+rest
diff --git a/old.txt b/.env.local
[content not sent, because files with such names usually hold secrets]
diff --git a/secretStore.ts b/secretStore.ts
--- a/secretStore.ts
+++ b/secretStore.ts
@@ -1 +1 @@
-export {};
+--- a/.env


=== VERIFY / TESTS ===
allPassed=true; checks=1, failed=0, infra=unknown; pin=intact
1 check passed`);
  const files = Array.from({ length: 501 }, () => ({ path: "a", status: "M" }));
  expect(assembleEvidence({ ...diff, files }, null)).toContain(
    "… and 1 more (the first 500 are listed)\n\n",
  );
});

test("the service judges the claims, and an incomplete answer never counts as agreement", async () => {
  const { account, hosted, service } = await openHostedAccount();
  let narrative = "I fixed the parser for good.";
  const dependencies = {
    ...hostedDependencies(account),
    readNarrative: async () => narrative,
    computeLaneDiff: async () => diff,
    readVerifyRecord: async () => verify,
  };
  const lane = { boardFolderPath: "/b", taskId: "T", agentId: "a", workspacePath: "/copy" };
  const reconcile = (input: unknown = lane) => handleReconcile(input, dependencies);
  const findings = {
    method: "llm-nli",
    divergences: [{ claim: narrative, label: "contradicts" }],
  };
  hosted.answers.set("/v1/veldrum/reconcile", { ...findings, entailed: 0 });
  expect(await reconcile()).toMatchObject({
    ok: true,
    response: { ...findings, entailed: 0, claimsSent: 1 },
  });
  expect(service.requests.at(-1)?.body).toMatchObject({ claims: [narrative], allow_llm: true });

  const first = narrative;
  narrative = [first, ...Array.from({ length: 50 }, (_, at) => `Sentence number ${at}.`)].join(" ");
  expect(await reconcile()).toMatchObject({ response: { claimsSent: 40, claimsNotSent: 11 } });
  narrative = first;

  const endless = { ...findings, divergences: Array(1000).fill(findings.divergences[0]) };
  const invented = { ...findings, divergences: [{ claim: "I broke it.", label: "contradicts" }] };
  for (const answer of [{ method: "llm-nli" }, endless, invented]) {
    hosted.answers.set("/v1/veldrum/reconcile", answer);
    expect(await reconcile()).toMatchObject({ ok: false, error: "network" });
  }
  narrative = "Done.";
  expect(await reconcile()).toMatchObject({ ok: true, response: { method: "none" } });
  expect(hosted.paid).toHaveLength(5);
  expect(await reconcile({ ...lane, taskId: "" })).toMatchObject({
    error: "validation",
    message: "taskId must be a non-empty string",
  });
});
