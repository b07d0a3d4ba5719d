/**
 * Keeps each test worker, and the programs that it starts, on one processor. All processors are
 * busy with tests anyway, and on virtual machines a program starts up to twice as fast if no other
 * processor has to hear of its memory.
 */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";

/** The processors that this process may use. Linux writes them as in "0-3,6". */
function usableProcessors(): number[] {
  if (process.platform !== "linux") return [];
  const status = readFileSync("/proc/self/status", "utf8");
  const list = /^Cpus_allowed_list:\s*(\S+)/m.exec(status)?.[1] ?? "0";
  return list.split(",").flatMap((range) => {
    const [first = 0, last = first] = range.split("-").map(Number);
    return Array.from({ length: last - first + 1 }, (_, at) => first + at);
  });
}

const usable = usableProcessors();
// With only one, another test file may have moved this worker already.
if (usable.length > 1) {
  // All workers of a run have the same parent. Two runs beside each other rarely begin at the same
  // processor, as they would if only the worker's number counted.
  const own = usable[(process.ppid + Number(process.env.VITEST_POOL_ID)) % usable.length];
  execFileSync("taskset", ["-acp", `${own}`, `${process.pid}`], { stdio: "ignore" });
}
