import type { Reporter, TestCase, TestModule } from 'vitest/node'
import type { Figure } from './figures'

const rounded = (value: number) => (Math.abs(value) < 100 ? Number(value.toFixed(2)) : Math.round(value))

export function isMet({ value, goal }: Figure): boolean {
  const limit = Number(goal.slice(2))
  return goal.startsWith('≤') ? value <= limit : value >= limit
}

function lineOf(figure: Figure): string[] {
  const { name, value, unit, goal } = figure
  return [name, `${rounded(value)} ${unit}`, `${goal} ${unit}`, isMet(figure) ? 'met' : 'MISSED']
}

/** A measurement that broke off must not look like one that has nothing to say. */
const linesOf = (test: TestCase): string[][] => [
  ...(test.meta().figures ?? []).map(lineOf),
  ...(test.result().state === 'failed' ? [[test.fullName, 'failed', '', 'MISSED']] : []),
]

/** All figures of a run beside their goals, as its last words. */
export class FigureTable implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const lines = modules.flatMap((module) => [...module.children.allTests()].flatMap(linesOf))
    if (lines.length === 0) return
    const table = [['Figure', 'Measured', 'Goal', ''], ...lines]
    const widths = [0, 1, 2].map((column) => Math.max(...table.map((line) => line[column]?.length ?? 0)))
    const rows = table.map((line) => line.map((cell, column) => cell.padEnd(widths[column] ?? 0)).join('   '))
    console.log(`\n${rows.map((row) => row.trimEnd()).join('\n')}\n`)
  }
}
