/*
 * Builds the pages for a companion's skills and connections: the list of them, and the form for a
 * single one. Both parts go through the same code, but new entries can be made for skills alone.
 * Saving and removing leave the current list as it is and give `change` a new one under the name
 * of the part.
 */
import { Refusal } from '../../refusal.ts'
import type { PagePanel, ProfilePage, Values } from './page.ts'
import { type PageDesk, toggle, words } from './page-desk.ts'
import type { Ability } from './stored-profile.ts'

export function abilitiesPage({ mate, profile }: PageDesk, part: 'skills' | 'connections'): ProfilePage {
  const ownId = `settings:${mate.id}/${part}`
  const list = profile[part].map(({ id, name, body }) => ({
    ...{ id, title: name, resourceId: `${ownId}/${id}` },
    ...(part === 'skills' && { subtitle: body }),
  }))
  const title = part === 'skills' ? words('Skills', '技能') : words('Connections', '连接')
  // `new` stands where the id of a skill would be; `abilityPage` answers it with an empty form.
  const add = { id: 'new', title: words('New skill', '新技能'), resourceId: `${ownId}/new` }
  return {
    ...{ display: { title }, revision: String(profile.revision) },
    panels: [{ id: part, list }, ...(part === 'skills' ? [{ id: 'add', list: [add] }] : [])],
  }
}

/** One skill or connection, or a skill that is to be. */
export function abilityPage(
  { profile, change }: PageDesk,
  part: 'skills' | 'connections',
  id: string,
): ProfilePage | null {
  const list = profile[part]
  const found = list.find((one) => one.id === id)
  // `new` is no page among the connections, so there it ends in null like any unknown id.
  const isNew = part === 'skills' && id === 'new'
  if (!found && !isNew) return null
  const { name, body, isOn } = found ?? { name: '', body: '', isOn: true }
  // A field that is missing from the input keeps its present value. If `isOn` is sent, nothing but
  // `true` switches it on.
  const save = ({ name: wanted, body: text, isOn: on }: Values): undefined => {
    const next: Ability = {
      id: found?.id ?? globalThis.crypto.randomUUID(),
      ...{
        name: String(wanted ?? name).trim(),
        body: String(text ?? body),
        isOn: on === undefined ? isOn : on === true,
      },
    }
    // Names are compared after trimming, and case counts. The entry itself is left out, or it
    // could not be saved under its unchanged name.
    if (list.some((one) => one.id !== next.id && one.name === next.name))
      throw new Refusal('ALREADY_EXISTS', 'Something has this name')
    // `found` is an element of this same `list`, so comparing by identity replaces it in its
    // place; a new skill goes to the end.
    change({ [part]: found ? list.map((one) => (one === found ? next : one)) : [...list, next] })
  }
  const panel: PagePanel = {
    id: isNew ? 'create' : 'ability',
    form: {
      label: words('Save', '保存'),
      fields: [
        { id: 'name', label: words('Name', '名称'), kind: 'text', required: true },
        {
          ...{ id: 'body', kind: 'multiline' },
          label: part === 'skills' ? words('How it is done', '做法') : words('Its first words', '开场白'),
        },
        toggle('isOn', words('In use', '使用中')),
      ],
      values: { name, body, isOn },
      run: save,
    },
  }
  // Built for a new skill too, but left off its page below, so `found` is set whenever this runs.
  const remove: PagePanel = {
    id: 'remove',
    form: {
      ...{ label: words('Remove', '移除'), tone: 'destructive' },
      confirmation: { title: words(`Remove “${name}”?`, `移除“${name}”？`) },
      run: () => void change({ [part]: list.filter((one) => one !== found) }),
    },
  }
  const title = isNew ? words('New skill', '新技能') : name
  return { display: { title }, revision: String(profile.revision), panels: isNew ? [panel] : [panel, remove] }
}
