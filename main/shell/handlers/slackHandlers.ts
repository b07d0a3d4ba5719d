/*
 * Builds the request table for the Slack connectors and for preparing and sending messages. The
 * handlers do no checking themselves: they pass the page's input on together with one shared
 * dependency object. The feature switch travels in that object, so the channels exist whether or
 * not it is on.
 */
import { SLACK_CONNECTOR_ENABLED } from "../../../common/featureSwitches.js";
import {
  addSlackConnector,
  describeSlackConnectors,
  removeSlackConnector,
} from "../../hosted/slack/slackConnector.js";
import {
  prepareSlackMessage,
  type SlackDependencies,
  sendApprovedSlackMessage,
} from "../../hosted/slack/slackPosts.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

interface SlackShell extends Pick<Shell, "dataFolder"> {
  desktop: Pick<Shell["desktop"], "secrets">;
  launch: Pick<Shell["launch"], "outsideBase">;
}

export function slackHandlers({
  dataFolder,
  desktop: { secrets },
  launch: { outsideBase },
}: SlackShell) {
  // Made once per table, so all five handlers see the same approvals map. It starts empty, and a
  // new table starts without earlier approvals.
  const slack: SlackDependencies = {
    dataFolder,
    secrets,
    isEnabled: SLACK_CONNECTOR_ENABLED,
    outsideBase,
    approvals: new Map(),
  };
  return {
    "slack:connectors": () => describeSlackConnectors(slack),
    "slack:addConnector": (_request, input) => addSlackConnector(slack, input),
    "slack:removeConnector": (_request, id) => removeSlackConnector(slack, id),
    "slack:prepare": (_request, input) => prepareSlackMessage(slack, input),
    "slack:send": (_request, input) => sendApprovedSlackMessage(slack, input),
  } satisfies RequestHandlers;
}
