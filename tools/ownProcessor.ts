/**
 * Keeps each test worker, and the programs that it starts, on one processor. All processors are
 * busy with tests anyway, and on virtual machines a program starts up to twice as fast if no other
 * processor has to hear of its memory.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";

const isLinux = process.platform === "linux";

/** The processors that this process may use, as Linux writes them: "0-3,6". */
function usable(): string {
  const status = isLinux ? readFileSync("/proc/self/status", "utf8") : "";
  return /^Cpus_allowed_list:\s*(\S+)/m.exec(status)?.[1] ?? "0";
}

function numbersIn(list: string): number[] {
  return list.split(",").flatMap((range) => {
    const [first = 0, last = first] = range.split("-").map(Number);
    return Array.from({ length: last - first + 1 }, (_, at) => first + at);
  });
}

// The variable also tells that another test file has already moved this worker.
if (isLinux && !process.env.TEST_PROCESSORS) {
  process.env.TEST_PROCESSORS = usable();
  const numbers = numbersIn(process.env.TEST_PROCESSORS);
  // All workers of a run have the same parent. Two runs beside each other rarely begin at the same
  // processor, as they would if only the worker's number counted.
  const own = numbers[(process.ppid + Number(process.env.VITEST_POOL_ID)) % numbers.length];
  execFileSync("taskset", ["-acp", `${own}`, `${process.pid}`], { stdio: "ignore" });
}

export const allProcessors = process.env.TEST_PROCESSORS ?? "0";
export const ownProcessor = usable();
