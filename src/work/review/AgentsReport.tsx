/*
 * Shows an agent's own account of its work, marked as unverified. The hook useAgentsReport
 * collects the newest return, the text of its report and the words from the run, and AgentsReport
 * takes that result as its props. AcceptedReport joins the two and renders nothing without a
 * return. Long texts are cut, with the whole text behind a Disclosure.
 */
import { displayText } from "../../../common/lib/displayText.js";
import { nameOnBoard } from "../../agents/agentNames.js";
import { newestAgentReturn } from "../../board/agentReturn.js";
import type { PacketRecord } from "../../board/packetRecord.js";
import { Block } from "../../components/ui/Block.js";
import { Chip } from "../../components/ui/Chip.js";
import { Disclosure } from "../../components/ui/Disclosure.js";
import { LongText } from "../../components/ui/LongText.js";
import { Quote } from "../../components/ui/Quote.js";
import { signalReportQuote } from "../../drift/reportText.js";
import { latestLaneReturn } from "../../lanes/laneRecords.js";
import type { ReturnedLane } from "../../lanes/useLaneDiff.js";
import { laneVerifyRecord } from "../../lanes/verifyState.js";
import { timeAgo } from "../../lib/times.js";
import { useNow } from "../../lib/useNow.js";
import type { ProjectRecord } from "../../project/projectRecord.js";
import { useSaidWords, wordsInTask } from "./saidWords.js";
import { useReturnReport } from "./useReturnReport.js";

interface Question {
  lane: ReturnedLane;
  packet: PacketRecord;
  project: ProjectRecord | undefined;
}

/**
 * The newest return of a lane, and the report file that it names or, without one, what its agent
 * said in its run.
 */
export function useAgentsReport({ lane, packet, project }: Question) {
  const { ops, taskId, agentId } = lane;
  const copy = agentId && laneVerifyRecord(ops, taskId, agentId).pin?.workspacePath;
  const onRecord = ops && agentId ? latestLaneReturn(ops, taskId, agentId) : undefined;
  const returned = newestAgentReturn(packet, onRecord);
  // The file is looked for under the workspace that the verify record names, or else under the
  // project's source. An empty copy also falls through to the project.
  const file = useReturnReport({
    lane,
    reportPath: returned?.signal.report ?? null,
    sourceRoot: copy || (project?.source?.target ?? null),
  });
  // As a hook, this has to run on every render, even if a report makes its words unnecessary.
  const said = useSaidWords(lane);
  // The return may name the task's own packet as its report. Then wordsInTask picks the text from
  // the packet's markdown, and the file's body is not used.
  const isTask = file.path === packet.filePath;
  const report = isTask ? wordsInTask(packet.rawMarkdown) : (file.body?.trim() ?? "");
  // A report that is blank after trimming counts as none, so the words from the run take its
  // place. At most one of the two texts is filled.
  return { returned, file, report, said: report ? "" : said };
}

interface Props extends ReturnType<typeof useAgentsReport> {
  ops: ReturnedLane["ops"];
}

export function AgentsReport({ returned, file, report, said, ops }: Props) {
  const now = useNow();
  // The quote decides what the block shows: if it is null, the report and the words from the run
  // stay out as well.
  const quote = signalReportQuote(returned?.signal ?? null);
  return (
    <Block
      heading="The agent’s report"
      title="the agent's own words, quoted from its return signal (chain:signal) — never paraphrased, and not verified by being here"
    >
      {quote ? (
        <>
          <Chip tone="claim">agent’s own words · unverified</Chip>
          <AgentsWords text={quote.quote} />
          {report && <ReportText text={report} />}
          {said && <SaidText text={said} />}
          <p className="hint">
            {[
              quote.agent && nameOnBoard(quote.agent, ops?.agents),
              quote.state?.replaceAll("_", " ").toLowerCase(),
              quote.at && timeAgo(quote.at, now),
              REPORT_FILE_NOTES[file.status],
              returned?.isFromRecord && "this return lists no files",
            ]
              .filter(Boolean)
              .join(" · ")}
          </p>
        </>
      ) : (
        <p>No return has landed on the record yet.</p>
      )}
    </Block>
  );
}

/** For work that was accepted: its report may be all that the operator asked for. */
export function AcceptedReport(question: Question) {
  const report = useAgentsReport(question);
  return report.returned && <AgentsReport {...report} ops={question.lane.ops} />;
}

/**
 * Only the beginning of a long report is shown, so that the changes and checks below it stay in
 * reach.
 */
const SHOWN_WORDS = 1200;

/**
 * The limit counts characters, despite its name: a text of 1,200 is shown whole, one of 1,201 is
 * cut and gets the Disclosure.
 */
function AgentsWords({ text }: { text: string }) {
  if (text.length <= SHOWN_WORDS) return <Quote claim>“{text}”</Quote>;
  return (
    <>
      <Quote claim>“{text.slice(0, SHOWN_WORDS).trimEnd()}…”</Quote>
      <Disclosure summary="All of the agent’s words">
        <Quote claim>“{text}”</Quote>
      </Disclosure>
    </>
  );
}

/**
 * The pattern matches stretches without a newline, so displayText gets one line at a time and the
 * line breaks, empty lines included, stay in place.
 */
const linesOf = (text: string) => text.replace(/[^\n]+/g, displayText);

/** The text of the report file, with its line breaks. */
function ReportText({ text }: { text: string }) {
  const shown = linesOf(text);
  if (shown.length <= SHOWN_WORDS) return <LongText text={shown} />;
  return (
    <>
      <LongText text={`${shown.slice(0, SHOWN_WORDS).trimEnd()}…`} />
      <Disclosure summary="All of the report">
        <LongText text={shown} />
      </Disclosure>
    </>
  );
}

/** An agent's last words say most. */
function SaidText({ text }: { text: string }) {
  const shown = linesOf(text);
  if (shown.length <= SHOWN_WORDS) {
    return (
      <>
        <p className="hint">It also said:</p>
        <LongText text={shown} />
      </>
    );
  }
  // The cut can fall inside a line, so what is shown starts after the first newline. If there is
  // none, indexOf gives -1, the slice starts at 0 and all 1,200 characters stay.
  const end = shown.slice(-SHOWN_WORDS);
  return (
    <>
      <p className="hint">Last, it said:</p>
      <LongText text={`…\n${end.slice(end.indexOf("\n") + 1)}`} />
      <Disclosure summary="All that it said">
        <LongText text={shown} />
      </Disclosure>
    </>
  );
}

/**
 * The empty words for none are filtered out of the hint, so they leave no stray separator.
 */
const REPORT_FILE_NOTES = {
  read: "report file read",
  unreadable: "report file could not be read",
  none: "",
} as const;
