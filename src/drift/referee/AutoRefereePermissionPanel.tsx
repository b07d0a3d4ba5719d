/*
 * Renders the consent prompt from the shared consent state and hands the operator's answer back to
 * it. The panel keeps no state of its own: it is visible while `isAsking` holds, and either button
 * calls `answerRefereePermission`, with true or with false. The daily maximum in the text is read
 * from the constant, so the wording follows a change of that number.
 */
import { useId } from "react";
import { Button } from "../../components/ui/Button.js";
import { answerRefereePermission, useAutoRefereeConsent } from "./autoRefereeConsent.js";
import { AUTOMATIC_CHECKS_PER_DAY } from "./refereeDailyLimit.js";
import "./autoRefereePermission.css";

/**
 * Asks the operator once whether referees may run automatically. The page stays usable meanwhile.
 */
export function AutoRefereePermissionPanel() {
  const { isAsking } = useAutoRefereeConsent();
  // Called before the early return because React needs the same hooks in each render, even while
  // nothing is shown.
  const title = useId();
  if (!isAsking) return null;
  return (
    <section aria-labelledby={title} className="referee-permission">
      <h2 id={title}>May Ostrand check automatically?</h2>
      <p>
        When two agents change the same file, or an agent seems to go against your decision again,
        Ostrand can ask a referee model from a different company to read what happened and show what
        conflicts, quoting both sides.
      </p>
      <p>
        What is sent: the agents’ written reports (including report files they wrote), the names of
        the files involved, and your recorded decisions. Ostrand doesn’t send your repository.
      </p>
      <p>
        Each check is charged to your balance. Ostrand makes at most {AUTOMATIC_CHECKS_PER_DAY} a
        day by itself.
      </p>
      <p>
        A finding is evidence to look at — the decision stays yours. You can turn this off any time
        in Settings.
      </p>
      <div className="line">
        <Button kind="primary" onClick={() => answerRefereePermission(true)}>
          Allow automatic checks
        </Button>
        <Button onClick={() => answerRefereePermission(false)}>Not now</Button>
      </div>
    </section>
  );
}
