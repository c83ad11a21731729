/** Every run begins at this moment, so that a picture shows the same hours and days each time it is taken. */
export const BEGIN = Date.UTC(2026, 9, 29, 5)

/** From now on the whole app lives in that time; it passes as quickly as ever. */
export function beginMockTime(): void {
  const RealDate = Date
  const passed = RealDate.now() - BEGIN
  class MockDate extends RealDate {
    constructor(...parts: unknown[]) {
      super(...((parts.length === 0 ? [MockDate.now()] : parts) as [number]))
    }
    static override now(): number {
      return RealDate.now() - passed
    }
  }
  globalThis.Date = MockDate as DateConstructor
}
