/**
 * Lets the test's fake time pass as on a computer that sleeps: each timer that is due meanwhile
 * fires once, when it wakes up.
 */
export function sleepFor(ms: number): void {
  Reflect.get(setTimeout, "clock").jump(ms);
}
