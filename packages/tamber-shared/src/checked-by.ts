/** For work that may outlive what it was started for: its result, unless `check` throws once it is there. */
export const checkedBy =
  (check: () => void) =>
  async <Result>(work: Promise<Result>): Promise<Result> => {
    const result = await work
    check()
    return result
  }
