/*
 * Flattens sections of tasks into one array of headings and task lines, and gives the height of
 * each line so that a list can place it.
 */
import type { RemoteSessionSection } from '../../data/tasks/session-sections'
import {
  type EntriesInput,
  type HomeListEntry,
  homeEntryHeight,
  taskEntries,
  withoutLastDivider,
} from '../list/home-list-entries'

export interface DeviceHeadingEntry {
  readonly key: string
  readonly kind: 'heading'
  readonly title: string
  /**
   * Counts the items of the section, so an automation group is one, however many lines it unfolds
   * to.
   */
  readonly count: number
}
export type DeviceTaskEntry = DeviceHeadingEntry | HomeListEntry

const HEADING_HEIGHT = 48

/** One computer's tasks as lines, each section under its name. */
export const buildDeviceTaskEntries = (
  sections: readonly RemoteSessionSection[],
  input: Pick<EntriesInput, 'folds' | 'isRunning' | 'now'>,
): DeviceTaskEntry[] =>
  sections.flatMap(({ key, title, data }) => {
    const rows = data.flatMap((item) => {
      // The section's key goes in front to keep lines of different sections apart.
      const place = {
        key: `${key}/${item.automationGroup?.key ?? item.session.id}`,
        source: 'device',
        depth: 0,
      } as const
      return taskEntries(item, place, { ...input, sections: [], sharedRows: [] })
    })
    // A section without items still yields its heading, with a count of 0.
    return [{ key, kind: 'heading', title, count: data.length } as const, ...withoutLastDivider(rows)]
  })

export const deviceEntryHeight = (entry: DeviceTaskEntry): number =>
  entry.kind === 'heading' ? HEADING_HEIGHT : homeEntryHeight(entry, false)
