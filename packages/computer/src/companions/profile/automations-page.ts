/*
 * Builds the page on which a companion's automations are listed and switched on or off. The
 * profile decides which there are and whether they are on; the table in here only adds the words
 * for them.
 */
import type { ProfilePage, Words } from './page.ts'
import { type PageDesk, toggle, words } from './page-desk.ts'

export function automationsPage({ profile, change }: PageDesk): ProfilePage {
  const known: Record<string, readonly [Words, Words]> = {
    morning: [words('Morning round', '早晨巡视'), words('Every day at seven: who is thirsty?', '每天七点：谁渴了？')],
    frost: [words('Frost warning', '霜冻提醒'), words('When a night below zero is coming', '夜间将低于零度时')],
    order: [words('Seed order', '订购种子'), words('Each February, from last year’s list', '每年二月，按去年的清单')],
  }
  // An id without words is not shown but stays in the profile. `hasOwn` keeps inherited names such
  // as `toString` from passing as known.
  const ids = Object.keys(profile.automations).filter((id) => Object.hasOwn(known, id))
  return {
    ...{ display: { title: words('Automations', '自动化') }, revision: String(profile.revision) },
    panels: [
      {
        id: 'automations',
        title: words('By itself', '自动执行'),
        more: {
          entries: ids.map((id) => ({ id, title: known[id]?.[0], subtitle: known[id]?.[1], resourceId: id })),
        },
        form: {
          label: words('Switch', '切换'),
          fields: ids.map((id) => toggle(id, known[id]?.[0] ?? id)),
          values: profile.automations,
          confirmation: {
            title: words('Switch this off?', '要关闭吗？'),
            body: words('It won’t happen any more until you switch it on again.', '重新开启前将不再执行。'),
            confirmLabel: words('Switch off', '关闭'),
          },
          // What was sent is laid over what is stored: `{ frost: false }` switches off `frost` and
          // leaves `morning` as it was. Any value other than `true` means off.
          run: (input) => {
            const changed = Object.entries(input).map(([id, on]) => [id, on === true])
            change({ automations: { ...profile.automations, ...Object.fromEntries(changed) } })
            return undefined
          },
        },
      },
    ],
  }
}
