/*
 * Shows a read-only list of dictionary entries merged from the caches of the user's computers.
 * Cached entries appear first, while a forced refresh asks the computers that may be reachable.
 * Neither path returns entries directly: both end in the cache, and a version counter makes the
 * list read it again.
 */
import { useCallback, useEffect, useMemo, useState } from 'react'
import { HOST } from 'tamber-shared/channels'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { type Computer, useComputers } from '@/sessions/new-session/runtime/use-computers'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, InfoRow } from '@/ui/settings-rows/settings-rows'
import {
  hydrateMobileVoiceDictionary,
  readCachedMobileVoiceDictionary,
  refreshMobileVoiceDictionary,
  subscribeMobileVoiceDictionaryCache,
} from '@/voice/dictionary/dictionary-cache'
import { buildMobileVoiceDictionaryEntryViews } from '@/voice/dictionary/read-dictionary'
import { SettingsFrame } from '../settings-frame'

const ID = 'settings.voiceDictionary'

/** The words that dictation spells as the user's computers have learnt them. */
export function VoiceDictionaryScreen() {
  const { t } = useTranslation()
  const known = useComputers()
  const computers = known ?? []
  const { entries, isRefreshing, refresh } = useDictionary(computers)
  // No computers at all comes first. While the list is still unknown (null), or if one computer is
  // not known to be unavailable, the ordinary hint stands; the offline hint needs every computer
  // to have isAvailable false.
  const hint =
    known?.length === 0
      ? 'noDesktops'
      : known === null || known.some(({ isAvailable }) => isAvailable !== false)
        ? 'readOnlyHint'
        : 'offlineHint'
  return (
    <SettingsFrame title={t('settings.voiceDictionary.screenTitle')} testID={ID}>
      <SettingsGroup title={t('settings.voiceDictionary.sectionTitle')} footer={t(`settings.voiceDictionary.${hint}`)}>
        <ActionInfoRow
          label={t('settings.voiceDictionary.entryCount', { count: entries.length })}
          value={t(`settings.voiceDictionary.${isRefreshing ? 'refreshing' : 'refresh'}`)}
          accessibilityLabel={t('settings.voiceDictionary.refreshAccessibility')}
          chevron={false}
          onPress={refresh}
          testID={`${ID}.refresh`}
        />
        {entries.map(({ key, text, aliases }) => (
          <InfoRow key={key} label={text} value={aliases.join(', ')} testID={`${ID}.entry.${key}`} />
        ))}
      </SettingsGroup>
    </SettingsFrame>
  )
}

function useDictionary(computers: readonly Computer[]) {
  const { invoke } = useDeviceLinkOperations()
  const [version, setVersion] = useState(0)
  const [isRefreshing, setRefreshing] = useState(false)
  // Joined into a string because useComputers may give a new array with the same computers. Equal
  // strings keep the effects and the memo below from running again. Splitting '' gives [''], hence
  // filter(Boolean) wherever it is taken apart.
  const ids = computers.map(({ deviceId }) => deviceId).join(' ')
  // Counts a computer whose availability is still unknown as reachable; just an explicit false
  // leaves it out.
  const online = computers.flatMap(({ deviceId, isAvailable }) => (isAvailable === false ? [] : [deviceId])).join(' ')

  const refresh = useCallback(() => {
    const reachable = online.split(' ').filter(Boolean)
    if (reachable.length === 0) return
    setRefreshing(true)
    const read = (deviceId: string) => () => invoke(deviceId, HOST.getVoiceDictionary.channel, [])
    void Promise.all(reachable.map((id) => refreshMobileVoiceDictionary(id, read(id), { force: true }))).then(() =>
      setRefreshing(false),
    )
  }, [online, invoke])

  useEffect(() => subscribeMobileVoiceDictionaryCache(() => setVersion((before) => before + 1)), [])
  useEffect(() => {
    // After a change of computers, the hydration begun for the earlier ones no longer touches the
    // state.
    let isCurrent = true
    void Promise.all(ids.split(' ').filter(Boolean).map(hydrateMobileVoiceDictionary)).then(() => {
      if (isCurrent) setVersion((before) => before + 1)
    })
    return () => {
      isCurrent = false
    }
  }, [ids])
  // Runs on opening and again when the set of reachable computers changes, since refresh is
  // rebuilt from online.
  useEffect(refresh, [refresh])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another version is another dictionary
  const entries = useMemo(
    () => buildMobileVoiceDictionaryEntryViews(ids.split(' ').filter(Boolean).map(readCachedMobileVoiceDictionary)),
    [ids, version],
  )
  return { entries, isRefreshing, refresh }
}
