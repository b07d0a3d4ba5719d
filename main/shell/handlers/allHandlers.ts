/*
 * Merges the handler groups of the subjects into the one object that request channels are
 * registered from. Each group captures what it needs from the shell when it is called, and some
 * keep state of their own, such as the list of recent webhook deliveries. Calling this twice would
 * therefore give two separate sets of that state.
 */
import type { Shell } from "../shell.js";
import { accountHandlers } from "./accountHandlers.js";
import { agentHandlers } from "./agentHandlers.js";
import { authorityHandlers } from "./authorityHandlers.js";
import { automationHandlers } from "./automationHandlers.js";
import { boardHandlers } from "./boardHandlers.js";
import { connectHandlers } from "./connectHandlers.js";
import { hostedHandlers } from "./hostedHandlers.js";
import { maintenanceHandlers } from "./maintenanceHandlers.js";
import type { AllRequestHandlers } from "./requestHandlers.js";
import { runHandlers } from "./runHandlers.js";
import { slackHandlers } from "./slackHandlers.js";
import { sourceHandlers } from "./sourceHandlers.js";
import { updateHandlers } from "./updateHandlers.js";
import { windowHandlers } from "./windowHandlers.js";

/** The handlers of all subjects. This doesn't compile if a channel has no handler. */
export function allHandlers(shell: Shell): AllRequestHandlers {
  // If two groups had the same channel, the later spread would replace the earlier one without a
  // compile error, so a channel name belongs in one group.
  return {
    ...accountHandlers(shell),
    ...agentHandlers(shell),
    ...authorityHandlers(shell),
    ...automationHandlers(shell),
    ...boardHandlers(shell),
    ...connectHandlers(shell),
    ...runHandlers(shell),
    ...hostedHandlers(shell),
    ...maintenanceHandlers(),
    ...slackHandlers(shell),
    ...sourceHandlers(shell),
    ...updateHandlers(shell),
    ...windowHandlers(shell),
  };
}
