/**
 * Limits what a usage event can contain to booleans and short predefined words. Anything that might
 * hold a path, title or name is refused before it is recorded.
 */

/**
 * A short word. Only a long run of hexadecimal digits could still identify something, which is
 * checked separately.
 */
const TOKEN_RE = /^[a-z0-9][a-z0-9_.+-]{0,39}$/;
const HEX_RE = /^[0-9a-f]{12,}$/i;

export function isAnalyticsToken(value: unknown): value is string {
  return typeof value === "string" && TOKEN_RE.test(value) && !HEX_RE.test(value);
}

export type AnalyticsProperties = Readonly<Record<string, string | boolean>>;

const ALLOWED_PROPERTIES: ReadonlySet<string> = new Set([
  "version",
  "os_major",
  "theme",
  "days_since_install_bucket",
  "board_connected",
  "agents_connected_count",
  "window_restored",
  "seconds_elapsed_bucket",
  "agents_detected_count",
  "repo_chosen",
  "screen",
  "source",
  "agent_kind",
  "has_repo",
  "sandboxed",
  "is_first_run",
  "minutes_since_install_bucket",
  "reason",
  "status",
  "exit_zero",
  "duration_bucket",
  "verdict",
  "seconds_open_bucket",
  "checks_ran",
  "tier",
  "result",
  "contradictions_bucket",
  "destination",
  "via",
  "records_bucket",
  "key",
  "surface",
  "kind",
  "choice",
  "live_runs_bucket",
]);

/** Why a property isn't sent, as shown in Settings. */
export const dropReasonLabels = {
  unknown_property: "not an allowed property",
  looks_like_path: "looks like a path",
  looks_like_hash: "looks like a hash",
  looks_like_email: "looks like an email",
  looks_like_url: "looks like a URL",
  free_text: "free text",
  bad_type: "not a token or a boolean",
} as const;

export interface DroppedProperty {
  key: string;
  reason: keyof typeof dropReasonLabels;
}

export function sanitizeAnalyticsProperties(properties: Readonly<Record<string, unknown>>): {
  safe: AnalyticsProperties;
  dropped: DroppedProperty[];
} {
  const safe: [string, string | boolean][] = [];
  const dropped: DroppedProperty[] = [];
  for (const [key, value] of Object.entries(properties)) {
    if (!ALLOWED_PROPERTIES.has(key)) dropped.push({ key, reason: "unknown_property" });
    else if (typeof value === "boolean" || isAnalyticsToken(value)) safe.push([key, value]);
    else dropped.push({ key, reason: refusalOf(value) });
  }
  return { safe: Object.fromEntries(safe), dropped };
}

/** The first matching reason is used. */
const TEXT_REFUSALS: readonly (readonly [RegExp, DroppedProperty["reason"]])[] = [
  [/^[a-z][a-z0-9+.-]*:\/\//i, "looks_like_url"],
  [/[\\/]/, "looks_like_path"],
  [HEX_RE, "looks_like_hash"],
  [/^sha256:/i, "looks_like_hash"],
  [/@/, "looks_like_email"],
];

function refusalOf(value: unknown): DroppedProperty["reason"] {
  if (typeof value !== "string") return "bad_type";
  return TEXT_REFUSALS.find(([pattern]) => pattern.test(value))?.[1] ?? "free_text";
}
