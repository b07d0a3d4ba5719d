/** Says where a fact about a task comes from. The first match is used. */
const PROVENANCES: readonly (readonly [fits: (key: string) => boolean, words: string])[] = [
  [(key) => key === "packet:proposal" || key === "chain:signal", "the agent's own words"],
  [(key) => key.startsWith("packet:"), "your request"],
  [(key) => key === "chain:verify", "re-checked against the record"],
  [(key) => key === "machine:liveness", "seen on this computer"],
  [(key) => key.startsWith("machine:"), "measured"],
  [(key) => key.startsWith("chain:"), "on the record"],
];

export function provenanceLabel(key: string): string {
  return PROVENANCES.find(([fits]) => fits(key))?.[1] ?? key;
}
