/*
 * Shows a `ProvisionReport` from top to bottom: one sentence for the whole, a chip for each tool,
 * a paragraph for each problem, then the panels for replacing connections and for the guard proof.
 * It keeps no state. A replacement hands its new report to the caller through `onReplaced`, and
 * the display changes when that comes back as `report`.
 */
import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import { Chip } from "../components/ui/Chip.js";
import { Measured } from "../components/ui/Measured.js";
import { CONNECT_AGENTS } from "./antivirusAdvice.js";
import { GuardProofPanel } from "./GuardProofPanel.js";
import {
  provisionProblems,
  provisionReportSentence,
  provisionStatusChips,
} from "./provisionView.js";
import { ReplaceConnectionPanel } from "./ReplaceConnectionPanel.js";

interface Props {
  report: ProvisionReport;
  /** Called with the new report after connections were replaced. */
  onReplaced: (report: ProvisionReport) => void;
}

/** The result of connecting: a summary, the state of each tool, and possible next steps. */
export function ConnectReport({ report, onReplaced }: Props) {
  // The advice to mend the file depends on the words "not valid JSON" in `why`. If that wording
  // changes where it is written, the advice disappears without an error. `agent` is the key in
  // both lists, so it must be unique in each.
  return (
    <div className="stack">
      <p role="status" className={report.ok ? "verified" : undefined}>
        {provisionReportSentence(report)}
      </p>
      {report.perAgent.length > 0 && (
        <div className="line">
          {provisionStatusChips(report).map(({ agent, label, title, statusLabel, tone }) => (
            <Chip key={agent} tone={tone} title={title}>
              {label}: {statusLabel}
            </Chip>
          ))}
        </div>
      )}
      {provisionProblems(report).map(({ agent, label, why }) => (
        <p key={agent}>
          {label}: <Measured>{why}</Measured>
          {why.includes("not valid JSON") && `. Mend the file, then press ${CONNECT_AGENTS}.`}
        </p>
      ))}
      <ReplaceConnectionPanel report={report} onReplaced={onReplaced} />
      <GuardProofPanel report={report} />
    </div>
  );
}
