/*
 * Repeats dispatch, commit, verification, accept and merge for one task, and has no way out of its
 * loop but a kill or an error. Each step awaits the one before, so at any moment a single step is
 * under way, and a new worker begins again with a dispatch, whatever state the last one left.
 */
import { readFile } from "node:fs/promises";
import { repositoryAt } from "../../../repository/testing/testRepository.js";
import { appendPacketEvent } from "../../acts/packetEvents.js";
import { dispatchPacketToAgent } from "../../dispatch/dispatch.js";
import { promoteLaneBranch } from "../mergeLane.js";
import { verifyReturnedPacket } from "../verifyReturned.js";

/**
 * Takes one task through all steps again and again, until it is killed. Its arguments are the
 * board, the packet, the task and the repository.
 */
const [boardFolderPath = "", filePath = "", taskId = "", repoPath = ""] = process.argv.slice(2);
const target = { boardFolderPath, filePath, taskId, agentId: "claude" };

// roadCrash.test.ts waits for this output before it begins to time its kill.
process.stdout.write("begun\n");
for (let round = 0; ; round++) {
  const dispatch = { ...target, agent: "Claude Code", sandboxRepoPath: repoPath };
  const { sandbox } = await dispatchPacketToAgent(dispatch);
  const workspacePath = sandbox?.workspace ?? "";
  // A new worker counts from 0 again, so the time is added to make the content differ from what is
  // already merged. Otherwise git could find nothing to commit.
  repositoryAt(workspacePath).commit({ "round.txt": `${round} ${Date.now()}\n` });
  await verifyReturnedPacket({ ...target, workspacePath });
  // The `m` flag lets the pattern match the state line inside the packet. The review is submitted
  // only if the packet is still in progress.
  if (/^State: IN_PROGRESS$/m.test(await readFile(filePath, "utf8"))) {
    await appendPacketEvent({
      ...target,
      verdict: "Back.",
      action: "submit_review",
      state: "REVIEW_READY",
    });
  }
  const accept = { ...target, verdict: "Good.", action: "accept", overrideReason: "For the test." };
  await appendPacketEvent(accept);
  await promoteLaneBranch({ ...target, repoPath, overrideReason: "For the test." });
}
