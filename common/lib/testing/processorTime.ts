/**
 * Starts to measure how long this process computes, in milliseconds. On a busy computer, a clock
 * would also count the time that other programs get.
 */
export function measureProcessorTime(): () => number {
  const start = process.cpuUsage();
  return () => {
    const { user, system } = process.cpuUsage(start);
    return (user + system) / 1000;
  };
}
