/** Runs work one after the other in the order of its calls. A failure reaches its own caller and never stops the next. */
export function createSerialQueue(): <Result>(work: () => Result | Promise<Result>) => Promise<Result> {
  let tail: Promise<unknown> = Promise.resolve()
  return (work) => {
    const result = tail.then(work)
    tail = result.catch(() => undefined)
    return result
  }
}
