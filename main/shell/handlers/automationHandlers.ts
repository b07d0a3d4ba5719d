/*
 * Runs automatic audits on request and reports their settings, usage and webhook deliveries. The
 * on/off switch, the usage and the webhooks are read from the data folder at each request, so a
 * change applies to the next one without a restart. Two things live as long as the handlers: the
 * audit provider and the list of recent deliveries, which a run appends to and the listing returns
 * newest first.
 */
import type { AuditRun, AuditSettings, DeliveryRecord } from "../../../common/hosted/audits.js";
import { getAutoAuditToken } from "../../account/tokenRefresh.js";
import { runAndPersistAutoAudit } from "../../authority/autoAuditOrchestrator.js";
import {
  readAutoAuditEnabled,
  readWebhookConfigs,
  writeAutoAuditEnabled,
} from "../../hosted/audits/auditSettings.js";
import {
  DAILY_AUTO_AUDIT_LIMIT,
  MAX_AUDIT_DEPTH,
  MAX_AUDITS_PER_MISSION,
  readUsageState,
} from "../../hosted/audits/auditUsage.js";
import { buildDefaultAuditProvider } from "../../hosted/audits/autoAuditProvider.js";
import { hostedDependencies } from "../../hosted/hostedDependencies.js";
import type { Shell } from "../shell.js";
import type { RequestHandlers } from "./requestHandlers.js";

const MAX_RECENT_DELIVERIES = 100;

/** Requests about automatic audits, and the operator's programs that are notified of them. */
export function automationHandlers({ account, dataFolder }: Pick<Shell, "account" | "dataFolder">) {
  /** Oldest first. They aren't stored, because the project logs contain the audits themselves. */
  const recentDeliveries: DeliveryRecord[] = [];
  // One provider serves the runs, but it gets a function for the token and not a token, so a
  // refreshed or changed sign-in takes effect without building it again.
  const provider = buildDefaultAuditProvider({
    ...hostedDependencies(account),
    getToken: () => getAutoAuditToken(account),
  });
  return {
    async "audit:runNow"(_request, input): Promise<AuditRun> {
      // Checked before anything else, so with audits off no webhooks are read and no audit starts.
      // The page still gets a normal answer, with an empty list of deliveries.
      if (!(await readAutoAuditEnabled(dataFolder))) {
        return { result: { kind: "skipped", reason: "disabled", usage: null }, deliveries: [] };
      }
      const webhooks = await readWebhookConfigs(dataFolder);
      const run = await runAndPersistAutoAudit(input, {
        provider,
        usageFolder: dataFolder,
        webhooks,
      });
      recentDeliveries.push(...run.deliveries);
      // Drops the oldest entries beyond the limit: 98 kept and 5 new make 103, so 3 go. Below the
      // limit the count is negative, as with 40 - 100 = -60, and splice then removes nothing.
      recentDeliveries.splice(0, recentDeliveries.length - MAX_RECENT_DELIVERIES);
      return run;
    },
    async "audit:getSettings"(): Promise<AuditSettings> {
      // The current time is passed in, so that the usage is that of today and not of the day when
      // it was last written.
      const usage = await readUsageState(dataFolder, new Date().toISOString());
      return {
        enabled: await readAutoAuditEnabled(dataFolder),
        caps: {
          maxAuditDepth: MAX_AUDIT_DEPTH,
          dailyLimit: DAILY_AUTO_AUDIT_LIMIT,
          maxPerMission: MAX_AUDITS_PER_MISSION,
        },
        usageToday: { dailyUsed: usage.dailyUsed, missionsActive: usage.perMission.size },
        auditorPair: { auditor: "codex", target: "claude" },
      };
    },
    async "audit:setEnabled"(_request, value) {
      // Anything but the boolean true turns audits off, including "true" and 1. The answer repeats
      // the value that was written, so the page can show what really applies.
      const enabled = value === true;
      await writeAutoAuditEnabled(dataFolder, enabled);
      return { ok: true, enabled };
    },
    async "automation:listWebhooks"() {
      const webhooks = await readWebhookConfigs(dataFolder);
      // The signing secret is taken out before the list leaves the main process. The other fields
      // are passed on, so a new secret field would have to be left out here too.
      return webhooks.map(({ signingSecret: _kept, ...listed }) => listed);
    },
    "automation:listDeliveries": () => recentDeliveries.toReversed(),
  } satisfies RequestHandlers;
}
