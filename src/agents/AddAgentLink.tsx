import { PageLink } from "../components/ui/PageLink.js";
import { ADD_AGENT } from "./customAgent.js";

/** Leads to the form for an agent that Ostrand doesn't know. */
export function AddAgentLink({ onLeave }: { onLeave?: () => void }) {
  return (
    <p className="hint">
      Not listed?{" "}
      <PageLink to="/agents" state={{ declareAgent: "" }} onClick={onLeave}>
        {ADD_AGENT}
      </PageLink>
    </p>
  );
}
