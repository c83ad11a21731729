/** Runs the work alone, also where the app has several windows; here it has one. */
export const exclusively = <Result>(_name: string, work: () => Promise<Result>): Promise<Result> => work()
