/** The milliseconds of its own that the work takes. Unlike the clock, they don't count what else the machine does. */
export function processorTimeOf(work: () => unknown): number {
  const before = process.cpuUsage()
  work()
  return process.cpuUsage(before).user / 1_000
}
