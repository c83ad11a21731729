/*
 * Supplies the places a share can go, with a load state and a retry for each of the two sources.
 * Computers and tasks are loaded through readShareDirectory while the screen has focus; companions
 * come from the home roster. The query filters what is already held, so typing asks no computer
 * anew.
 */
import { useCallback, useMemo, useReducer, useState } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useHomeRoster } from '@/home/data/roster/home-roster'
import { useTranslation } from '@/i18n/use-translation'
import { resolveRemoteText } from '@/resources/remote-text'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { readShareDirectory, type ShareDirectory } from './share-directory'

type LoadState = 'loading' | 'ready' | 'failed'

/** Where a share can go, narrowed by what the user types: companions and running tasks, the latest first. */
export function useShareTargets(query: string) {
  const { language } = useTranslation()
  const { computers, tasks, state, retry } = useShareDirectory()
  const roster = useHomeRoster()
  const items = roster?.teammates.items
  const found = useMemo(() => {
    // Both sides of the comparison go through this, so a full-width 'Ａ' matches 'a', and case
    // follows the user's language.
    const fold = (text: string) => text.normalize('NFKC').toLocaleLowerCase(language)
    const wanted = fold(query.trim())
    // Title and computer are searched as one text: 'notes desk' finds the task 'Notes' on 'Desk'.
    // An empty query fits everything.
    const fits = (title: string, deviceName: string) => fold(`${title} ${deviceName}`).includes(wanted)
    return {
      companions: (items ?? []).filter(({ item, host }) =>
        fits(resolveRemoteText(item.display.title, language), host.deviceName),
      ),
      tasks: tasks.filter(({ title, deviceName }) => fits(title, deviceName)).sort((a, b) => b.at - a.at),
    }
  }, [items, tasks, query, language])
  const { error, loading, settled, refresh } = roster?.roster ?? {}
  // An error outranks loading, and a roster that has settled once stays 'ready' while it
  // refreshes. Without a roster this is 'ready' with no companions.
  const rosterState: LoadState = error ? 'failed' : loading && !settled ? 'loading' : 'ready'
  return {
    ...{ ...found, computers, tasksState: state, retryTasks: retry },
    ...{ companionsState: rosterState, retryCompanions: () => void refresh?.() },
  }
}

/** Read anew whenever the chooser comes to the front, and once the phone is connected again. */
function useShareDirectory() {
  const link = useDeviceLinkOperations()
  const { status } = useDeviceConnection()
  const isOnline = status === 'online'
  const [directory, setDirectory] = useState<ShareDirectory>({ computers: [], tasks: [] })
  const [state, setState] = useState<LoadState>('loading')
  const [attempt, retry] = useReducer((count: number) => count + 1, 0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt and each connection reads anew
  const load = useCallback(() => {
    // The account is fixed when the load starts. After a blur, a newer load or a change of
    // account, isCurrent turns false, and late answers change neither the directory nor the state.
    const owner = getMobileAuthOwner()
    let isOpen = true
    const isCurrent = () => isOpen && isMobileAuthOwnerCurrent(owner)
    setState('loading')
    const remembered = remoteSessionStore.getSessions()
    // A rejection, such as a device list that can't be read, becomes false and so 'failed'.
    // Whatever was published before stays on show, since the directory is not reset.
    readShareDirectory({ link, remembered, isCurrent, publish: setDirectory })
      .catch(() => false)
      .then((isWhole) => isCurrent() && setState(isWhole ? 'ready' : 'failed'))
    return () => {
      isOpen = false
    }
  }, [link, isOnline, attempt])
  useFocusEffect(load)
  return { ...directory, state, retry }
}
