/*
 * Checks how the guard settings store and the authority store behave when requests overlap or
 * fail. The stores are built with hand-written clients, so a test decides when an answer arrives
 * and what it says. The assertions look at the store's state, which the panels display, and at the
 * value that fileDispute returns to its form.
 */
import { expect, it, vi } from "vitest";
import type { AuthoritySnapshot } from "../../common/authority/authority.js";
import type { GuardRulesRead, GuardRulesSaveResult } from "../../common/guard/guardSettings.js";
import { withoutSecrets } from "../../common/lib/redaction.js";
import { createAuthority } from "./authorityClient.js";
import { createGuardSettings } from "./guardSettings.js";

const BOARD = "/board";

/**
 * A complete empty snapshot, so a test needs to spell out only the part it is about.
 */
const NOTHING_FILED: AuthoritySnapshot = {
  boardFolderPath: BOARD,
  canonRoot: "",
  disputesRoot: "",
  eventPath: "",
  canonDocs: [],
  disputes: [],
  resolutions: [],
  operatorOverrides: [],
  frameworkRefs: [],
};

/**
 * The reads differ only in their digest, which lets a test see which answer the store kept. The
 * arrays after the spread replace the readonly ones that "as const" produces.
 */
function readOf(digest: string): Extract<GuardRulesRead, { ok: true }> {
  const settings = { state: "ok", problems: [], settings: {}, custom: [] } as const;
  return {
    ok: true,
    filePath: "",
    recordedRules: [],
    unconfirmed: [],
    digest,
    ...settings,
    problems: [],
    custom: [],
  };
}

it("delays a read until a change has finished, and uses only the newest answer", async () => {
  // Collects the resolve functions, so the test can answer the requests later and in an order of
  // its choosing.
  const reads: ((read: GuardRulesRead) => void)[] = [];
  const saves: ((result: GuardRulesSaveResult) => void)[] = [];
  const setGuardRules = vi.fn(
    () => new Promise<GuardRulesSaveResult>((resolve) => saves.push(resolve)),
  );
  const store = createGuardSettings(
    { readGuardRules: () => new Promise((resolve) => reads.push(resolve)), setGuardRules },
    BOARD,
  );
  const { refresh, save } = store.getState();
  void refresh();
  reads[0]?.(readOf("a"));
  await vi.waitFor(() => expect(store.getState().read?.digest).toBe("a"));

  // This read is already under way when the save starts. Its answer, "late", comes during the save
  // and must not replace what the store has.
  void refresh();
  const saving = save([{ rule: "git.clean", choice: "deny" }], "rules");
  // Started while the first save is running, so it must not reach the client. The check for
  // exactly one call below covers this.
  void save([{ rule: "git.clean", choice: "ask" }], "rules");
  void refresh();
  reads[1]?.(readOf("late"));
  // Still two requests: the refresh called during the save has to wait, and the third request
  // appears only after the save is answered.
  expect(reads).toHaveLength(2);
  // A refused save brings its own read, and the store has to adopt "b" from it before the delayed
  // refresh is answered.
  saves[0]?.({ ok: false, reason: "changed", message: "It changed", read: readOf("b") });
  await vi.waitFor(() => expect(reads).toHaveLength(3));
  expect(store.getState()).toMatchObject({
    read: { digest: "b" },
    saving: false,
    notice: { saved: false, message: { changed: "It changed." } },
  });
  // The save is based on "a", the read that the store held when the operator made the change.
  expect(setGuardRules).toHaveBeenCalledExactlyOnceWith(
    expect.objectContaining({ baseDigest: "a" }),
  );
  reads[2]?.(readOf("c"));
  await saving;
  expect(store.getState().read?.digest).toBe("c");
});

it("says that the guard doesn't become milder if the record takes no entry", async () => {
  const changes = [{ rule: "git.clean", choice: "off" }] as const;
  // The file has the change, but it is still unconfirmed and has no place in the chain. The notice
  // must therefore not count as saved, although the client answered ok.
  const read = { ...readOf("a"), unconfirmed: [...changes] };
  const saved = { ok: true, read, chainPosition: null, notRecorded: "damaged" } as const;
  const store = createGuardSettings(
    { readGuardRules: async () => readOf("a"), setGuardRules: async () => saved },
    BOARD,
  );
  await store.getState().refresh();
  await store.getState().save(changes, "rules");
  const headline = "Saved, but the guard goes on as shipped.";
  expect(store.getState().notice).toMatchObject({ saved: false, message: { headline } });
});

// The columns are what became of the dispute, the problem returned to the form, and the status in
// the store. In all three cases the client throws the same error, so the store has to read the
// board again to tell them apart.
it.each([
  ["refused", "Question too short.", null],
  ["saved", null, "Saved on the board, but not on its record: question too short."],
  [
    "unreadable",
    "Question too short. It may have been saved all the same. Refresh before you try again.",
    null,
  ],
])(
  "reports correctly when filing a dispute failed and it was %s",
  async (fate, problem, status) => {
    const dispute = {
      taskId: "TASK-1",
      question: "Which runner has password=hunter2hunter2?",
      tags: [],
      candidates: [{ agent: "claude", position: "This one." }],
    };
    // The board keeps the question in this redacted form. Looking for the filed dispute by the
    // typed text would not find it.
    const question = withoutSecrets(dispute.question);
    const filed = { id: "d-1", filedBy: "operator", filedAt: "2020" };
    // An older dispute with the same contents is there from the start. In the "refused" case it
    // must not be mistaken for the one just filed.
    const earlier = { ...dispute, question, ...filed, isOnRecord: true };
    const disputes = [earlier];
    const store = createAuthority(
      {
        async fileDispute() {
          // Adds the dispute and then throws, as when the write succeeds and a later step fails.
          if (fate === "saved") disputes.push({ ...earlier, filedAt: new Date().toISOString() });
          throw new Error("question too short");
        },
        async readAuthoritySnapshot() {
          if (fate === "unreadable") throw new Error("no folder");
          return { ...NOTHING_FILED, disputes };
        },
        resolveDispute: vi.fn(),
        fileOperatorOverride: vi.fn(),
        openReference: vi.fn().mockRejectedValue(new Error("not a text file")),
      },
      BOARD,
    );
    // Opening fails on purpose and leaves an error behind, so that the last check can show that
    // filing clears it.
    await store.getState().open("/board/canon/a.md");
    expect(await store.getState().fileDispute(dispute)).toBe(problem);
    // The error of an earlier action is removed.
    expect(store.getState()).toMatchObject({ status, error: null });
  },
);
