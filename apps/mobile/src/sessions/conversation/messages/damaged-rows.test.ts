/*
 * Damages one row of a realistic conversation at a time and checks that everything computed from
 * it still works. `openSession` runs the real steps in sequence, and the test calls it for many
 * seeds, each with a different random choice of row and damage. A run passes if nothing throws and
 * the closing answer is still in the list.
 */
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import { chooser, damaged } from '@/lib/testing/damaged'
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
  // Items are built from the reduced rows, whereas plugins and chip labels get the rows as they
  // came.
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

test('a session with any one damaged row still opens, with all its other rows', () => {
  const rows = realLookingRows()
  // Serves as the witness: its key is looked for after each damage.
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
        // `with` copies the array, so the damaged row of one seed does not carry over to the next.
        items = openSession(rows.with(at, row as MessageRow))
      },
      `seed ${seed}: ${JSON.stringify(row)?.slice(0, 300)}`,
    ).not.toThrow()
    expect(JSON.stringify(items.map(({ key }) => key)), `seed ${seed}`).toContain(`message-${answer.clientId}`)
  }
  // Would fail if reading a damaged row had put a `text` on the prototype that all plain objects
  // share.
  expect(({} as Record<string, unknown>).text).toBeUndefined()
})
