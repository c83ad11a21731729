import type { OpenRecord } from 'tamber-shared/records'
import { unknownId } from '../refusal.ts'
import type { CreateCollection } from './collection.ts'

const ID = 'beds'
/** Each bed and the task that is about it; nobody has written about the last one. */
const BEDS = [
  { id: 'spring', name: 'Spring bed', about: 'Radishes and carrots', task: 'Plan the spring beds' },
  { id: 'fern', name: 'Fern bed', about: 'In the shade', task: 'Explain the watering rules' },
  { id: 'new', name: 'New bed', about: 'Still a heap of soil', task: null },
]

/** Something that only this computer knows of: phones list it without knowing what it is. */
export const createBeds: CreateCollection = ({ store, options }) => {
  const toResource = ({ id, name, about, task }: (typeof BEDS)[number]): OpenRecord => {
    const sessionId = task && store.sessions().find(({ title }) => title === task)?.id
    const display = { title: name, subtitle: about, avatar: { kind: 'emoji', value: '🪴' } }
    const links = sessionId ? [{ rel: 'conversation', target: { kind: 'session', sessionId } }] : []
    return { ref: { collectionId: ID, kind: 'bed', id }, revision: '1', display, links }
  }
  return {
    id: ID,
    info: () => (options.isFirst ? { id: ID, resourceKind: 'bed', placement: 'home-scope', title: 'Beds' } : null),
    list: () => BEDS.map(toResource),
    get(ref) {
      const bed = BEDS.find(({ id }) => id === ref.id)
      if (!bed) throw unknownId('bed')
      return toResource(bed)
    },
  }
}
