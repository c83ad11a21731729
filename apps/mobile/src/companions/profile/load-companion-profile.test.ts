/*
 * Reads pages from a computer started for the test and compares each parsed page with the raw
 * reply behind it, so a panel lost in parsing is noticed. It then checks how memory and
 * automations are made of such pages.
 */
import { startComputer } from 'computer/testing/test-phone'
import { companionAutomationsRef, companionMemoryRef } from 'tamber-shared/remote-resources'
import { expect, test } from 'vitest'
import { automationRows } from './automations/companion-automations'
import { loadCompanionProfile } from './load-companion-profile'
import { companionMemoryGroups } from './memory/memory-entries'

test('every page of a companion reads whole, and what is searched for comes from the computer', async () => {
  const computer = startComputer({ agentPace: 0 })
  try {
    const { phone } = computer
    await phone.open()
    // The raw replies by page id, caught on their way through `invoke`.
    const replies: Record<string, { blocks: { data?: { actionId?: string } }[] }> = {}
    const read = (id: string, query?: string) => {
      const ref = { collectionId: 'teammates', kind: 'bot', id }
      const invoke = async (_device: string, channel: string, args: readonly unknown[] = []) => {
        replies[id] = await phone.invoke(channel, ...args)
        return replies[id]
      }
      return loadCompanionProfile(invoke as never, 'desk', ref, 'en', { query })
    }
    const memory = companionMemoryRef('fern').id
    const automations = companionAutomationsRef('fern').id
    const waiting = ['fern', 'settings:fern/avatar', 'settings:fern/skills', 'settings:fern/connections']
    waiting.push(memory, automations, `${memory}/1`)
    // The loop also reaches ids pushed while it runs, so pages that a settings list names are read
    // in turn.
    for (const id of waiting) {
      const { panels } = await read(id)
      const sent = replies[id]?.blocks ?? []
      // The id stands on both sides so that a mismatch tells which page it was.
      expect([id, panels.length]).toEqual([id, sent.length])
      expect(panels.map(({ action }) => action?.id)).toEqual(sent.map(({ data }) => data?.actionId))
      if (id.startsWith('settings:'))
        waiting.push(...panels.flatMap(({ entries = [] }) => entries.map(({ resourceId }) => resourceId)))
    }
    const listed = companionMemoryGroups(await read(memory), 'en')
    expect(listed.reduce((sum, { entries }) => sum + entries.length, 0)).toBe(300)
    // The spaces around the words are deliberate: the loader trims them before asking.
    const found = companionMemoryGroups(await read(memory, ' rhubarb is picked '), 'en')
    expect(found.map(({ entries }) => entries.map(({ title }) => title))).toEqual([['Rhubarb is picked on Sundays']])
    expect(automationRows(await read(automations))?.map(({ on }) => on)).toEqual([true, true, false])
  } finally {
    await computer.end()
  }
})
