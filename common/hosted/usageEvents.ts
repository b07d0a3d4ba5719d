/** An event exactly as the page hands it over for sending. */
export interface AnalyticsWireEvent {
  event: string;
  properties: Readonly<Record<string, string | boolean | number>>;
}

/** The page removes events from its queue only when they were sent. */
export type AnalyticsSendAnswer =
  | { ok: true; sent: number }
  | { ok: false; sent: 0; reason: "no_token" | "empty" | "rejected" | "network" };
