/*
 * Renders a single button whose label doubles as the result of checking a board's event log. A
 * click runs checkRecord through the bridge, its outcome becomes the component's state, and that
 * state picks the label, the tone and an optional line of text beneath. The state belongs to one
 * board folder, so another folder mounts a new button that starts idle.
 */
import { Link } from "lucide-react";
import { useState } from "react";
import type { RecordVerdict } from "../../common/board/recordVerdict.js";
import { analyticsEvents } from "../analytics/analyticsEvents.js";
import { recordUsageEvent } from "../analytics/usageStore.js";
import { eventChainTexts } from "../board/eventChainProblem.js";
import { Button } from "../components/ui/Button.js";
import { type Tone, toneClass } from "../components/ui/tone.js";
import { getTavrinBridge } from "../lib/bridge.js";
import {
  bridgeLogVerifyTexts,
  chainCheckAnalyticsResult,
  chainCheckOutcomeText,
} from "./bridgeLogVerifyTexts.js";
import { checkRecord } from "./checkRecord.js";

interface Props {
  boardFolderPath: string | null;
}

/** A button that checks the board's log on disk and shows the result as its own label. */
export function BridgeLogVerify({ boardFolderPath }: Props) {
  // The key discards the result when another board is opened.
  return <VerifyButton key={boardFolderPath} boardFolderPath={boardFolderPath} />;
}

/**
 * The verdicts and the button's own three phases share the field kind, so one value can drive
 * label, tone and message.
 */
type State = RecordVerdict | { kind: "idle" | "verifying" | "unreadable" };

/**
 * Kinds without an entry, such as idle and verifying, hand undefined to toneClass.
 */
const TONES: Partial<Record<State["kind"], Tone>> = {
  valid: "verified",
  broken: "alarm",
  missing: "alarm",
  unrecorded: "pending",
};

function VerifyButton({ boardFolderPath }: Props) {
  const [state, setState] = useState<State>({ kind: "idle" });
  const bridge = getTavrinBridge();
  // TypeScript carries this condition into verify, where the early return leaves both values
  // narrowed for checkRecord.
  const canCheck = bridge !== undefined && boardFolderPath !== null;

  async function verify(): Promise<void> {
    if (!canCheck) return;
    setState({ kind: "verifying" });
    try {
      const { check, outcome } = await checkRecord(bridge, boardFolderPath);
      setState(outcome);
      // Without a result here, the outcome is shown but no usage event is recorded.
      const result = chainCheckAnalyticsResult(outcome, check);
      if (result) {
        recordUsageEvent(analyticsEvents.chainVerifyRun(result.result, result.records));
      }
    } catch (error) {
      console.warn("[BridgeLogVerify] verifyEventChain failed", error);
      // A thrown error says nothing about the log, so it isn't shown as broken. The label returns
      // to its starting text, and another click tries again.
      setState({ kind: "unreadable" });
    }
  }
  return (
    <>
      <Button
        small
        icon={Link}
        busy={state.kind === "verifying"}
        disabled={!canCheck}
        title={canCheck ? WHAT_IT_DOES : bridgeLogVerifyTexts.needsBoard}
        className={toneClass(TONES[state.kind])}
        onClick={() => void verify()}
      >
        {labelOf(state)}
      </Button>
      {state.kind === "unreadable" && <p role="status">{bridgeLogVerifyTexts.unreadable}</p>}
      {state.kind === "unrecorded" && <p role="status">{eventChainTexts.unrecorded}</p>}
    </>
  );
}

function labelOf(state: State): string {
  switch (state.kind) {
    case "idle":
    case "unreadable":
      return "Verify Bridge log";
    case "verifying":
      return "verifying…";
    // With the button's own phases handled above, what remains is a RecordVerdict, which
    // chainCheckOutcomeText needs.
    default:
      return chainCheckOutcomeText(state);
  }
}

/**
 * Can stand below its use, because it is read while rendering, after the module has been
 * evaluated.
 */
const WHAT_IT_DOES =
  "Recompute the board's event-log hash chain and check its links are intact — a changed field, a reorder, a dropped line and a forged hash are all caught. Keyless local chain: anyone who can write the board folder can append a self-consistent line, so this shows whether the record changed — not that it did not, and not who wrote it.";
