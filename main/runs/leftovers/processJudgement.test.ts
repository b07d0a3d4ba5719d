/*
 * Checks which class a process gets and for what reasons. Each case describes a small process
 * table, and `judge` returns the class of process 50 with its protection or evidence as one line
 * of text. A last test covers which of two records for the same process is kept.
 */
import { expect, test } from "vitest";
import type { ProcessSample } from "../../../common/runs/leftovers.js";
import { mergeOwnChildren, type OwnChild } from "./ownChildren.js";
import { classifyProcesses } from "./processJudgement.js";

/**
 * A fixed time makes ages exact, so cases can lie right on a limit.
 */
const NOW = Date.parse("2026-12-21T20:00:00.000Z");
const MINUTE = 60_000;
/**
 * `at(60)` is 19:00, one hour before NOW. Larger numbers lie further in the past.
 */
const at = (minutesAgo: number) => new Date(NOW - minutesAgo * MINUTE).toISOString();

/**
 * By default a process has a parent in the table, an hour of age, some CPU time and open handles,
 * so it shows no sign of being abandoned.
 */
function sample(pid: number, changes: Partial<ProcessSample> = {}): ProcessSample {
  return {
    pid,
    ppid: 1,
    name: `p${pid}`,
    startedAt: at(60),
    cpuSeconds: 5,
    handles: 10,
    rssBytes: 1000,
    commandLine: null,
    ...changes,
  };
}

const agentLine = 'C:\\agent.exe -p "go on"';

/**
 * By default the application that started the run is gone and there is no start mark, so the start
 * time and command line have to prove the process.
 */
function recorded(pid: number, changes: Partial<OwnChild> = {}): OwnChild {
  return {
    pid,
    runId: "run-1",
    ownerPid: 900,
    recordedAt: at(60),
    tempDir: "/tmp/x",
    ownerLives: false,
    proof: null,
    launch: { file: "C:\\agent.exe", args: ["-p", "go on"], commandLine: agentLine },
    ...changes,
  };
}

interface Table {
  samples: ProcessSample[];
  own?: OwnChild[];
}

/** The class of process 50 in this table, with the reasons. */
function judge({ samples, own = [] }: Table): string {
  // Process 1 is the default parent and 77 is the judging process. Cases use 49 as a parent that
  // doesn't exist, and 70 exists only where a case adds it.
  const table = [sample(1, { name: "init", ppid: 0 }), sample(77, { ppid: 70 }), ...samples];
  const context = { selfPid: 77, ownChildren: own, now: NOW };
  const judged = classifyProcesses({ samples: table }, context).find(({ pid }) => pid === 50);
  // A protection is shown instead of evidence. Without either, the joined text is empty and `trim`
  // removes the space after the class.
  const why = judged?.protectedBy ?? judged?.evidence.map(({ kind }) => kind).join(" ");
  return `${judged?.class} ${why}`.trim();
}

const proven = "recorded-child command-line-matched owner-instance-gone";
/**
 * With a proof present, start time and command line aren't compared, so the matching case needs no
 * command line. The detail is empty because only the kind is shown.
 */
const marked: OwnChild["proof"] = [{ kind: "start-mark-matched", detail: "" }];
/**
 * The added spaces and capitals show that the comparison ignores both.
 */
const matching = sample(50, { commandLine: ` ${agentLine.toUpperCase()} ` });

// Several cases sit at a limit. Six hours and 0.01 s of CPU time still count as idle, but 0.02 s
// doesn't. A start 6 minutes before the record exceeds the 5 allowed, and one 66 seconds after it
// exceeds the 60 allowed. In the ancestor case, 50 and 70 are each other's parent, so the search
// must also end on a loop.
test.each<[string, Table, string]>([
  ["a busy stranger", { samples: [sample(50)] }, "foreign-active"],
  ["an orphan", { samples: [sample(50, { ppid: 49 })] }, "foreign-orphan parent-gone"],
  [
    "idle for exactly six hours",
    { samples: [sample(50, { cpuSeconds: 0.01, handles: 0, startedAt: at(360) })] },
    "foreign-orphan no-cpu-since-start idle-handles",
  ],
  [
    "nearly idle",
    { samples: [sample(50, { cpuSeconds: 0.02, startedAt: at(360) })] },
    "foreign-active",
  ],
  [
    "an unreadable one, although its parent is gone",
    { samples: [sample(50, { ppid: 49, startedAt: null, cpuSeconds: null })] },
    "insufficient-evidence evidence-unreadable",
  ],
  [
    "a parent of this process",
    { samples: [sample(70, { ppid: 50 }), sample(50, { ppid: 70 })] },
    "protected ancestor-of-self",
  ],
  [
    "a system process in any letter case",
    { samples: [sample(50, { name: "SvcHost", ppid: 49 })] },
    "protected system-critical",
  ],
  [
    "an orphan with a child of the same second",
    { samples: [sample(50, { ppid: 49 }), sample(51, { ppid: 50 })] },
    "protected has-live-children",
  ],
  [
    "an orphan whose child is older than it",
    { samples: [sample(50, { ppid: 49 }), sample(51, { ppid: 50, startedAt: at(61) })] },
    "foreign-orphan parent-gone",
  ],
  [
    "the companion's tool server",
    {
      samples: [sample(50, { ppid: 49, commandLine: "python -m Tavrin.MCP" })],
    },
    "protected mcp-rail",
  ],
  [
    "a leftover run with children, proven by its command line",
    { samples: [matching, sample(51, { ppid: 50 })], own: [recorded(50)] },
    `corvane-orphan ${proven} live-children`,
  ],
  [
    "the same while its application runs",
    { samples: [matching], own: [recorded(50, { ownerLives: true })] },
    "protected live-corvane-child",
  ],
  [
    "another command line under the recorded id",
    { samples: [sample(50, { commandLine: "C:\\x.exe" })], own: [recorded(50)] },
    "foreign-active",
  ],
  [
    "no recorded command line",
    { samples: [matching], own: [recorded(50, { launch: null })] },
    "foreign-active",
  ],
  [
    "a leftover run with children, proven by its start mark",
    { samples: [sample(50), sample(51, { ppid: 50 })], own: [recorded(50, { proof: marked })] },
    "corvane-orphan start-mark-matched owner-instance-gone live-children",
  ],
  [
    "a process that began too long before the record",
    { samples: [{ ...matching, startedAt: at(66) }], own: [recorded(50)] },
    "foreign-active",
  ],
  [
    "a process that got the id after the record",
    { samples: [{ ...matching, startedAt: at(58.9) }], own: [recorded(50)] },
    "foreign-active",
  ],
])("%s", (_, table, verdict) => expect(judge(table)).toBe(verdict));

test("of two records for one process the later one counts, and the first when they are equal", () => {
  const [first, equal, later] = [
    recorded(50, { runId: "first" }),
    recorded(50, { runId: "equal" }),
    recorded(50, { runId: "later", recordedAt: at(59) }),
  ];
  expect(mergeOwnChildren([first], [equal])).toEqual([first]);
  // The equal record comes last here but is a minute older than the one then held, so position
  // alone doesn't decide.
  expect(mergeOwnChildren([first], [later, equal])).toEqual([later]);
});
