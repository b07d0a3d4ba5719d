/** An event exactly as the page hands it over to be sent. */
export interface AnalyticsWireEvent {
  event: string;
  properties: Readonly<Record<string, string | boolean | number>>;
}

/** Only what was sent may leave the page's queue. */
export type AnalyticsSendAnswer =
  | { ok: true; sent: number }
  | { ok: false; sent: 0; reason: "no_token" | "empty" | "rejected" | "network" };
