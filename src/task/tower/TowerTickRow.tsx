/*
 * Draws one event of the ticker as a list item: a symbol, the sentence, its place on the chain,
 * its time and the actions on its lane. The row holds no state. The current time comes from the
 * list, and `TowerLaneActions` decides for itself whether there is a lane to act on.
 */
import {
  ArrowRightLeft,
  Flag,
  type LucideIcon,
  Pause,
  PencilLine,
  Play,
  Scale,
  Signature,
} from "lucide-react";
import type { OpsSnapshot } from "../../../common/board/opsSnapshot.js";
import { Icon } from "../../components/ui/Icon.js";
import { Mark } from "../../components/ui/Mark.js";
import { Measured } from "../../components/ui/Measured.js";
import { timeAgo, utcStamp } from "../../lib/times.js";
import type { TowerTick } from "./sentenceParts.js";
import { TowerLaneActions } from "./TowerLaneActions.js";

/**
 * Keyed by a tick's `controlAction`. The type promises an icon for any string, but an unlisted
 * action gives undefined, which is why the row tests `icon` before using it.
 */
const ACT_ICONS: Readonly<Record<string, LucideIcon>> = {
  operator_hold: Pause,
  operator_release: Play,
  operator_steer: PencilLine,
  operator_reassign: ArrowRightLeft,
  gauntlet_round_opened: Flag,
  gauntlet_verdict: Scale,
  gauntlet_operator_verified: Signature,
};

interface Props {
  tick: TowerTick;
  ops: OpsSnapshot;
  now: number;
}

export function TowerTickRow({ tick, ops, now }: Props) {
  // A tick without a control action gets "", which has no icon, so it falls back to a mark:
  // caution for amber, plain otherwise.
  const { severity, controlAction = "", text, chainPosition, at } = tick;
  const isAmber = severity === "amber";
  const icon = ACT_ICONS[controlAction];
  return (
    <li className="tick">
      <span className={isAmber ? "pending" : "muted"}>
        {icon ? <Icon of={icon} /> : <Mark state={isAmber ? "caution" : "plain"} />}
      </span>
      <div className="stack">
        <p>{text}</p>
        <p className="line hint faint">
          {chainPosition !== undefined && <Measured>chain #{chainPosition}</Measured>}
          <span title={utcStamp(at)}>{timeAgo(at, now)}</span>
          <Measured>{utcStamp(at)}</Measured>
        </p>
      </div>
      <TowerLaneActions tick={tick} ops={ops} />
    </li>
  );
}
