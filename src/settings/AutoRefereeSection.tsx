/*
 * Draws the switch for automatic referee checks, which shows the stored permission and passes a
 * change on to the consent module instead of keeping its own state.
 */
import { Block } from "../components/ui/Block.js";
import { Switch } from "../components/ui/Switch.js";
import {
  answerRefereePermission,
  askRefereePermission,
  useAutoRefereeConsent,
} from "../drift/referee/autoRefereeConsent.js";
import { AUTOMATIC_CHECKS_PER_DAY } from "../drift/referee/refereeDailyLimit.js";
import { hasHostedService, NO_SERVICE_TEXT } from "../lib/bridge.js";

/** Whether referee checks may run automatically. Turning this on asks for consent again. */
export function AutoRefereeSection() {
  const { permission } = useAutoRefereeConsent();
  // Without the hosted service the switch is shown as off and can't be used, even if permission
  // was granted earlier, and the text says why.
  const hasService = hasHostedService();
  return (
    <section aria-label="Automatic referee checks">
      <Block heading="Automatic referee checks">
        <p>
          When two agents change the same file, or an agent seems to go against a decision again, a
          referee model from a different company reads what they wrote and shows what conflicts.{" "}
          {hasService
            ? `Each check is charged to your balance, and Ostrand makes at most ${AUTOMATIC_CHECKS_PER_DAY} a day by itself. This runs after you say yes once. Anything skipped is reported, never silently dropped.`
            : NO_SERVICE_TEXT}
        </p>
        <Switch
          label="Automatic referee checks"
          on={hasService && permission === "granted"}
          disabled={!hasService}
          onChange={(on) => {
            // Switching on only asks. The switch follows `permission`, so it stays off until the
            // answer makes that "granted". Switching off needs no question and is stored as a
            // refusal.
            if (on) askRefereePermission({ again: true });
            else answerRefereePermission(false);
          }}
        />
      </Block>
    </section>
  );
}
