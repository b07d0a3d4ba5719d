/*
 * Compares the time to build and group the cards of 2,000 tasks with that of 200, as a ratio, so
 * that the result depends less on the speed of the computer.
 */
import { benchLimit, medianMs } from "../../tools/benchLimits.js";
import { ledgerRowOf } from "../lanes/testing/ledgerRows.js";
import { buildJobCards, groupJobCards } from "./jobCards.js";

const STATES = ["READY", "IN_PROGRESS", "RETURNED", "AUDITED", "DEFERRED"] as const;
const rows = Array.from({ length: 2000 }, (_, index) =>
  ledgerRowOf(`TASK-${index}`, { state: STATES[index % STATES.length] ?? "READY" }),
);
/**
 * The highest task named is TASK-147, so both the small and the large run hold a row for every
 * project.
 */
const projects = Array.from({ length: 50 }, (_, index) => ({
  id: `project-${index}`,
  title: `Project ${index}`,
  crewStatus: [{ id: "codex", status: "sent" as const, taskId: `TASK-${index * 3}` }],
}));
const cardsOf = (count: number) => async () =>
  groupJobCards(buildJobCards(projects, rows.slice(0, count)));

benchLimit("the cards of 2,000 tasks against those of 200", 20, async () => {
  const [largeMs = 0, smallMs = 0] = await medianMs(cardsOf(2000), cardsOf(200));
  return largeMs / smallMs;
});
