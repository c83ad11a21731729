/** Runs the work alone in all windows of the browser. Pages that did not come over a safe connection have no locks. */
export const exclusively = <Result>(name: string, work: () => Promise<Result>): Promise<Result> =>
  'locks' in navigator ? (navigator.locks.request(name, work) as Promise<Result>) : work()
