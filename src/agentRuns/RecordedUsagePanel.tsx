/*
 * Shows the token usage that the board's run logs report and how it stands against the start
 * brake. The run store supplies a short text that changes as runs end, close their logs or give
 * warnings. That text is part of the question put to the bridge, so a change in it leads to a new
 * question for the same board. The answer then goes to two helpers, one for the measured tokens
 * and one for the brake.
 */
import { memo, useMemo } from "react";
import { agentPrograms, managedRunAgents } from "../../common/agents/agentPrograms.js";
import { joinWithAnd } from "../../common/lib/joinWithAnd.js";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import type { BoardUsage } from "../../common/runs/startBrake.js";
import { useAgentNames } from "../board/useAgentNames.js";
import { Button } from "../components/ui/Button.js";
import { PageLink } from "../components/ui/PageLink.js";
import { getTavrinBridge } from "../lib/bridge.js";
import { useKeyedBridgeRead } from "../lib/useKeyedBridgeRead.js";
import { useRuns } from "../runs/useRuns.js";

/** Shows how much the board's runs have used, and the limit at which no new ones start. */
export const RecordedUsagePanel = memo(function RecordedUsagePanel({
  folder,
}: {
  folder: string | null;
}) {
  const bridge = getTavrinBridge();
  // Reduced to a string, so equal counts give an equal value even if the records array has been
  // replaced.
  const news = useRuns(({ records }) => usageNews(records));
  // Memoized so that the question stays the same object until the folder or the news changes. Null
  // means that there is nothing to ask.
  const question = useMemo(() => (folder ? { folder, news } : null), [folder, news]);
  // The identity is the folder alone, so two questions that differ just in their news still belong
  // to the same board.
  const usage = useKeyedBridgeRead(bridge && question, (asked) => readUsage(asked.folder), {
    identity: (asked) => asked.folder,
  });
  const answer = usage.value;
  const nameOf = useAgentNames();
  return (
    <section className="recorded-usage">
      <header className="line">
        <h2>Recorded usage</h2>
        <Button kind="quiet" small className="end" disabled={!folder} onClick={usage.refresh}>
          Refresh usage
        </Button>
      </header>
      {usage.error !== null && !usage.reading ? (
        <p role="status">Run usage could not be read.</p>
      ) : answer ? (
        <>
          <p>
            <RecordedTokens usage={answer} />
          </p>
          <p>
            {brakeText(answer, nameOf)}{" "}
            <PageLink to="/settings#settings-usage">Change in Settings</PageLink>
          </p>
        </>
      ) : (
        <p>Run usage is not available yet.</p>
      )}
      <p className="hint">
        This is a lower bound from local run logs, not your account allowance or dollar spend.{" "}
        {WITHOUT_REPORT} runs count as runs without a report. Detached launches write no run log and
        are not counted, and only the newest 200 run logs are kept, so older usage drops out. The
        brake checks new starts; a running agent is warned, not stopped.
      </p>
    </section>
  );
});

/**
 * A text that changes whenever the usage may have changed: when a run gives a warning, ends, or
 * closes its log.
 */
function usageNews(runs: readonly RunRecord[]): string {
  // Counts stand in for the runs: if two runs have ended, one of them has closed its log and none
  // has warned, the text is "2,1,0".
  const ended = runs.filter(({ status }) => !isLiveStatus(status));
  // A run can have ended while logBytes is still null, so the later closing of its log has to
  // change the text a second time.
  const closed = ended.filter(({ logBytes }) => logBytes !== null);
  const warned = runs.filter(({ usageWarning }) => usageWarning);
  return [ended, closed, warned].map(({ length }) => length).join();
}

/**
 * Built from the program table, so a program that starts to report usage drops out of the hint by
 * itself. "custom-command" is added by hand.
 */
const WITHOUT_REPORT = joinWithAnd([
  ...managedRunAgents
    .map((id) => agentPrograms[id])
    .filter(({ reportsUsage }) => !reportsUsage)
    .map(({ shortName }) => shortName),
  "custom-command",
]);

async function readUsage(board: string): Promise<BoardUsage | null> {
  // A missing bridge becomes null, which the panel words as usage that is not available yet.
  return (await getTavrinBridge()?.getBoardUsage(board)) ?? null;
}

function RecordedTokens({ usage }: { usage: BoardUsage }) {
  const nameOf = useAgentNames();
  const { runLogDir, measuredTokens, runsMeasured, runsWithUnknownCost, unknownByAgent } = usage;
  // Comes before the counts, because an unreadable folder tells nothing about how many runs there
  // were.
  if (runLogDir === "unreadable") {
    return "The run log folder could not be read, so usage on this board is unknown.";
  }
  // Both counts are added, so a board whose runs all lack a report still gets the full sentence
  // below.
  if (runsMeasured + runsWithUnknownCost === 0) {
    return "No supervised run logs on this board yet, so there is no recorded usage to show.";
  }
  return (
    <>
      <b>At least {measuredTokens.toLocaleString()} reported tokens</b> across {runsMeasured} runs
      with a recognized usage report · {runsWithUnknownCost} runs without one
      {unknownUsageByAgentText(unknownByAgent, nameOf)}.
    </>
  );
}

function unknownUsageByAgentText(
  unknownByAgent: Readonly<Record<string, number>>,
  nameOf: (agent: string) => string,
): string {
  // Sorted by agent id, not by displayed name. With { b: 2, a: 0, c: 1 } the zero is dropped and
  // the text reads " (b: 2, c: 1)", with names in place of the ids. The leading space separates it
  // from the words before it.
  const agents = Object.entries(unknownByAgent)
    .filter(([, runs]) => runs > 0)
    .sort(([a], [b]) => (a < b ? -1 : 1));
  return agents.length === 0
    ? ""
    : ` (${agents.map(([agent, runs]) => `${nameOf(agent)}: ${runs}`).join(", ")})`;
}

function brakeText(
  {
    ceiling,
    measuredTokens,
    startsHeldByRunningUsage: hold,
  }: Pick<BoardUsage, "ceiling" | "measuredTokens" | "startsHeldByRunningUsage">,
  nameOf: (agent: string) => string,
): string {
  // Zero or less means that no brake is set, so the texts below can count on a positive ceiling.
  if (ceiling <= 0) return "No start brake is configured.";
  const brake = `Start brake: ${ceiling.toLocaleString()} tokens.`;
  // Tested before the measured total, which may still be under the ceiling; otherwise the text
  // could say "below the brake" while a hold is in force.
  if (hold) {
    return `${brake} A running agent (${nameOf(hold.agent)} on ${hold.taskId}) reported usage that reached ${hold.observedTokens.toLocaleString()} tokens, crossing the brake. New starts are held until you raise the brake; that agent was warned, not stopped.`;
  }
  // Reaching the brake exactly counts as held: with a ceiling of 50,000, a total of 49,999 is
  // below it and 50,000 is not.
  return measuredTokens >= ceiling
    ? `${brake} Recognized usage has reached the brake; new starts are held.`
    : `${brake} Recognized usage is below the brake; actual remaining capacity is unknown.`;
}
