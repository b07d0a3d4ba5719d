export const TASK_TABS = [
  { id: "dashboard", label: "Dashboard" },
  { id: "preview", label: "Preview" },
  { id: "code", label: "Code" },
  { id: "chain", label: "Proof record" },
  { id: "evidence", label: "Evidence" },
] as const;

export type TaskTab = (typeof TASK_TABS)[number]["id"];

/** The assumed width in pixels of a tab that wasn't measured yet. */
const WIDEST = 168;
const GAP = 4;
/** The width of the menu with the remaining tabs. */
const MORE_WIDTH = 84;
/** Tolerates fractions of a pixel, which browsers use for positions. */
const ROUNDING = 1;

/** Decides which tabs fit. The active tab is always visible. */
export function tabFit(fit: {
  /** The measured width of each tab. */
  widths: Readonly<Partial<Record<TaskTab, number>>>;
  available: number;
  active: TaskTab;
}): { visible: TaskTab[]; overflow: TaskTab[] } {
  const { widths, available, active } = fit;
  const ids = TASK_TABS.map(({ id }) => id);
  const widthOf = (id: TaskTab) => widths[id] ?? WIDEST;
  const whole = ids.reduce((sum, id) => sum + widthOf(id) + GAP, -GAP);
  if (whole <= available + ROUNDING) return { visible: ids, overflow: [] };
  const visible = new Set([active]);
  let used = widthOf(active);
  for (const id of ids) {
    const next = used + widthOf(id) + GAP;
    if (visible.has(id) || next > available - MORE_WIDTH) continue;
    visible.add(id);
    used = next;
  }
  return {
    visible: ids.filter((id) => visible.has(id)),
    overflow: ids.filter((id) => !visible.has(id)),
  };
}
