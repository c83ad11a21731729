import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { projectLargeSettledToolInputs } from '../../presentation/tools/tool-input-projection'
import { summarizeToolRowPresentation } from '../../presentation/tools/tool-row'
import { summarizeToolGroupPresentation } from '../../presentation/work/panel-headers'
import { getMobileAutoResumePresentation } from '../errors/auto-resume'
import { buildMobileMessageRenderItems } from '../items/mobile-render-items'
import type { MessageRenderItem } from '../items/render-items'
import { realLookingRows } from '../real-looking-rows'
import { projectMobileWorkActivities } from '../work/mobile-work-activities'
import { collectCompanionPluginInvocations } from '../work/plugin-invocations'
import { collectMobileMessageAttachmentPayloads, collectMobileMessageGalleryImages } from './gallery-images'
import { mobileSessionMessageDisplayText, sentSessionMessageChipLabel } from './message-display-text'

/** Everything that a screen computes of a conversation. */
function openSession(rows: readonly MessageRow[]): MessageRenderItem[] {
  const kept = projectLargeSettledToolInputs(rows)
  const items = buildMobileMessageRenderItems(kept, { isSessionStreaming: true, sessionSource: 'bot' })
  collectMobileMessageGalleryImages(items, { workdir: '/w' })
  collectCompanionPluginInvocations(rows)
  projectMobileWorkActivities(items, true)
  for (const item of items) {
    collectMobileMessageAttachmentPayloads(item)
    if (item.type === 'message') getMobileAutoResumePresentation(item.message.systemCardData)
    if (item.type !== 'tool_group') continue
    summarizeToolGroupPresentation(item)
    for (const tool of item.tools) summarizeToolRowPresentation(tool)
  }
  for (const row of rows) sentSessionMessageChipLabel(mobileSessionMessageDisplayText(row) ?? '')
  return items
}

const HOSTILE: readonly unknown[] = [
  ...[null, undefined, '', ' ', 0, -1, 1.7e18, Number.NaN, Number.POSITIVE_INFINITY, true, [], {}, [null], [[]]],
  ...[
    '__proto__',
    'constructor',
    '\ud800',
    '{"',
    '[object Object]',
    '2026-99-99',
    'zqt-file://%',
    `![](${'a'.repeat(99)}`,
  ],
  ...[{ length: 5 }, { toString: 1 }, JSON.parse('{"__proto__":{"text":1},"constructor":null,"type":"text"}')],
]

/** The same sequence of choices for a seed, so that a failure can be met again. */
function chooser(seed: number) {
  let state = seed
  return (count: number) => {
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0
    return Math.floor((state / 2 ** 32) * count)
  }
}

/** A copy with one member, at any depth, replaced, cut short, removed or renamed. */
function damaged(value: unknown, choose: (count: number) => number): unknown {
  if (typeof value === 'string' && choose(2) === 0) {
    if (value.startsWith('{') && choose(2) === 0) return JSON.stringify(damaged(JSON.parse(value), choose))
    return value.slice(0, choose(value.length + 1))
  }
  if (typeof value !== 'object' || value === null || choose(6) === 0) return HOSTILE[choose(HOSTILE.length)]
  const names = Object.keys(value)
  const name = names[choose(names.length)]
  if (name === undefined) return HOSTILE[choose(HOSTILE.length)]
  if (Array.isArray(value)) return value.with(Number(name), damaged(value[Number(name)], choose))
  const { [name]: member, ...rest } = value as Record<string, unknown>
  const way = choose(8)
  if (way === 0) return rest
  if (way === 1) return { ...rest, [['__proto__', 'constructor', 'toString'][choose(3)] as string]: member }
  return { ...rest, [name]: damaged(member, choose) }
}

test('a session with any one damaged row still opens, with all its other rows', () => {
  const rows = realLookingRows()
  const answer = rows.at(-1) as MessageRow
  for (let seed = 1; seed <= 1_500; seed += 1) {
    const choose = chooser(seed * 7_919)
    const at = choose(rows.length - 1)
    const row = damaged(rows[at], choose)
    // The store keeps records only.
    if (typeof row !== 'object' || row === null || Array.isArray(row)) continue
    let items: MessageRenderItem[] = []
    expect(
      () => {
        items = openSession(rows.with(at, row as MessageRow))
      },
      `seed ${seed}: ${JSON.stringify(row)?.slice(0, 300)}`,
    ).not.toThrow()
    expect(JSON.stringify(items.map(({ key }) => key)), `seed ${seed}`).toContain(`message-${answer.clientId}`)
  }
  expect(({} as Record<string, unknown>).text).toBeUndefined()
})
