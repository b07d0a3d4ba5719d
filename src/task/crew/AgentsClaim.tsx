import { Chip } from "../../components/ui/Chip.js";
import { Quote } from "../../components/ui/Quote.js";

/** Shows what an agent says about its own work. */
export function AgentsClaim({ children }: { children: string }) {
  return (
    <div className="stack">
      <Quote claim className="as-written">
        {children}
      </Quote>
      <Chip tone="claim">unverified</Chip>
    </div>
  );
}
