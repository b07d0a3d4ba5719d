/*
 * Measures whether the conflict watch reuses its work when one packet out of 2000 changes. It
 * times a look after a single replaced packet against a look at entirely new packet objects, and
 * reports the ratio, which depends less on the machine than a time would.
 */
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { testPacket } from "../board/testing/packets.js";
import { type WatchState, watchEventStep } from "./conflictWatch.js";
import { detectFileConflicts, workspacesNeedingIdentity } from "./fileConflicts.js";

/** The returns cover three months, and a third of them change one common file. */
const returns = Array.from({ length: 2000 }, (_, index) =>
  testPacket(`TASK-${index}`, "RETURNED", {
    task: `TASK-${index}`,
    agent: "codex",
    state: "RETURNED",
    verdict: "Done.",
    files_changed: `src/own${index}.ts${index % 3 === 0 ? ", package.json" : ""}`,
    workspace: "/work/shop",
    at: new Date(Date.UTC(2026, 2, 1) + index * 3_900_000).toISOString(),
  }),
);
const now = Date.UTC(2026, 5, 1);

/**
 * Hands back the new state, so that successive looks continue from one another as in real use.
 */
function look(packets: readonly PacketRecord[], state: WatchState): WatchState {
  workspacesNeedingIdentity(packets);
  return watchEventStep(state, packets, detectFileConflicts(packets), now).state;
}

benchLimit(
  "conflicts after one changed packet, compared with all packets changed",
  0.25,
  async () => {
    let packets = returns.map((packet) => ({ ...packet }));
    let state = look(packets, {});
    const [one = 0, all = 1] = await medianMs(
      async () => {
        // The other 1999 objects keep their identity, which caches keyed by packet rely on. Since
        // 999 is divisible by 3, the replaced return also changes the shared package.json.
        packets = packets.with(999, { ...(returns[999] as PacketRecord) });
        state = look(packets, state);
      },
      async () =>
        look(
          returns.map((packet) => ({ ...packet })),
          {},
        ),
    );
    return one / all;
  },
);
