/*
 * Shows one task in a drawer, from the question whether the operator has a move down to the
 * controls for making it. The cue computed from the row steers the content: with one, the cue and
 * its moves appear; without one, a text explains the silence and the moves are left out. The
 * record and the operator controls are there in both cases. The component declares no state of its
 * own and passes the caller's refresh callback on to the controls.
 */
import { nextLane } from "../../common/board/nextActs.js";
import type { OpsSnapshot } from "../../common/board/opsSnapshot.js";
import { useOpenTask } from "../board/useOpenTask.js";
import { Banner } from "../components/ui/Banner.js";
import { Block } from "../components/ui/Block.js";
import { Button } from "../components/ui/Button.js";
import { Chip } from "../components/ui/Chip.js";
import { Drawer } from "../components/ui/Drawer.js";
import { Measured } from "../components/ui/Measured.js";
import { toneClass } from "../components/ui/tone.js";
import { resumableRuns } from "../laneControls/acts/resumeRun.js";
import { LaneOperatorControls } from "../laneControls/LaneOperatorControls.js";
import { LockInDrawer } from "../laneControls/LockInDrawer.js";
import { LostReturns } from "../laneControls/LostReturns.js";
import type { LedgerRow, WhoseMove } from "../lanes/ledger/ledgerRow.js";
import { noteOpenedReturn } from "../lanes/noteOpenedReturn.js";
import { isAtWork } from "../runs/runStates.js";
import { useBoardRuns } from "../runs/useRuns.js";
import { AgentReportLine, CueTypeChip, LaneFacts, TruthGapChip } from "./LaneFacts.js";
import { cueTone, type LaneCue, laneCue, silenceText, splitLaneVerbs } from "./laneCues.js";
import "./laneInspector.css";

interface Props {
  card: LedgerRow;
  /**
   * A null snapshot or folder path is passed on as it is, so the controls have to cope with it.
   */
  ops: OpsSnapshot | null;
  boardFolderPath: string | null;
  onRefresh: () => Promise<unknown>;
  onClose: () => void;
}

/**
 * All details of one task: whether something has to be done, what is known, and the possible
 * actions.
 */
export function LaneInspector({ card, ops, boardFolderPath, onRefresh, onClose }: Props) {
  const { taskId, ownerName, title, packetPath, standing } = card;
  const cue = laneCue(card);
  // The hook sits inside an argument but still runs on each render; it must not move behind a
  // condition.
  const resumeRuns = resumableRuns({ ops, taskId, standing, runs: useBoardRuns() });
  // Serves the start button, which appears only if "start" is the first act. A "start" further
  // back in the list gives no button here.
  const openTask = useOpenTask();
  return (
    <Drawer
      open
      modal={false}
      closeOnPressOutside
      onClose={() => {
        // Runs before the caller closes the drawer, with the next lane of the row as last
        // rendered.
        noteOpenedReturn(nextLane(standing));
        onClose();
      }}
      className="lane-inspector"
      title={title ?? "(untitled)"}
      label={`Task ${taskId}`}
      subtitle={
        <Measured className="muted">
          {taskId} · {ownerName}
        </Measured>
      }
    >
      {cue ? <OutstandingCue cue={cue} row={card} /> : <Silence card={card} />}
      <LostReturns returns={card.lostReturns} />
      <section className="stack record">
        <p className="line">
          <b>The record</b>
          <span className="end">
            <TruthGapChip gap={card.truthGap} />
          </span>
        </p>
        <LaneFacts row={card} />
        <AgentReportLine report={card.agentReport} />
      </section>
      {cue && <Moves cue={cue} />}
      <Block heading="Operator controls">
        <LockInDrawer {...{ ops, boardFolderPath, onRefresh }} />
        {standing.acts[0] === "start" && (
          <div>
            <Button kind="primary" onClick={() => openTask({ taskId })}>
              Start it on My work
            </Button>
          </div>
        )}
        <LaneOperatorControls
          ops={ops}
          boardFolderPath={boardFolderPath}
          taskId={taskId}
          packetPath={packetPath}
          standing={standing}
          verifyDisabled={isAtWork(card.run)}
          resumeRuns={resumeRuns}
          onRefresh={onRefresh}
        />
      </Block>
    </Drawer>
  );
}

/**
 * A value added to WhoseMove fails to compile until it gets a label here.
 */
const MOVES: Readonly<Record<WhoseMove, string>> = {
  your: "Your move",
  model: "Model's move",
  gate: "Gate's move",
  parked: "Parked",
};

/**
 * The bold text comes from the row's whoseMove and the headline from the cue, so the two are
 * derived separately. A null reason leaves its paragraph out.
 */
function OutstandingCue({ cue, row }: { cue: LaneCue; row: LedgerRow }) {
  return (
    <section className="stack cue">
      <p className="line">
        <CueTypeChip type={cue.type} row={row} />
        <b>{MOVES[row.whoseMove]}</b>
      </p>
      <h3>{cue.headline}</h3>
      {cue.reason && <p className="muted">{cue.reason}</p>}
    </section>
  );
}

function Silence({ card }: { card: LedgerRow }) {
  return (
    <section className="stack cue">
      <Chip>No outstanding Cue</Chip>
      <p>{silenceText(card)}</p>
      <p className="muted">
        The resting state is silence. Ostrand taps you on the shoulder when a move becomes valid —
        it does not invent one to fill the space.
      </p>
    </section>
  );
}

/** The next steps according to the record. Most of them have their buttons further down. */
function Moves({ cue }: { cue: LaneCue }) {
  // Live verbs are left out of this list. For a held lane with release, steer, reassign and stop,
  // just stop remains.
  const { recognized } = splitLaneVerbs(cue.verbs);
  // laneCue puts the main action first. The banner describes it even if the list leaves it out, as
  // with release on a held lane.
  const [first] = cue.verbs;
  // The heading is emptied along with the list, for example if the verbs are just steer and hold;
  // the banner still shows.
  return (
    <Block heading={recognized.length > 0 ? "Recognized moves" : ""}>
      {recognized.length > 0 && (
        <p className="line">
          {recognized.map(({ verb, label, primary }) =>
            primary ? (
              <b key={verb} className={toneClass(cueTone(cue.type))}>
                {label}
              </b>
            ) : (
              <span key={verb} className="faint">
                {label}
              </span>
            ),
          )}
        </p>
      )}
      <Banner>
        <p>
          {first?.label} · {cue.consequence}
        </p>
      </Banner>
      <p className="hint">
        Live operator controls are below; the remaining moves are recognized on the chain and wire
        to inline controls next.
      </p>
    </Block>
  );
}
