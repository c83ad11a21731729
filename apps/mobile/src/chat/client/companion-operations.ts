/*
 * Finds the user's bots, reads their profiles, moves them between home devices and opens the
 * conversation with one of them. Profile reads are sent in the bot's own name, and
 * `companionProfile` is the common step behind the snapshot check and the template check. Its
 * result has three cases that callers must tell apart: a value, the opaque marker, or undefined
 * for no profile.
 */
import { CHAT_PATHS } from 'tamber-shared/chat'
import { type ChatActor, isChatId } from 'tamber-shared/chat-records'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readFitting, readName, readText } from '@/lib/read-record'
import { chatId, chatRejection, refusedStatus } from './chat-checks'
import type { ChatService } from './chat-service'

/** There is a profile, but only the companion's own computer can read it. */
export const OPAQUE_COMPANION_PROFILE = 'opaque'
const PROFILE_KEY = 'companion.profile.v1'
const UNNAMED = '伙伴'
const MAX_ROOM_NAME = 160
const PROFILE_TEXTS = ['name', 'description', 'soul', 'systemPrompt', 'user']

function readActor(value: unknown): ChatActor | null {
  const actor = asRecord(value)
  const externalId = actor?.externalId ?? ''
  // A missing `externalId` has become an empty string by now and passes; one of another type
  // rejects the actor, as does `disabled: true`.
  if (!actor || actor.disabled === true || !isChatId(actor.id) || typeof externalId !== 'string') return null
  return {
    ...{ id: actor.id, kind: String(actor.kind), externalId, name: readText(actor.name) ?? '' },
    ...{ avatar: readText(actor.avatar), homeDeviceId: readName(actor.homeDeviceId) },
  }
}

/** The user's bots in the cloud: who they are and where they live. */
export function companionOperations({ request }: ChatService) {
  async function companionProfile(actorId: string): Promise<unknown> {
    const id = chatId(actorId)
    // The preference entry wins. The separate profile record is asked for only when the list holds
    // no entry under this key.
    const entries = await request(CHAT_PATHS.preferences(PROFILE_KEY), 'GET', undefined, id)
    const entry = Array.isArray(entries) ? entries.find((one) => asRecord(one)?.key === PROFILE_KEY) : undefined
    if (entry) return entry.value
    try {
      const record = asRecord(await request(CHAT_PATHS.companionProfile, 'GET', undefined, id))
      // Anything but an explicit `deleted: false` counts as no profile, a malformed answer
      // included.
      if (record?.deleted !== false) return undefined
      if (record.blob === true) return OPAQUE_COMPANION_PROFILE
      const stored = asRecord(record.value)
      // A stored `{ companionStore: 1, value: X }` is unwrapped to X; any other value is returned
      // as it stands.
      return stored?.companionStore === 1 ? stored.value : record.value
    } catch (error) {
      // Only 404 means that there is no profile. Other failures go on to the caller, so a broken
      // connection is not mistaken for a missing profile.
      if (refusedStatus(error) === 404) return undefined
      throw error
    }
  }

  return {
    companionProfile,
    async capabilities(): Promise<{ companionHome: boolean }> {
      return { companionHome: asRecord(await request(CHAT_PATHS.capabilities))?.companionHome === 1 }
    },
    async actors(): Promise<ChatActor[]> {
      const reply = await request('/actors')
      if (!Array.isArray(reply)) throw new CodedError('INVALID_CHAT_ACTORS')
      return readFitting(reply, readActor)
    },
    async hasProfileSnapshot(actorId: string): Promise<boolean> {
      const profile = await companionProfile(actorId)
      // The texts of an opaque profile cannot be looked at, so its existence is enough. Otherwise
      // all five must be strings, though they may be empty.
      if (profile === OPAQUE_COMPANION_PROFILE) return true
      const record = asRecord(profile)
      return record !== null && PROFILE_TEXTS.every((name) => typeof record[name] === 'string')
    },

    /** Companions made from the house's own template; `templateOf` tells it by their character. */
    async zephynCompanionIds(
      actors: readonly ChatActor[],
      knownIds: readonly string[] = [],
      current: () => boolean = () => true,
      templateOf: (soul: string) => string | null = () => null,
    ): Promise<string[]> {
      const ids: string[] = []
      for (const { id, kind, externalId } of actors) {
        // Profiles are read one after another, and this is asked before each actor. When it turns
        // false the ids found so far are returned, so the caller must not take the list as
        // complete.
        if (!current()) break
        if (kind !== 'bot') continue
        const isKnown = knownIds.includes(externalId)
        const isOwn = async () => {
          if (externalId === 'zephyn-default') return true
          const profile = await companionProfile(id)
          if (profile === OPAQUE_COMPANION_PROFILE) return isKnown
          const { templateId, soul } = asRecord(profile) ?? {}
          return templateId === 'zephyn' || (typeof soul === 'string' && templateOf(soul) === 'zephyn')
        }
        // An unreadable profile falls back to what the caller knew before: a known companion stays
        // in the list, an unknown one stays out, and the loop goes on.
        if (await isOwn().catch(() => isKnown)) ids.push(externalId)
      }
      return ids
    },

    // The expected device goes along with the new one, so the service can refuse when the home has
    // moved meanwhile. That refusal is returned as `ok: false` with the device the service
    // reports, not thrown.
    async setHome(actorId: string, homeDeviceId: string, expectedHomeDeviceId: string | null) {
      try {
        const reply = await request(`/actors/${chatId(actorId)}`, 'PATCH', { homeDeviceId, expectedHomeDeviceId })
        return { ok: true, homeDeviceId: readText(asRecord(reply)?.homeDeviceId) ?? homeDeviceId }
      } catch (error) {
        const conflict = chatRejection(error, 409, 'HOME_DEVICE_CONFLICT')
        if (!conflict) throw error
        return { ok: false, homeDeviceId: readName(conflict.homeDeviceId) }
      }
    },

    /** The conversation with a companion; the same companion has one. `digest` gives SHA-256 in hexadecimal digits. */
    async companionRoom(sourceId: string, name: string, digest: (text: string) => string): Promise<string> {
      const roomName = name.trim().slice(0, MAX_ROOM_NAME) || UNNAMED
      // Built from the companion's id alone, so opening the room again repeats the same operation
      // id.
      const operationId = `companion-room:${chatId(sourceId)}`
      const room = { kind: 'direct', name: roomName, participants: [sourceId], sourceId }
      const open = (id: string) => request('/conversations', 'POST', { operationId: id, ...room })
      // On a conflict one more attempt is made, with the first 12 digits of the name's digest
      // added to the id. The same new name gives the same second id, so this attempt can be
      // repeated too; if it fails, the error goes to the caller.
      const reply = await open(operationId).catch((error) => {
        if (!chatRejection(error, 409, 'OPERATION_CONFLICT')) throw error
        // The companion was called otherwise when its room was made.
        return open(`${operationId}:${digest(roomName).slice(0, 12)}`)
      })
      return chatId(asRecord(reply)?.id)
    },
  }
}
