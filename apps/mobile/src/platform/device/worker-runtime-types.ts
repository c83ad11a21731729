export interface WorkerRuntime {
  /** The function begins with the "worklet" directive, and so does everything that it calls. */
  run<Args extends unknown[], Result>(worklet: (...args: Args) => Result, ...args: Args): Promise<Result>
}
