/** Maps the names that the console's rules use for tones to colours. */
const TONE_CLASSES = {
  verified: "verified",
  success: "verified",
  ok: "verified",
  pending: "pending",
  attention: "pending",
  amber: "pending",
  ask: "pending",
  alarm: "alarm",
  urgent: "alarm",
  bad: "alarm",
  tampered: "alarm",
  critical: "alarm",
  deny: "alarm",
  live: "live",
  info: "live",
  hud: "live",
  working: "live",
  claim: "claim",
  operator: undefined,
  accent: undefined,
  muted: "muted",
  neutral: "faint",
  inert: "faint",
  faint: "faint",
} as const;

export type Tone = keyof typeof TONE_CLASSES;
export type ToneClass = (typeof TONE_CLASSES)[Tone];

/** The CSS class for text in this tone. Undefined means the normal text colour. */
export function toneClass(tone: Tone | undefined): ToneClass {
  return tone && TONE_CLASSES[tone];
}
