/*
 * Runs the voice features against the stores and checks what stays after an account is cleared,
 * after old credentials are removed and after dictionary snapshots arrive. The tests go through
 * the public functions and then read the stores or caches back. They use the same few host names,
 * and the first sets the account owner before it records anything.
 */
import { expect, test } from 'vitest'
import { setMobileAuthOwner } from '@/auth/auth-owner'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { secureStore } from '@/platform/storage/secure-store'
import { voiceOfAccount } from './account-feature'
import {
  applyMobileVoiceDictionarySnapshot,
  readCachedMobileVoiceDictionary,
  refreshMobileVoiceDictionary,
} from './dictionary/dictionary-cache'
import { buildMobileVoiceDictionaryEntryViews } from './dictionary/read-dictionary'
import {
  getMobileVoiceInputHistoryForHost,
  recordMobileVoiceInputHistoryForHost,
  storageKeyForHostDevice,
} from './history/voice-history'
import { clearAllMobileVoiceCredentials } from './service/stored-credentials'
import { serializeSpeakerFilterStorage, speakerFilterPrefsKey, speakerProfileKey } from './speaker/speaker-storage'

/**
 * The time is padded to a fixed width in base 36, so stamps also sort by time as text: 1000
 * becomes 00000000rs.
 */
const stamp = (ms: number, node: string) => `${ms.toString(36).padStart(10, '0')}.0000.${node}`

test('after signing out nothing is left of what was said, nor of who said it', async () => {
  setMobileAuthOwner('ada')
  const key = 'cn:ada'
  // Two computers at once: neither may drop out of the list by which they are found again.
  const ids = await Promise.all(
    ['laptop', 'desk', 'laptop'].map((host) => recordMobileVoiceInputHistoryForHost(host, ' water \n the garden ')),
  )
  // The laptop sent the same words twice at once: both calls give one id, and the history holds
  // the text once, with its white space collapsed.
  expect(ids[0]).toBe(ids[2])
  expect(await getMobileVoiceInputHistoryForHost('laptop')).toEqual(['water the garden'])
  applyMobileVoiceDictionarySnapshot('laptop', { ok: true, entries: [{ text: 'Quenmar' }] })
  // This entry was not written through the cache, so clearing has to find it by its key in the
  // store.
  await keyValueStore.setItem('zqt.mobileVoiceDictionary.v2.someone-else.desk', '{}')
  await serializeSpeakerFilterStorage(key, async () => {
    await keyValueStore.setItem(speakerFilterPrefsKey(key), '{"enabled":true}')
    await secureStore.setItem(speakerProfileKey(key), '{"version":1}')
  })

  // All the clearing functions run at the same time, so none may rely on another having finished.
  await Promise.all((voiceOfAccount.clear ?? []).map((clear) => clear(key)))
  // Looks at every key left in the store, so a new voice key that is not cleared makes this fail
  // too.
  const left = (await keyValueStore.getAllKeys()).filter((name) => /voice/i.test(name))
  expect(left).toEqual([])
  expect(await secureStore.getItem(speakerProfileKey(key))).toBeNull()
  expect(await getMobileVoiceInputHistoryForHost('laptop')).toEqual([])
  expect(await getMobileVoiceInputHistoryForHost('desk')).toEqual([])
})

test('keys of voice services that earlier versions have stored go with the next session', async () => {
  // The stored list names only the laptop, yet the key for desk/1 must go as well; this history is
  // the other trace of that host.
  await recordMobileVoiceInputHistoryForHost('desk/1', 'one')
  const left = [
    'zqt.mobileVoiceCredential.v1.hosts',
    storageKeyForHostDevice('laptop', 'zqt.mobileVoiceCredential.v1'),
    storageKeyForHostDevice('desk/1', 'zqt.mobileVoiceCredential.v1'),
    'zqt.mobileVoiceLiteLlmSettings.v1',
  ]
  for (const key of left) await secureStore.setItem(key, '["laptop"]')
  await clearAllMobileVoiceCredentials()
  expect(await Promise.all(left.map((key) => secureStore.getItem(key)))).toEqual(left.map(() => null))
})

test('only a fresher dictionary takes the place of the one that is known', async () => {
  const words = () => buildMobileVoiceDictionaryEntryViews([readCachedMobileVoiceDictionary('desk')])
  // Each snapshot holds the word, its capitals and a blank, which must come out as one entry. The
  // damaged stamp beside the good one must not upset the comparison.
  const send = (text: string, ms: number, more: object = {}) =>
    applyMobileVoiceDictionarySnapshot('desk', {
      ...{ ok: true, entries: [{ text }, { text: text.toUpperCase() }, { text: ' ' }], ...more },
      stateVector: { desk: stamp(ms, 'desk'), other: 'damaged' },
    })
  send('new', 2_000)
  // A recent `emittedAt` does not help: the stamp of 1000 is older than 2000, so the known words
  // stay.
  send('old', 1_000, { emittedAt: Date.now() })
  expect(words()).toEqual([{ key: 'new', text: 'new', aliases: [] }])
  let reads = 0
  const read = async () => {
    reads += 1
    return { ok: true, entries: [], stateVector: { desk: stamp(3_000, 'desk') } }
  }
  await refreshMobileVoiceDictionary('desk', read)
  // A dictionary has just been applied, so a refresh without force does not read.
  expect(reads).toBe(0)
  // Two forced refreshes at once share a single read. Its stamp of 3000 is newer, so even an empty
  // list replaces the words.
  await Promise.all([1, 2].map(() => refreshMobileVoiceDictionary('desk', read, { force: true })))
  expect(reads).toBe(1)
  expect(words()).toEqual([])
})
