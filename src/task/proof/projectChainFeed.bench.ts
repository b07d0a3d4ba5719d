/*
 * Guards how the cost of building the proof record grows: ten times the messages should take about
 * ten times as long, while quadratic work would take about a hundred times and exceed the limit of
 * 20.
 */
import { benchLimit, medianMs } from "../../../tools/benchLimits.js";
import type { ChatMessage } from "../../project/projectRecord.js";
import { buildProjectChainFeed } from "./projectChainFeed.js";

const chat = Array.from(
  { length: 5000 },
  (_, index): ChatMessage => ({
    id: `m-${index}`,
    role: "operator",
    label: "You",
    body: "A sentence about the work.\n".repeat(20),
  }),
);
const feedOf = (count: number) => () =>
  buildProjectChainFeed({ id: "p-1", title: "Shop", preview: {}, chat: chat.slice(0, count) });

benchLimit("the proof record of 5,000 messages against that of 500", 20, async () => {
  const [large = 0, small = 1] = await medianMs(feedOf(5000), feedOf(500));
  return large / small;
});
