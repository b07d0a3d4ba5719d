/*
 * Shows the health of sessions and connectors next to the integrity of the lane controls.
 * `towerWatchModel` derives it all from the snapshot and the ticker, and the card just lays it
 * out. The empty lists get a sentence each, so that silence isn't mistaken for a missing part.
 */
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { Card } from "../../components/ui/Card.js";
import { Chip } from "../../components/ui/Chip.js";
import type { Tone } from "../../components/ui/tone.js";
import { timeAgo, utcStamp } from "../../lib/times.js";
import { useNow } from "../../lib/useNow.js";
import { WATCHDOG_EMPTY_NOTE } from "./sentenceParts.js";
import type { TowerTicker } from "./ticker.js";
import { type TowerWatch, towerWatchModel } from "./watch.js";

/**
 * Translates the model's tones into those of the chip. The key type covers every tone of the
 * model, so adding one there fails to compile until it is given a color here. "unknown" is muted
 * instead of an alarm, as it reports no finding.
 */
const STAMP_TONES: Readonly<Record<TowerWatch["integrity"]["tone"], Tone>> = {
  verified: "verified",
  blocked: "alarm",
  unknown: "muted",
};

export function TowerWatchCard({ ops, ticker }: { ops: OpsSnapshot; ticker: TowerTicker }) {
  // Used just for the ages of the watchdog signals; the model itself is computed without it.
  const now = useNow();
  // `Tower` passes the ticker of the whole board, so the signals aren't limited to one project.
  // The model is computed anew on each render.
  const { watchdog, integrity, connectors } = towerWatchModel(ops, ticker);
  return (
    <Card className="stack">
      <h2>Watch</h2>
      <p className="hint">Session health + rail state — observation, never assurance</p>
      <div className="stack">
        <p className="line">
          Lane-control integrity
          <Chip tone={STAMP_TONES[integrity.tone]}>{integrity.label}</Chip>
        </p>
        <p>{integrity.fact}</p>
        <p className="hint">{integrity.limit}</p>
      </div>
      {watchdog.length === 0 ? (
        <p>
          Watchdog · quiet <span className="hint">{WATCHDOG_EMPTY_NOTE}</span>
        </p>
      ) : (
        watchdog.map(({ id, text, at }) => (
          <div key={id} className="stack">
            <p className="pending">
              {text} <span title={utcStamp(at)}>{timeAgo(at, now)}</span>
            </p>
            <p className="hint">
              observation only — no verdict color attaches to a watchdog signal
            </p>
          </div>
        ))
      )}
      <h3>Connectors</h3>
      {connectors.length === 0 && (
        <p className="hint">
          No agents registered on this board — the roster fills as connectors are provisioned, and
          provisioning is chain-recorded.
        </p>
      )}
      {connectors.map(({ id, name, state, fact }) => (
        <p key={id} className="line">
          <b>{name}</b>
          {state}
          <span className="hint">{fact}</span>
        </p>
      ))}
    </Card>
  );
}
