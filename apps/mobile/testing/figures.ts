import { TestRunner } from 'vitest'

/** One line of the table in which `npm run bench` ends. */
export interface Figure {
  name: string
  value: number
  unit: string
  goal: `${'≤' | '≥'} ${number}`
}

declare module 'vitest' {
  interface TaskMeta {
    figures?: Figure[]
  }
}

/** Called from within a measurement. */
export function reportFigure(figure: Figure): void {
  const test = TestRunner.getCurrentTest()
  if (!test) throw new Error('Figures are reported from within a measurement')
  test.meta.figures = [...(test.meta.figures ?? []), figure]
}

export const median = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN
