/*
 * Checks that the hook asks for attention when a task turns RETURNED on an open board, and not for
 * other changes.
 */
import { renderHook } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { PacketRecord } from "../board/packetRecord.js";
import { testPacket } from "../board/testing/packets.js";
import { useReturnAttention } from "./useReturnAttention.js";

// Removes the stubbed `tavrin` global, so that it can't leak into another test.
afterEach(() => vi.unstubAllGlobals());

test("alerts the operator to a new return, but not to those that exist when a board opens", () => {
  const requestAttention = vi.fn(async () => ({ ok: true, flashed: true }));
  vi.stubGlobal("tavrin", { requestAttention });
  const a = testPacket("TASK-0001", "RETURNED");
  const b = testPacket("TASK-0002", "IN_PROGRESS");
  const { rerender } = renderHook(({ packets, enabled }) => useReturnAttention(packets, enabled), {
    initialProps: { packets: [a, b], enabled: true },
  });
  const asksAfter = (packets: PacketRecord[], enabled = true) => {
    rerender({ packets, enabled });
    // The count runs over the whole test, so an unchanged number means that this render asked for
    // nothing.
    return requestAttention.mock.calls.length;
  };
  expect(asksAfter([a, testPacket("TASK-0002", "BLOCKED")])).toBe(0);
  expect(asksAfter([a, testPacket("TASK-0002", "RETURNED")])).toBe(1);
  expect(asksAfter([testPacket("TASK-0001", "AUDITED"), testPacket("TASK-0002", "RETURNED")])).toBe(
    1,
  );
  // Disabling the hook and enabling it again acts as opening a board anew: TASK-0001 is already
  // RETURNED then, so the count stays at 1.
  expect(asksAfter([], false)).toBe(1);
  expect(asksAfter([a])).toBe(1);
});
