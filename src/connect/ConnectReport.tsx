import type { ProvisionReport } from "../../common/agents/connectStatus.js";
import { Chip } from "../components/ui/Chip.js";
import { GuardProofPanel } from "./GuardProofPanel.js";
import { provisionReportSentence, provisionStatusChips } from "./provisionView.js";
import { ReplaceConnectionPanel } from "./ReplaceConnectionPanel.js";

interface Props {
  report: ProvisionReport;
  /** Called with the new report after connections were replaced. */
  onReplaced: (report: ProvisionReport) => void;
}

/** The result of connecting: a summary, the state of each tool, and possible next steps. */
export function ConnectReport({ report, onReplaced }: Props) {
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
      <ReplaceConnectionPanel report={report} onReplaced={onReplaced} />
      <GuardProofPanel report={report} />
    </div>
  );
}
