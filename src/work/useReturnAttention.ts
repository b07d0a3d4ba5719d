import { useEffect, useRef } from "react";
import { RETURN_ON_TABLE_STATES } from "../../common/board/packet/states.js";
import type { PacketRecord } from "../board/packetRecord.js";
import { getTavrinBridge } from "../lib/bridge.js";

/**
 * Alerts the operator when an agent returns work. Returns that exist when the board is opened don't
 * count.
 */
export function useReturnAttention(packets: readonly PacketRecord[], enabled: boolean): void {
  const seen = useRef<ReadonlySet<string>>(undefined);
  useEffect(() => {
    if (!enabled) {
      seen.current = undefined;
      return;
    }
    const before = seen.current;
    const waiting = packets.filter(({ state }) => RETURN_ON_TABLE_STATES.has(state));
    seen.current = new Set(waiting.map(({ id }) => id));
    if (before && waiting.some(({ id }) => !before.has(id))) {
      getTavrinBridge()
        ?.requestAttention({ reason: "return" })
        .catch(() => {});
    }
  }, [packets, enabled]);
}
