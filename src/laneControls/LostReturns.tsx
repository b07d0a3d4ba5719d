import type { LostReturn } from "../lanes/lostReturns.js";

/** Tells of returns that don't count, which nothing else on the page would show. */
export function LostReturns({ returns }: { returns: readonly LostReturn[] }) {
  return returns.map(({ text }) => (
    <p key={text} className="pending">
      {text}
    </p>
  ));
}
