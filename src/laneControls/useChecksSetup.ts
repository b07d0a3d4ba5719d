import { useRef, useState } from "react";
import { useIsOpen } from "../lib/useIsOpen.js";
import { useWindowFocus } from "../lib/useWindowFocus.js";
import {
  type ChecksSetupState,
  loadVerifyConfigProposal,
  refreshVerifyCommitState,
  writeVerifyConfigFile,
} from "./checksFile.js";

interface ChecksSetup {
  state: ChecksSetupState;
  look: () => void;
  /** Writes the proposed file. */
  write: () => void;
  /** Checks after writing whether runs can use the file. */
  lookAgain: () => void;
  close: () => void;
}

/**
 * Guides the operator to a checks file: find a proposal, write it, check that it is committed. Only
 * one step runs at a time. He commits in another program, so it looks again when he comes back.
 */
export function useChecksSetup(repo: string): ChecksSetup {
  const [state, setState] = useState<ChecksSetupState>({ kind: "idle" });
  const isBusy = useRef(false);
  const isOpen = useIsOpen();

  const step = async (waiting: ChecksSetupState, work: () => Promise<ChecksSetupState>) => {
    if (isBusy.current) return;
    isBusy.current = true;
    setState(waiting);
    const next = await work();
    isBusy.current = false;
    if (isOpen()) setState(next);
  };
  useWindowFocus(() => {
    // The click that brings him back may press a button, which counts more than this look.
    const show = (found: ChecksSetupState) => setState((now) => (now === state ? found : now));
    if (state.kind === "written") void refreshVerifyCommitState(state).then(show);
    if (state.kind === "ready") void loadVerifyConfigProposal(repo).then(show);
  });
  return {
    state,
    look: () => void step({ kind: "loading" }, () => loadVerifyConfigProposal(repo)),
    write() {
      if (state.kind !== "ready") return;
      const { root, existingPresent } = state;
      void step({ ...state, kind: "writing" }, () => writeVerifyConfigFile(root, existingPresent));
    },
    lookAgain() {
      if (state.kind !== "written") return;
      void step({ kind: "loading" }, () => refreshVerifyCommitState(state));
    },
    close() {
      if (!isBusy.current) setState({ kind: "idle" });
    },
  };
}
