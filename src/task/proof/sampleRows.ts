/*
 * Turns the valid parts of a sample's preview into rows that can be linked after its conversation.
 * `rowsOf` collects them in a fixed order, from findings and takes through maintenance events to
 * evidence artifacts, and gives each its id and words. `sampleRows` then adds the fields that all
 * rows share and the text to be hashed. As each hash also covers the entry before it, a change of
 * order, id or body here changes the later hashes too.
 */
import type { ProjectRecord } from "../../project/projectRecord.js";
import type { UnlinkedRow } from "../../record/chainRecordRow.js";
import { chatAgentId } from "./chatAgentId.js";
import { type SampleTake, samplePreviewOf } from "./sampleData.js";

type Sample = Pick<ProjectRecord, "id" | "title" | "preview">;

interface SampleRow {
  id: string;
  text: string;
  body: string;
  /**
   * Left out, it means "audit".
   */
  type?: "audit" | "signal";
  agent?: string;
  score?: number;
}

/** The rows for a sample project's invented work. `before` is the number of rows above them. */
export function sampleRows(project: Sample, before: number): UnlinkedRow[] {
  return rowsOf(project, before).map(
    ({ id, text, body, type = "audit", agent, score }): UnlinkedRow => {
      // A name that `chatAgentId` doesn't know, such as "Gemini", leaves the row without an
      // `agent`; the name still stands in the row's own words.
      const agentId = chatAgentId(agent ?? "");
      return {
        row: {
          id,
          type,
          missionTag: project.title,
          time: "—",
          at: "",
          text,
          verified: false,
          body,
          ...(agentId && { agent: agentId }),
          ...(score !== undefined && { tolvenaScore: score }),
        },
        // The hash covers this JSON text, so the order of the properties must not change.
        hashText: JSON.stringify({
          type: "event",
          projectId: project.id,
          eventId: id,
          kind: type,
          payload: body,
        }),
      };
    },
  );
}

function rowsOf(project: Sample, before: number): SampleRow[] {
  const { audit, broadcast, maintain, evidence } = samplePreviewOf(project);
  // `idEnd` keeps an agent's take on a finding apart from its broadcast take: "-a.ts:1" gives
  // "cr-take-p-1-claude code-a.ts:1", where a broadcast take ends after the agent.
  const take = ({ agent, stance, body }: SampleTake, about: string, idEnd = ""): SampleRow => ({
    id: `cr-take-${project.id}-${agent.toLowerCase()}${idEnd}`,
    text: `${agent} · ${stance} ${about}`,
    body,
    agent,
  });
  // The score goes into the body with two decimals, 0.5 as "0.50", and so into the hashed text.
  // The row's own score field keeps the full number but isn't hashed.
  const rows: SampleRow[] = [
    ...(audit?.findings ?? []).map(({ severity, title, ref, agent, score }) => ({
      id: `cr-finding-${project.id}-${idPart(ref)}`,
      text: `${severity} · ${title}`,
      body: [
        `${severity} · ${title}`,
        `Reference: ${ref}`,
        `Agent: ${agent}`,
        `Score: ${score.toFixed(2)}`,
      ].join("\n"),
      agent,
      score,
    })),
    ...(audit?.disagreement?.takes ?? []).map((each) => {
      // Takes exist only within a disagreement, so the fallback is there for the type checker,
      // which doesn't carry that knowledge into the callback.
      const ref = audit?.disagreement?.findingRef ?? "";
      return take(each, `on ${ref}`, `-${ref}`);
    }),
    ...(broadcast?.takes ?? []).map((each) => ({
      ...take(each, `(${each.latency})`),
      ...(each.tolvenDims && { score: each.tolvenDims.alignment }),
    })),
  ];
  // Counts all rows above the events, so that two events with the same `at` get different ids.
  // With no messages, one finding and one take it is 2, and the events end in "-2", "-3" and so
  // on. A new message moves these numbers, and with them the ids and hashes of the events.
  const position = before + rows.length;
  return [
    ...rows,
    ...(maintain?.recentEvents ?? []).map(
      ({ at, severity, title, detail }, index): SampleRow => ({
        id: `cr-event-${project.id}-${idPart(at)}-${position + index}`,
        text: `${title} · ${at}`,
        body: detail,
        ...(severity !== "alert" && { type: "signal" }),
      }),
    ),
    ...(evidence?.artifacts ?? []).map(({ name, bytes, kind }) => ({
      id: `cr-artifact-${project.id}-${idPart(name)}`,
      text: `Evidence artifact · ${name}`,
      body: `${name}\n${bytes} · ${kind}`,
    })),
  ];
}

/**
 * A whole run of other characters becomes one underscore: "a.ts:1" gives "a_ts_1".
 */
function idPart(text: string): string {
  return text.replace(/\W+/g, "_");
}
