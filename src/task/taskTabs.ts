export const TASK_TABS = [
  { id: "dashboard", label: "Dashboard" },
  { id: "preview", label: "Preview" },
  { id: "code", label: "Code" },
  { id: "chain", label: "Proof record" },
  { id: "evidence", label: "Evidence" },
] as const;

export type TaskTab = (typeof TASK_TABS)[number]["id"];

const TAB_MIN_WIDTH = 88;
const TAB_MAX_WIDTH = 168;

/** In pixels. A tab that wasn't measured yet counts as the widest. */
export function clampTabWidth(width: number = TAB_MAX_WIDTH): number {
  return Math.min(Math.max(width, TAB_MIN_WIDTH), TAB_MAX_WIDTH);
}
