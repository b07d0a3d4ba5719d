/*
 * Renders a status bar and a stack of notices from one set of readings about the runs and the
 * board. The bar turns the readings into a connection mark and two counts, while the notices put
 * the reasons for missing or old data into sentences. Each has a helper that checks availability
 * first, because without it the other readings explain nothing. Both hand onRefresh to their
 * controls, so reading again is left to the caller.
 */
import { RefreshCw } from "lucide-react";
import { isLiveStatus, type RunRecord } from "../../common/runs/runs.js";
import { AgentListNotice } from "../board/AgentListNotice.js";
import { BoardWriteBlockedBanner } from "../board/BoardWriteBlockedBanner.js";
import { boardReadErrorMessage } from "../board/boardStatus.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { Mark, type MarkState } from "../components/ui/Mark.js";
import { StatusBar } from "../components/ui/StatusBar.js";
import { UserMessageView } from "../components/ui/UserMessageView.js";
import { pathName } from "../lib/pathName.js";
import type { StageOfRun } from "../runs/runRecords.js";
import { runNeedsAttention } from "../runs/runTexts.js";

/** What the workspace could read, and how current it is. */
export interface WorkspaceReadings {
  folderPath: string | null;
  /** Whether runs can be observed here at all. */
  available: boolean;
  lastSnapshotAt: number | null;
  /** Whether the runs are current. */
  fresh: boolean;
  /** Why the runs couldn't be read. */
  error: string | null;
  /**
   * Null means that there is no board problem to show. Only when this is set does boardErrorSource
   * matter, as it then helps to choose the message.
   */
  boardError: string | null;
  boardErrorSource: "tasks" | "status" | "chain";
  /**
   * May be left out. Attention is then judged from the run alone, without its stage.
   */
  stageOf?: StageOfRun;
  onRefresh: () => void;
}

interface StatusProps extends WorkspaceReadings {
  /** The runs of this board. */
  runs: readonly RunRecord[];
}

export function WorkspaceStatus({ fresh, runs, folderPath, onRefresh, ...props }: StatusProps) {
  // Both counts come from the last known runs, even if those are old. The bar shows the numbers
  // only while fresh is true and otherwise says that they are unconfirmed, so an old count can't
  // pass for a current one.
  const active = runs.filter(({ status }) => isLiveStatus(status)).length;
  const attention = runs.filter((run) => runNeedsAttention(run, props.stageOf?.(run))).length;
  const [mark, connection] = connectionState(fresh, props);
  return (
    <StatusBar label="Supervisor">
      <Mark state={mark} />
      <span>{connection}</span>
      <span className="cut" title={folderPath ?? undefined}>
        {folderPath ? pathName(folderPath) : "No board selected"}
      </span>
      <span>{fresh ? `${active} active` : "Active count unconfirmed"}</span>
      <span>{fresh ? `${attention} need attention` : "Status not current"}</span>
      <Button
        kind="quiet"
        small
        icon={RefreshCw}
        className="end"
        aria-label="Refresh workspace"
        onClick={onRefresh}
      >
        Refresh
      </Button>
    </StatusBar>
  );
}

/**
 * Picks the first state that applies. With available true, fresh false and lastSnapshotAt null,
 * the result is "waiting", since nothing has arrived yet; with any earlier snapshot it is
 * "caution", since updates did arrive and then stopped.
 */
function connectionState(
  fresh: boolean,
  { available, lastSnapshotAt }: Pick<WorkspaceReadings, "available" | "lastSnapshotAt">,
): [MarkState, string] {
  if (!available) return ["caution", "Desktop bridge unavailable"];
  if (fresh) return ["done", "Supervisor connected"];
  return lastSnapshotAt === null
    ? ["waiting", "Connecting to supervisor"]
    : ["caution", "Updates interrupted"];
}

/** Explains why some of the data below may be missing or outdated. */
export function WorkspaceNotices({
  fresh,
  boardError,
  boardErrorSource,
  onRefresh,
  ...props
}: WorkspaceReadings) {
  const problem = runsProblem(fresh, props);
  return (
    <>
      {problem && (
        <Banner tone="pending" role="status">
          <p>{problem}</p>
        </Banner>
      )}
      {boardError !== null && (
        // biome-ignore lint/a11y/useValidAriaRole: this is the component's own property, where null means no role
        <UserMessageView
          message={boardReadErrorMessage(boardError, boardErrorSource)}
          role={null}
          onAction={onRefresh}
        />
      )}
      <AgentListNotice />
      <BoardWriteBlockedBanner
        folderPath={props.folderPath}
        trigger={boardError}
        onCleared={onRefresh}
      />
    </>
  );
}

/**
 * Returns at most one message, in order of precedence: no access to runs, then a read error, then
 * old data. A read error is therefore shown even while fresh is true.
 */
function runsProblem(
  fresh: boolean,
  {
    available,
    error,
    lastSnapshotAt,
  }: Pick<WorkspaceReadings, "available" | "error" | "lastSnapshotAt">,
): string | null {
  if (!available) {
    return "Open this workspace in the Ostrand desktop app to supervise local agents. This browser cannot observe or run your local agents.";
  }
  if (error !== null) return error;
  // Before the first snapshot there is no last observation to call stale, so this stays null and
  // only the status bar says that it is connecting.
  return lastSnapshotAt !== null && !fresh
    ? "Run updates are stale; the panels below show the last observation."
    : null;
}
