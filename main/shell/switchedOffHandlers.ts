import { ORCHESTRATION_PLANS_ENABLED } from "../../common/featureSwitches.js";
import { NOT_PART_YET, type RequestHandlers } from "./requestHandlers.js";

/** Channels whose feature is off: they answer so, and nothing is sent or written. */
export function switchedOffHandlers(): RequestHandlers {
  const disabled = (isOn: boolean) => () => answerOff(isOn, { status: "disabled" });
  return {
    "orchestration:createPlan": disabled(ORCHESTRATION_PLANS_ENABLED),
    "orchestration:recordAttempt": disabled(ORCHESTRATION_PLANS_ENABLED),
    "orchestration:status": disabled(ORCHESTRATION_PLANS_ENABLED),
  };
}

/** A switch that is on without the feature behind it must not pass for either. */
function answerOff<Answer>(isOn: boolean, answer: Answer): Answer {
  if (isOn) throw new Error(NOT_PART_YET);
  return answer;
}
