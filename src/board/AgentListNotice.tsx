/*
 * Watches the board store for a problem with the agent list and turns it into a banner with a
 * repair button. The store gives the problem text, the folder and `refresh`; a click sends the
 * repair for that folder over the bridge, and the outcome becomes a success or error notice. The
 * banner has no state saying "repaired": it goes away only when the store's snapshot no longer
 * carries the problem.
 */
import { useState } from "react";
import { useShallow } from "zustand/shallow";
import type { AgentRegistryRepairResult } from "../../common/agents/agents.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Disclosure } from "../components/ui/Disclosure.js";
import { Log } from "../components/ui/Log.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { notify } from "../lib/notify.js";
import { sendAct } from "../lib/sendAct.js";
import { useBoard } from "./useBoard.js";

/** Reports a damaged agent list and offers to repair it. Shows nothing otherwise. */
export function AgentListNotice() {
  // The selector builds a new object on each call, so it needs the shallow comparison; without it,
  // every result would count as a change.
  const { problem, folderPath, refresh } = useBoard(
    useShallow(({ opsSnapshot, folderPath, refresh }) => ({
      problem: opsSnapshot?.agentListProblem,
      folderPath,
      refresh,
    })),
  );
  const [isRepairing, setRepairing] = useState(false);
  if (!problem || !folderPath) return null;

  // The folder comes in as an argument because the null check above doesn't narrow `folderPath`
  // inside this function.
  async function repair(board: string): Promise<void> {
    const bridge = getTavrinBridge();
    if (!bridge) return;
    setRepairing(true);
    const outcome = await sendAct(
      () => bridge.repairAgentRegistryDefaults(board, { replaceDamaged: true }),
      { refresh },
    );
    setRepairing(false);
    if (outcome.kind === "done") notify.success(agentListRepairText(outcome.answer));
    else notify.error(`The agent list was not repaired: ${outcome.message}`);
  }

  return (
    <Banner
      tone="alarm"
      role="status"
      title="The board’s list of agents can’t be read."
      action={
        <Button small busy={isRepairing} onClick={() => void repair(folderPath)}>
          {isRepairing ? "Repairing…" : "Repair agent list"}
        </Button>
      }
    >
      <p>
        Your tasks and the record are not affected, but no agent can be chosen or started. Repair
        keeps the damaged file under another name and brings the built-in agents back; agents of
        your own have to be added again.
      </p>
      <Disclosure summary="Details">
        <Log>{problem}</Log>
      </Disclosure>
    </Banner>
  );
}

export function agentListRepairText({
  damagedFile,
}: Pick<AgentRegistryRepairResult, "damagedFile">): string {
  // With `damagedFile` "agents.bad" the notice ends in "The damaged list was kept as agents.bad.";
  // without a file name that sentence is left out.
  const kept = damagedFile ? ` The damaged list was kept as ${damagedFile}.` : "";
  return `The built-in agents are back.${kept}`;
}
