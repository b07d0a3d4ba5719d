/*
 * Diagnoses two causes of blocked writes, a leftover event lock and the remains of a crash, and
 * draws a banner for each one found. Both parts poll through `useDiagnosis`, which looks again on
 * a timer and whenever `trigger` changes. Their buttons send the repair through `sendAct`; a
 * success empties the local diagnosis at once and calls `onCleared`. Clearing the lock also
 * restarts the crash part, because its key contains the number of clearings.
 */
import { useEffect, useState } from "react";
import type { EventLockDiagnosis } from "../../common/board/boardRecord.js";
import type { TavrinBridge } from "../../common/bridge.js";
import { Banner } from "../components/ui/Banner.js";
import { Button } from "../components/ui/Button.js";
import { getTavrinBridge, savedBoardFolderPath } from "../lib/bridge.js";
import { sendAct } from "../lib/sendAct.js";
import { timeAgo } from "../lib/times.js";
import { diagnoseCrash } from "./diagnoseCrash.js";
import { BANNER_RECHECK_MS, isDeadHolderLock, lockNoteText } from "./writeBlocked.js";

interface Props {
  /**
   * When this is null or empty, the saved board folder is used instead.
   */
  folderPath: string | null;
  /** The error of the board's last read. When it changes, the board is checked again. */
  trigger: unknown;
  /** Called when the board can be written again. */
  onCleared: () => void;
  /** Called when the record turns out to be damaged, which the page may not show yet. */
  onDamaged?: () => void;
}

/**
 * The parts run only once a folder and a bridge exist, so neither has to check for them.
 */
interface PartProps extends Omit<Props, "folderPath"> {
  bridge: TavrinBridge;
  folderPath: string;
}

/** Explains why the board can't be written, and offers a repair where that is safe. */
export function BoardWriteBlockedBanner({ folderPath, trigger, onCleared, onDamaged }: Props) {
  const target = folderPath || savedBoardFolderPath();
  const bridge = getTavrinBridge();
  // Counts the cleared locks only to change the key of `CrashBanner`. Going from 0 to 1 creates
  // that part anew, so it diagnoses immediately instead of waiting for its next timed check.
  const [clearings, setClearings] = useState(0);
  if (!target || !bridge) return null;
  // The keys start both parts again for another board, so that late answers for this one are
  // dropped.
  const props = { bridge, folderPath: target, trigger, onCleared, onDamaged };
  return (
    <>
      <LockBanner
        key={`lock of ${target}`}
        {...props}
        onCleared={() => {
          setClearings(clearings + 1);
          onCleared();
        }}
      />
      {/* Once the lock is removed, the rest of what the crash left behind can be repaired. */}
      <CrashBanner key={`crash of ${target} ${clearings}`} {...props} />
    </>
  );
}

/** Checks at once and then repeatedly. If a check fails, the last result stays. */
function useDiagnosis<Diagnosis>(
  diagnose: () => Promise<Diagnosis>,
  trigger: unknown,
): [Diagnosis | null, (known: Diagnosis | null) => void] {
  // Null means that no answer has come yet, or that the caller emptied the result after a repair.
  const [diagnosis, setDiagnosis] = useState<Diagnosis | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `diagnose` always does the same, because the component is created again for each board
  useEffect(() => {
    // Set by the cleanup, so an answer that arrives after unmounting or after a change of
    // `trigger` can't overwrite a newer one.
    let isOver = false;
    // The empty rejection handler is what keeps the last diagnosis on screen; it also prevents an
    // unhandled rejection at each failed check.
    const look = () =>
      void diagnose().then(
        (answer) => isOver || setDiagnosis(answer),
        () => undefined,
      );
    look();
    const timer = setInterval(look, BANNER_RECHECK_MS);
    return () => {
      isOver = true;
      clearInterval(timer);
    };
  }, [trigger]);
  // The setter is handed out so that a part can hide its banner right after a successful repair.
  // The next check may still set a new diagnosis.
  return [diagnosis, setDiagnosis];
}

function LockBanner({ bridge, folderPath, trigger, onCleared }: PartProps) {
  const [lock, setLock] = useDiagnosis(() => bridge.boardLockDiagnosis(folderPath), trigger);
  // Holds why the last attempt failed. With `needsConfirmation` the reason becomes the text of the
  // question; without it, the reason is a plain paragraph and the first button stays.
  const [refusal, setRefusal] = useState<{ reason: string; needsConfirmation: boolean }>();
  const [isConfirming, setConfirming] = useState(false);
  const [isClearing, setClearing] = useState(false);
  // This return has to stay below the hooks, since React needs the same hooks to run in each
  // render.
  if (!lock || !isDeadHolderLock(lock)) return null;

  // The first attempt sends no options. `confirmUnreadable` is sent only by the "Yes, clear it"
  // button, after the question was shown.
  async function clear(options?: { confirmUnreadable: true }) {
    setClearing(true);
    const outcome = await sendAct(() => bridge.boardClearStaleLock(folderPath, options));
    setClearing(false);
    setConfirming(false);
    if (outcome.kind !== "done") {
      setRefusal({ reason: outcome.message, needsConfirmation: false });
    } else if (outcome.answer.ok) {
      setLock(null);
      setRefusal(undefined);
      onCleared();
    } else {
      // The bridge answered but declined. An empty reason is replaced too, hence `||` and not
      // `??`.
      const { reason, needsConfirmation = false } = outcome.answer;
      setRefusal({ reason: reason || "the Clear didn't run.", needsConfirmation });
    }
  }

  // Decides what the first button does: open the question, or send the request straight away.
  const needsConfirmation = lock.needsConfirmation || refusal?.needsConfirmation === true;
  // The question opens in two ways. If the diagnosis itself needs confirmation, the first click
  // only sets `isConfirming`, and nothing is sent. If it doesn't, the first click sends the
  // request, and a refusal with `needsConfirmation` opens the question without another click.
  const asks = refusal?.needsConfirmation || (lock.needsConfirmation && isConfirming);
  return (
    <Banner
      tone="alarm"
      role="alert"
      title="Board writes are blocked"
      action={
        asks || (
          <Button
            small
            busy={isClearing}
            onClick={() => (needsConfirmation ? setConfirming(true) : void clear())}
          >
            {isClearing ? "Clearing…" : "Clear stale lock"}
          </Button>
        )
      }
    >
      <p>{lockText(lock)}</p>
      {refusal && !refusal.needsConfirmation && <p>{refusal.reason}</p>}
      {asks && (
        <>
          <p>
            {refusal?.needsConfirmation
              ? refusal.reason
              : "Clear it only if nothing is writing to this board right now."}
          </p>
          <p className="line">
            <Button
              small
              disabled={isClearing}
              onClick={() => {
                // Both states are reset, because either one can keep the question open.
                setConfirming(false);
                setRefusal(undefined);
              }}
            >
              Cancel
            </Button>
            <Button small busy={isClearing} onClick={() => void clear({ confirmUnreadable: true })}>
              {isClearing ? "Clearing…" : "Yes, clear it"}
            </Button>
          </p>
        </>
      )}
    </Banner>
  );
}

function lockText({ unreadable, pid, acquiredAt, note }: EventLockDiagnosis): string {
  if (unreadable) {
    return `The event-log lock file can't be read, so Ostrand can't tell who held it. ${note}`;
  }
  // Without `acquiredAt` the text has just "(pid 4120)"; with it, ", since" and the age follow
  // inside the brackets. A missing pid is shown as "?".
  const since = acquiredAt ? `, since ${timeAgo(acquiredAt, Date.now())}` : "";
  return `The event-log lock is held by a process that is no longer running (pid ${pid ?? "?"}${since}). ${lockNoteText(note)}`;
}

function CrashBanner({ bridge, folderPath, trigger, onCleared, onDamaged }: PartProps) {
  const [crash, setCrash] = useDiagnosis(() => diagnoseCrash(bridge, folderPath), trigger);
  const [error, setError] = useState<string>();
  const [isRepairing, setRepairing] = useState(false);
  // Other states, and null before the first answer, show no banner. `not_repairable` shows the
  // banner without a button.
  const isDamaged = crash?.state === "repairable" || crash?.state === "not_repairable";
  // biome-ignore lint/correctness/useExhaustiveDependencies: only new damage counts, not a new function
  useEffect(() => {
    // Depends on the boolean and not on the diagnosis object, so repeated checks that find the
    // same damage don't call `onDamaged` again.
    if (isDamaged) onDamaged?.();
  }, [isDamaged]);
  if (!isDamaged) return null;

  async function repair() {
    setRepairing(true);
    setError(undefined);
    const outcome = await sendAct(() => bridge.boardRepairCrashLeftovers(folderPath));
    setRepairing(false);
    if (outcome.kind !== "done") setError(outcome.message);
    else if (outcome.answer.ok) {
      // Emptying the diagnosis makes `isDamaged` false, so damage found by a later check is
      // reported to `onDamaged` again.
      setCrash(null);
      onCleared();
    } else {
      const unsaid = "The repair didn't finish. Check the board again before retrying.";
      setError(outcome.answer.reason || unsaid);
    }
  }

  const { findings, summary } = crash;
  // The length is tested because `every` is true for an empty list, which would otherwise get the
  // title of an unfinished repair. One finding of another kind is enough for the title about
  // blocked writes.
  const isUnfinishedRepair =
    findings.length > 0 && findings.every(({ kind }) => kind === "unrecorded_quarantine");
  return (
    <Banner
      tone="alarm"
      role="alert"
      title={isUnfinishedRepair ? "An earlier repair didn't finish" : "Board writes are blocked"}
      action={
        crash.state === "repairable" && (
          <Button small busy={isRepairing} onClick={() => void repair()}>
            {isRepairing ? "Repairing…" : "Repair"}
          </Button>
        )
      }
    >
      <p>{summary}</p>
      {error && <p>{error}</p>}
    </Banner>
  );
}
