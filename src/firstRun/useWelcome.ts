/**
 * The actions of the first screen: connecting agents, choosing a repository and leaving the screen.
 */
import { useEffect, useRef, useState } from "react";
import { useShallow } from "zustand/shallow";
import { isConfirmedConnection, type ProvisionReport } from "../../common/agents/connectStatus.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { analyticsEvents } from "../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../analytics/usageStore.js";
import { errorWhyText } from "../board/boardStatus.js";
import { useBoard } from "../board/useBoard.js";
import { connectFailureReport, provisionReportSentence } from "../connect/provisionView.js";
import { savedBoardFolderPath } from "../lib/bridge.js";
import { sentenceText } from "../lib/errorTexts.js";
import { useGoTo } from "../lib/goTo.js";
import { notify } from "../lib/notify.js";
import { isWelcomeSeen, markWelcomeSeen } from "../lib/welcomeSeen.js";
import { chooseDefaultRepository } from "../lib/workSettings.js";
import { repairText } from "../settings/useConnectedApps.js";
import { type DefaultBoardOutcome, openDefaultBoard, openedWithin } from "./defaultBoard.js";
import { setupErrorState } from "./setupError.js";

const EXIT_WAIT_MS = 10_000;

export interface Welcome {
  beat: "connect" | "repository";
  folderPath: string | null;
  /** Why no board could be opened. */
  folderError: string | null;
  report: ProvisionReport | null;
  connecting: boolean;
  leaving: boolean;
  connect(): void;
  /** Receives the updated report after connections were replaced. */
  showReport(report: ProvisionReport): void;
  goOn(): void;
  chooseRepository(): void;
  /** Works in both steps of the screen. */
  leave(): void;
  /** Opens the form for adding a custom agent. */
  addAgent(): void;
  fixLogin(): void;
  chooseFolder(): void;
}

/** For the way back, after the operator has read on another page how to sign an agent in. */
let reportBeforeLogin: ProvisionReport | null = null;

export function useWelcome(bridge: TavrinBridge, agentsDetected: number): Welcome {
  const goTo = useGoTo();
  const board = useBoard(
    useShallow(({ folderPath, error, scan, refresh }) => ({ folderPath, error, scan, refresh })),
  );
  const [beat, setBeat] = useState<Welcome["beat"]>("connect");
  const [report, setReport] = useState(isWelcomeSeen() ? reportBeforeLogin : null);
  const [reason, setReason] = useState<string | null>(null);
  const [connecting, setConnecting] = useState(false);
  const [leaving, setLeaving] = useState(false);
  const [openedAt] = useState(Date.now);
  const opening = useRef<Promise<DefaultBoardOutcome>>(undefined);
  const isOpen = useRef(true);

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs only once, when the page opens
  useEffect(() => {
    isOpen.current = true;
    if (!board.folderPath && !savedBoardFolderPath() && !isWelcomeSeen()) void makeDefaultBoard();
    return () => {
      isOpen.current = false;
    };
  }, []);

  function makeDefaultBoard(): Promise<DefaultBoardOutcome> {
    const made = openDefaultBoard(bridge, board.scan);
    opening.current = made;
    void made.then((outcome) => setReason(outcome.ok ? null : outcome.reason));
    return made;
  }

  /**
   * If the known board can't be reached, it is tried again. It is never replaced with a new one.
   */
  async function hasBoard(): Promise<boolean> {
    if (board.folderPath) return true;
    const remembered = savedBoardFolderPath();
    return remembered ? await board.scan(remembered) : (await makeDefaultBoard()).ok;
  }

  async function connect(): Promise<void> {
    if (connecting) return;
    setConnecting(true);
    setReport(null);
    setReason(null);
    try {
      if (await hasBoard()) show(await connectAgents(bridge));
    } finally {
      setConnecting(false);
      await board.refresh();
    }
  }

  function show(next: ProvisionReport): void {
    setReport(next);
    if (isOpen.current) return;
    notify[next.ok ? "success" : "warning"](provisionReportSentence(next));
  }

  async function leave(to = "/ledger", state?: unknown): Promise<void> {
    if (leaving) return;
    setLeaving(true);
    markWelcomeSeen();
    const connected =
      Boolean(board.folderPath) || (await openedWithin(opening.current, EXIT_WAIT_MS));
    const isRemembered = savedBoardFolderPath() !== null && !board.error;
    if (connected || isRemembered) goTo(to, { state, replace: true });
    else {
      const outcome = await opening.current;
      const why = outcome && !outcome.ok ? outcome.reason : reason;
      goTo("/setup", { replace: true, state: setupErrorState(why) });
    }
  }

  function finish(repoChosen: boolean): void {
    const { perAgent = [] } = report ?? {};
    recordUsageEvent(
      analyticsEvents.onboardingCompleted({
        secondsElapsed: (Date.now() - openedAt) / 1000,
        agentsDetected,
        agentsConnected: perAgent.filter(({ status }) => isConfirmedConnection(status)).length,
        repoChosen,
      }),
    );
    if (!repoChosen) recordUsageEvent(analyticsEvents.onboardingSkipped("repo"));
    void leave();
  }

  async function chooseRepository(): Promise<void> {
    try {
      if (await chooseDefaultRepository()) finish(true);
    } catch (error) {
      notify.error(sentenceText(error));
    }
  }

  return {
    beat,
    folderPath: board.folderPath,
    folderError: reason || (board.error && sentenceText(errorWhyText(board.error))),
    report,
    connecting,
    leaving,
    connect: () => void connect(),
    showReport(next) {
      setReport(next);
      void board.refresh();
    },
    goOn: () => setBeat("repository"),
    chooseRepository: () => void chooseRepository(),
    leave() {
      if (beat === "repository") return finish(false);
      recordUsageEvent(analyticsEvents.onboardingSkipped("connect"));
      void leave();
    },
    addAgent() {
      recordUsageEvent(analyticsEvents.onboardingSkipped("connect"));
      void leave("/agents", { declareAgent: "" });
    },
    fixLogin() {
      reportBeforeLogin = report;
      markWelcomeSeen();
      goTo("/settings#settings-connections");
    },
    chooseFolder: () => goTo("/setup", { state: setupErrorState(reason) }),
  };
}

/** The main process knows which board to connect the tools to, so no folder is passed. */
async function connectAgents(bridge: TavrinBridge): Promise<ProvisionReport> {
  const folder = savedBoardFolderPath();
  // This also repairs the settings of the built-in agents. If that fails, the tools are connected
  // anyway.
  const repair = folder && (await bridge.repairAgentRegistryDefaults(folder).catch(() => null));
  // The operator may have changed these settings himself.
  if (repair && repair.repaired > 0) notify.info(repairText(repair));
  try {
    return await bridge.provisionAgents();
  } catch (error) {
    return connectFailureReport(error, true);
  }
}
