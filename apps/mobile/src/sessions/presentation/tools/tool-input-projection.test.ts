import { expect, test } from 'vitest'
import { fetchMobileToolInputDetail, projectLargeSettledToolInputs } from './tool-input-projection'
import { isLargerThan } from './tool-input-size'

const use = (toolName: string, input: unknown, more = {}) => ({
  ...{ id: 'm1', role: 'tool_use', toolUseId: 'u1', createdAt: '' },
  content: { toolUseId: 'u1', toolName, input },
  ...more,
})
const result = { id: 'm2', role: 'tool_result', toolUseId: 'u1', content: 'ok', createdAt: '' }
/**
 * The 40,000 letters put this above the threshold of 32,768 bytes.
 */
const large = { path: 'a', script: 'x'.repeat(40_000) }

test('the size is that of the JSON text, which is never built', () => {
  // Covers what makes JSON length differ from string length: escapes, characters of several bytes,
  // half a surrogate pair, NaN written as null, and an undefined member that is left out.
  const values = [
    { a: ['"\n\u0001é漢😀\ud800', null, true, false, 1.5, Number.NaN], b: { c: undefined, d: {} } },
    [[], [1, 2], {}],
    'é\n',
  ]
  for (const value of values) {
    // A bare string is measured without quotes or escapes, unlike one inside an object. The limit
    // itself is not yet larger, hence the checks at one byte less and at the exact size.
    const bytes = new TextEncoder().encode(typeof value === 'string' ? value : JSON.stringify(value)).length
    expect([isLargerThan(value, bytes - 1), isLargerThan(value, bytes)]).toEqual([true, false])
  }
  const cycle: Record<string, unknown> = {}
  // JSON.stringify would throw on this cycle; the size check has to end and answer false.
  cycle.self = cycle
  expect([isLargerThan(cycle, 100_000), isLargerThan({ at: new Date() }, 100)]).toEqual([false, false])
})

test('a large input goes once its call has a result, and comes back on demand', async () => {
  const row = use('custom', large)
  // The same row is passed again with its result just below, so this first look must not settle
  // the matter for good.
  expect(projectLargeSettledToolInputs([row])).toEqual([row])
  const [projected] = projectLargeSettledToolInputs([row, result])
  expect(projected).toMatchObject({
    content: { input: null, toolName: 'custom', mobilePayloadProjected: true },
    mobileToolInputProjection: { summary: 'custom()', toolUseMessageId: 'm1', version: 1 },
  })
  const projection = (projected as unknown as { mobileToolInputProjection: never }).mobileToolInputProjection
  const detail = await fetchMobileToolInputDetail(projection, async () => [row])
  expect(JSON.parse(detail.body)).toEqual(large)
  // Three answers that cannot serve: no row, a row of another call, and a row whose content was
  // cut short.
  const others = [[], [{ ...row, toolUseId: 'u2' }], [{ ...row, agentMeta: { remoteContentTruncated: true } }]]
  for (const rows of others)
    await expect(fetchMobileToolInputDetail(projection, async () => rows)).rejects.toThrow('tool input is unavailable')
})

test.each([
  ['Write', { file_path: 'a', content: large.script }],
  ['AskUserQuestion', large],
  ['TodoWrite', large],
  ['collab:spawn', large],
  ['mcp__team__send_to_worker', large],
])('%s keeps its input', (toolName, input) => {
  const row = use(toolName, input)
  // Compares identity: an exempt row is returned itself, not as a copy.
  expect(projectLargeSettledToolInputs([row, result])[0]).toBe(row)
})

test('a plugin call keeps what names the plugin', () => {
  // A null namespace and a boolean must survive, while the large script goes.
  const input = { ...large, wisp_id: 'w', namespace: null, tool: 't'.repeat(300), grant_only: true }
  const [row] = projectLargeSettledToolInputs([use('mcp__x__wisp_call', input), result])
  expect(row?.content).toMatchObject({ input: { wisp_id: 'w', namespace: null, grant_only: true } })
})
