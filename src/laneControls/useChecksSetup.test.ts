/*
 * Renders the hook with a stubbed bridge and fires a window focus just before a press. The focus
 * starts a look of its own, whose late result must not replace what the press led to.
 */
import { act, renderHook, waitFor } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { useChecksSetup } from "./useChecksSetup.js";

afterEach(() => vi.unstubAllGlobals());

test.each([
  ["write", "written", 1],
  ["close", "idle", 0],
] as const)(
  "the click that brings the window to the front also presses %s",
  async (press, kind, times) => {
    const found = { root: "/shop", config: { checks: [] }, existingPresent: false, notes: [] };
    const generateVerifyConfig = vi.fn(async () => ({ ...found, commit: "not_committed" }));
    const writeVerifyConfig = vi.fn(async () => ({ ...found, written: true }));
    vi.stubGlobal("tavrin", { generateVerifyConfig, writeVerifyConfig });
    const { result } = renderHook(() => useChecksSetup("/shop"));
    act(() => result.current.look());
    await waitFor(() => expect(result.current.state.kind).toBe("ready"));
    // The state is `ready` here, so this asks for a second proposal, still pending when the button
    // is pressed.
    act(() => void window.dispatchEvent(new Event("focus")));
    act(() => result.current[press]());
    // Lets the pending promises settle, so a late proposal would show up in the state below.
    await act(async () => {});
    expect(result.current.state.kind).toBe(kind);
    expect(writeVerifyConfig).toHaveBeenCalledTimes(times);
  },
);
