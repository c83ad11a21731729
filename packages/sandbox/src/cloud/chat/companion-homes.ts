import { type HostCompanionCloud, packCompanion } from 'computer/companions/home/companion-cloud'
import { SqlStore } from 'computer/node/sql-store'
import type { Clock } from 'tamber-shared/clock'
import type { State } from '../../state.ts'
import type { Actor, ChatStore } from './chat-store.ts'

const MIGRATIONS = ['CREATE TABLE companion_holders (actor_id TEXT PRIMARY KEY, device_id TEXT NOT NULL) STRICT']

export type CompanionHomes = ReturnType<typeof createCompanionHomes>

/** On which computer each companion works. */
export function createCompanionHomes(
  state: State,
  store: ChatStore,
  clock: Clock,
  personOf: (accountId: string) => string | null,
) {
  state.migrate('companion-homes', MIGRATIONS)
  const listeners = new Set<() => void>()
  const tell = () =>
    queueMicrotask(() => {
      for (const listener of [...listeners]) listener()
    })
  /** It has been at home since it came into the world, unless it has moved. */
  const holderOf = ({ id, homeDeviceId }: Actor) =>
    state.get<{ device_id: string }>('SELECT device_id FROM companion_holders WHERE actor_id = ?', id)?.device_id ??
    homeDeviceId
  const hold = (actorId: string, deviceId: string) =>
    state.run('INSERT OR REPLACE INTO companion_holders VALUES (?, ?)', actorId, deviceId)

  /** Only if it lives where the caller thinks. Gives its home afterwards. */
  function move(actor: Actor, from: string | null, to: string): string | null {
    if (actor.homeDeviceId !== from) return actor.homeDeviceId
    const holder = holderOf(actor)
    if (holder) hold(actor.id, holder)
    store.saveActor({ ...actor, homeDeviceId: to })
    tell()
    return to
  }

  return {
    move,
    forComputer(accountId: string, deviceId: string): HostCompanionCloud {
      const own = () => {
        const ownerId = personOf(accountId)
        return store.actors().filter((actor) => actor.livesInCloud && actor.ownerId === ownerId)
      }
      const find = (botId: string) => own().find(({ externalId }) => externalId === botId)
      return {
        companions: () =>
          own().map((actor) => ({
            ...{ botId: actor.externalId ?? '', homeDeviceId: actor.homeDeviceId, holderId: holderOf(actor) },
          })),
        move(botId, from, to) {
          const actor = find(botId)
          return actor ? move(actor, from, to) : null
        },
        takeOver(botId) {
          const actor = find(botId)
          const holder = actor && holderOf(actor)
          if (!holder) return null
          // The cloud keeps a copy of what its companions know; here it is read where it lies, also while that home is off.
          const luggage = packCompanion(new SqlStore(state, holder, clock.now), botId)
          hold(actor.id, deviceId)
          tell()
          return luggage
        },
        onMoved(listener) {
          listeners.add(listener)
          return () => void listeners.delete(listener)
        },
      }
    },
  }
}
