/*
 * Flattens the nested suites of a JSON report into one list, picks tests from it by status and
 * turns them into lines, with the errors of a failed test's last unsuccessful attempt.
 */
import { existsSync, readFileSync } from 'node:fs'
import { basename } from 'node:path'
import { stripVTControlCharacters } from 'node:util'

const MAX_ERROR_LINES = 15

const scenariosIn = (suite) => [...(suite.specs ?? []), ...(suite.suites ?? []).flatMap(scenariosIn)]

function errorOf(results) {
  // With retries there are several results; the latest that didn't pass counts, and without one
  // the list of errors is empty.
  const { errors = [] } = results.findLast(({ status }) => status !== 'passed') ?? {}
  return errors.map(({ message, location }) => {
    // Blank lines go before the cut, so the limit counts only lines that say something.
    const lines = stripVTControlCharacters(message ?? 'No reason was given')
      .split('\n')
      .filter((line) => line.trim())
    const place = location ? `at ${basename(location.file)}:${location.line}` : ''
    return [...lines.slice(0, MAX_ERROR_LINES), place].join('\n').trim()
  })
}

/** Lines for the end of a log, from the runner's JSON report: who needed another try, then who failed, then why. */
export function summarizeScenarios(report) {
  // A run that ended before writing its report adds no lines.
  if (!existsSync(report)) return []
  const scenarios = scenariosIn(JSON.parse(readFileSync(report, 'utf8')))
  const withStatus = (wanted) =>
    scenarios.flatMap(({ file, line, title, tests }) =>
      tests
        .filter(({ status }) => status === wanted)
        .map(({ results }) => ({ name: `${basename(file)}:${line} ${title}`, errors: errorOf(results) })),
    )
  const failed = withStatus('unexpected')
  return [
    ...withStatus('flaky').map(({ name }) => `Passed at another try: ${name}`),
    ...failed.map(({ name }) => `Failed: ${name}`),
    ...failed.map(({ name, errors }) => `\n${name}\n${errors.join('\n')}`),
  ]
}
