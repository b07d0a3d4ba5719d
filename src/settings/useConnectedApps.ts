/**
 * The actions of "Connected apps": connecting coding tools, repairing their entries and testing an
 * agent.
 */
import { useState } from "react";
import { useShallow } from "zustand/shallow";
import type { BridgeCapability } from "../../common/agents/agentPrograms.js";
import type { AgentProfile, AgentRegistryRepairResult } from "../../common/agents/agents.js";
import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { agentListRepairText } from "../board/AgentListNotice.js";
import { useBoard } from "../board/useBoard.js";
import { connectFailureReport, provisionReportSentence } from "../connect/provisionView.js";
import { sentenceText } from "../lib/errorTexts.js";
import { notify } from "../lib/notify.js";
import { countNoun } from "../lib/shortTexts.js";
import { useIsOpen } from "../lib/useIsOpen.js";

/**
 * "opening" is the launch of a bridge test; the other two open a path of the agent.
 */
export type AgentAction = "opening" | "handoff" | "inbox";

/**
 * The actions return nothing: their progress and results show up in the fields, so a caller has no
 * promise to wait for or catch.
 */
export interface ConnectedApps {
  report: ProvisionReport | null;
  provisioning: boolean;
  repairing: boolean;
  /** The result of the last action on an agent, or of a repair. */
  message: string | null;
  /**
   * Names the agent along with the action, so a list can mark the one row that is busy. Null when
   * no action runs.
   */
  acting: { agentId: string; kind: AgentAction } | null;
  connect(): void;
  showReport(report: ProvisionReport): void;
  repair(): void;
  openPath(agent: AgentProfile, kind: "handoff" | "inbox"): void;
  testOpen(agent: AgentProfile): void;
}

export function useConnectedApps(bridge: TavrinBridge): ConnectedApps {
  // The selector builds a new object each time. Without the shallow comparison, it would count as
  // changed even when both values are the same.
  const { folderPath, refresh } = useBoard(
    useShallow(({ folderPath, refresh }) => ({ folderPath, refresh })),
  );
  // A function rather than a value, so it can be asked again after an await.
  const isOpen = useIsOpen();
  const [report, setReport] = useState<ProvisionReport | null>(null);
  const [provisioning, setProvisioning] = useState(false);
  const [repairing, setRepairing] = useState(false);
  const [message, setMessage] = useState<string | null>(null);
  const [acting, setActing] = useState<ConnectedApps["acting"]>(null);

  async function connect(): Promise<void> {
    setProvisioning(true);
    setReport(null);
    // A rejected call becomes a report too, so the lines below handle one shape and provisioning
    // is reset in both cases.
    const next = await bridge.provisionAgents().catch((error) => connectFailureReport(error, true));
    setProvisioning(false);
    setReport(next);
    // With the page closed nobody would see the report, so the result goes out as a notification.
    if (!isOpen()) notify[next.ok ? "success" : "warning"](provisionReportSentence(next));
    if (next.ok) await refresh();
  }

  async function repair(board: string): Promise<void> {
    setRepairing(true);
    setMessage(null);
    try {
      // The board must be given, and replaceDamaged lets the call replace a damaged list.
      const answer = await bridge.repairAgentRegistryDefaults(board, { replaceDamaged: true });
      setMessage(repairText(answer));
      // Inside the try, so a failed refresh replaces the repair's message with its own error.
      await refresh();
    } catch (error) {
      setMessage(sentenceText(error));
    } finally {
      setRepairing(false);
    }
  }

  // Shared by opening a path and testing an agent. The run returns the sentence for success, and a
  // rejection is turned into a sentence as well, so the message is set in one place and acting is
  // cleared either way.
  async function act(
    { id }: AgentProfile,
    kind: AgentAction,
    run: () => Promise<string>,
  ): Promise<void> {
    setActing({ agentId: id, kind });
    setMessage(null);
    setMessage(await run().catch(sentenceText));
    setActing(null);
  }

  return {
    report,
    provisioning,
    repairing,
    message,
    acting,
    connect: () => void connect(),
    showReport(next) {
      setReport(next);
      void refresh();
    },
    // Does nothing while no board folder is open.
    repair: () => void (folderPath && repair(folderPath)),
    openPath(agent, kind) {
      const path = kind === "handoff" ? agent.handoffPath : agent.inboxPath;
      // Leaves before act, so no agent is marked busy and the bridge isn't called.
      if (!path) return setMessage(`${agent.name} does not have a ${kind} path yet.`);
      void act(agent, kind, async () => {
        await bridge.openReference(path);
        return `Opened ${kind} for ${agent.name}.`;
      });
    },
    testOpen(agent) {
      void act(agent, "opening", async () => {
        const opened = await bridge.launchAgent({
          boardFolderPath: folderPath ?? "",
          agentId: agent.id,
          title: "Ostrand bridge test",
          prompt: "Open from Ostrand Settings bridge test. No work requested.",
        });
        // The board is read again before the result is told. If that fails, its error is shown
        // instead of the result.
        await refresh();
        return bridgeTestResultText(opened);
      });
    },
  };
}

export function repairText(answer: AgentRegistryRepairResult): string {
  // A damaged file is told first, whatever the count of repaired defaults.
  if (answer.damagedFile) return agentListRepairText(answer);
  return answer.repaired === 0
    ? "Agent defaults were already current."
    : `Repaired ${countNoun(answer.repaired, "agent bridge default")}.`;
}

/**
 * Each text continues a sentence that begins with the agent's name, as in "<agent> opened and the
 * prompt was copied". The Record type makes a new capability a type error until it has a text.
 */
const TEST_RESULTS: Readonly<Record<BridgeCapability, string>> = {
  "cli-return": "CLI run launched. Ostrand is watching for TAVRIN_SIGNAL proof.",
  "cli-or-clipboard":
    "opened and the prompt was copied. Confirm the prompt landed, or paste the handoff manually.",
  "open-only":
    "opened with the task prompt copied. Paste it into the agent box if needed, then return TAVRIN_SIGNAL proof.",
  manual: "manual handoff opened. Paste or run the handoff, then return TAVRIN_SIGNAL proof.",
};

function bridgeTestResultText(opened: {
  agent: string;
  bridgeCapability: BridgeCapability;
}): string {
  return `${opened.agent} ${TEST_RESULTS[opened.bridgeCapability]}`;
}
