/*
 * Checks that a connection report survives the unmounting of the page when the operator goes off
 * to sign an agent in. The hook is opened three times: to connect, to come back, and after the
 * welcome has been marked as unseen, when the report must be gone.
 */
import { act, cleanup, renderHook, waitFor } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test } from "vitest";
import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { boardClient } from "../board/useBoard.js";
import { clearWelcomeSeen } from "../lib/welcomeSeen.js";
import { useWelcome } from "./useWelcome.js";

afterEach(cleanup);

test("the agents are still connected when the operator comes back from signing one in", async () => {
  const perAgent = [{ agent: "claude", status: "connected" }];
  const report: ProvisionReport = { ok: true, source: "bundled", perAgent, chainRecorded: null };
  const bridge: Partial<TavrinBridge> = { provisionAgents: async () => report };
  // With a folder set, the hook makes no default board, so the stub needs no connectDefaultBoard.
  boardClient.setState({ folderPath: "/board" });
  const open = () =>
    renderHook(() => useWelcome(bridge as TavrinBridge, 1), { wrapper: MemoryRouter });

  const { result, unmount } = open();
  act(() => result.current.connect());
  await waitFor(() => expect(result.current.report).toBe(report));
  act(() => result.current.fixLogin());
  unmount();
  expect(open().result.current.report).toBe(report);
  // As when the operator asks for the first screen again.
  clearWelcomeSeen();
  expect(open().result.current.report).toBeNull();
});
