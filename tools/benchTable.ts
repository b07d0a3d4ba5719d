/*
 * Reads the figure that a test left in its metadata and prints it beside its limit. No state is
 * kept between events, so rows follow the order in which results arrive.
 */
import type { Reporter, TestCase, TestModule, TestSuite } from "vitest/node";

/** Prints the measurements as a table, each row as soon as its result is known. */
export default class BenchTable implements Reporter {
  onTestRunStart(): void {
    console.log(row("Measured", "Figure", "Limit"));
  }

  onTestCaseResult(test: TestCase): void {
    const { figure } = test.meta();
    const { state, errors = [] } = test.result();
    const name = nameOf(test);
    if (figure) {
      const { value, limit, unit } = figure;
      // The unrounded value is compared, so 2.004 with a limit of 2 prints as 2.00 and is still
      // marked.
      const mark = value > limit ? "  ABOVE" : "";
      console.log(row(name, value.toFixed(2), `${limit} ${unit}${mark}`));
    } else if (state === "failed") {
      console.log(row(name, "failed", ""));
      for (const { stack, message } of errors) console.error(stack ?? message);
    }
  }

  /**
   * Errors outside a test, such as a failed import, belong to the module and reach no test's
   * result.
   */
  onTestModuleEnd(module: TestModule): void {
    for (const { stack, message } of module.errors()) console.error(stack ?? message);
  }
}

/**
 * Climbs through the suites until the parent is the module: test "b" in suite "a" becomes "a: b".
 */
function nameOf({ name, parent }: TestCase | TestSuite): string {
  return parent.type === "suite" ? `${nameOf(parent)}: ${name}` : name;
}

function row(name: string, figure: string, limit: string): string {
  return `${name.padEnd(96)} ${figure.padStart(9)}   ${limit}`;
}
