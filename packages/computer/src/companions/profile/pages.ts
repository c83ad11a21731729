/*
 * Resolves a resource id to a companion and one of its pages, and gives that page's builder a desk
 * to read from and change things with. The profile is read anew for each lookup. A change to it is
 * saved first and announced to the phones afterwards.
 */
import { companionAutomationsRef, companionMemoryRef } from 'tamber-shared/remote-resources'
import { patchTeammate, type Teammate, teammatesOf, tellTeammatesChanged } from '../../data/teammates.ts'
import type { Desktop } from '../../desktop.ts'
import { abilitiesPage, abilityPage } from './ability-pages.ts'
import { automationsPage } from './automations-page.ts'
import { avatarPage } from './avatar-page.ts'
import { companionPage } from './companion-page.ts'
import { memoryEntryPage, memoryListPage } from './memory-pages.ts'
import type { ProfilePage } from './page.ts'
import type { PageDesk } from './page-desk.ts'
import { profileOf, saveProfile } from './stored-profile.ts'

/** The companion and the page that an id such as "settings:fern/skills/repotting" names; null for any other id. */
export function findPage(
  desktop: Desktop,
  id: string,
  { query = '', remove }: { query?: string; remove(mate: Teammate): void },
): ProfilePage | null {
  const mates = teammatesOf(desktop.store)
  const named = /^(?:settings|memory|automations):(.+)$/.exec(id)?.[1] ?? id
  // The slash matters: without it, an id for "fern2/skills" would also match a companion called
  // "fern".
  const mate = mates.find((one) => named === one.id || named.startsWith(`${one.id}/`))
  if (!mate) return null
  const { store, push, options } = desktop
  const profile = profileOf(store, mate.id, options.clock.now())
  const desk: PageDesk = {
    ...{ desktop, mate, profile },
    change(changes) {
      // Reads the profile again instead of using the one above, so fields that were saved after
      // the page was built are not set back.
      saveProfile(store, mate.id, { ...profileOf(store, mate.id, options.clock.now()), ...changes })
      tellTeammatesChanged(push)
    },
    changeMate: (changes) => patchTeammate(desktop, mate.id, changes),
    remove: () => remove(mate),
  }
  // Ids that name a whole page are compared first; only the others are taken apart below.
  if (id === mate.id) return companionPage(desk)
  if (id === companionMemoryRef(mate.id).id) return memoryListPage(desk, query)
  if (id === companionAutomationsRef(mate.id).id) return automationsPage(desk)
  // For "settings:fern/skills/repotting", named is "fern/skills/repotting". Cutting off "fern"
  // leaves "/skills/repotting", whose first piece is empty, so part is "skills" and item is
  // "repotting".
  const [, part, item] = named.slice(mate.id.length).split('/')
  if (id.startsWith('memory:')) return memoryEntryPage(desk, part ?? '')
  if (part === 'avatar') return avatarPage(desk)
  if (part !== 'skills' && part !== 'connections') return null
  return item ? abilityPage(desk, part, item) : abilitiesPage(desk, part)
}
