import { expect, onTestFinished, vi } from "vitest";

/**
 * Fails the test unless the console prints exactly these messages, or longer ones that contain them,
 * until it ends. They don't reach the screen, so whatever is printed there is unexpected.
 */
export function expectMessages(...expected: readonly string[]): void {
  const printed: string[] = [];
  const spies = (["info", "log", "warn", "error"] as const).map((level) =>
    vi.spyOn(console, level).mockImplementation((...words) => void printed.push(words.join(" "))),
  );
  onTestFinished(() => {
    for (const spy of spies) spy.mockRestore();
    expect(printed).toEqual(expected.map((part) => expect.stringContaining(part)));
  });
}
