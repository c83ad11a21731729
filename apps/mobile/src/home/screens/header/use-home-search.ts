/*
 * Prepares the conversation search for the computers in the home's scope and adds the state of
 * being open. Known devices, or those remembered from sessions, become search origins, with
 * unreachable ones marked so that the search need not wait for them. The result merges the
 * search's own state and setters with the project list and the ways to open and close it.
 */
import { useMemo } from 'react'
import { isDeviceWithinReach, useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useLocalNetworkStatus, useUnresponsiveDevices } from '@/device-link/provider/device-status-hooks'
import { useRemoteProjectAliases } from '@/device-link/provider/remote-project-aliases'
import { deviceDisplayName } from '@/labels/computers/device-display-name'
import type { ConversationSearchDeviceModel } from '@/sessions/store/lists/device-directory'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { useRemoteConversationSearchDeviceModels, useRemoteHomeSessions } from '@/sessions/store/use-session-store'
import { type HomeViewSession, useRetainedHomeState } from '../../data/home-view-session'
import { sessionMatchesProjectDir } from '../../data/list/home-projects'
import { conversationSearchOriginsFromDeviceModels } from '../../data/search/conversation-search'
import { listConversationSearchProjects } from '../../data/search/search-projects'
import { useConversationSearch } from '../../data/search/use-conversation-search'

/** The search over the computers that the home shows. */
export function useHomeSearch(session: HomeViewSession, selectedDeviceId: string | null) {
  // Kept in the home's view session together with the search's retained state, not in this
  // component.
  const [isOpen, setOpen] = useRetainedHomeState(session, 'search.open', false)
  const devices = useRemoteConversationSearchDeviceModels()
  const sessions = useRemoteHomeSessions()
  const projectAliases = useRemoteProjectAliases()
  const projects = useMemo(() => {
    // The list is built only while the search is open, which spares the work whenever sessions
    // change behind a closed one.
    if (!isOpen) return []
    const scope = selectedDeviceId ? new Set([selectedDeviceId]) : undefined
    return listConversationSearchProjects(sessions, scope, projectAliases).map((project) => ({
      ...project,
      deviceName: deviceDisplayName(project.deviceId, project.deviceName ?? '', devices),
    }))
  }, [isOpen, sessions, selectedDeviceId, projectAliases, devices])
  // Device models win as soon as there is one; the remembered computers stand in only when there
  // are none.
  const computers = devices.length > 0 ? devices : rememberedComputers(sessions)
  const silent = useUnresponsiveDevices()
  // Without a local network every known device counts as out of reach, whatever the link says of
  // it.
  const isCutOff = useLocalNetworkStatus() === 'unavailable'
  // In a tunnel they are still listed as online: asked now, each would hold back for long what the phone remembers.
  const outOfReach = useDeviceLinkState((link) =>
    devices.map(({ deviceId }) => deviceId).filter((deviceId) => isCutOff || !isDeviceWithinReach(link, deviceId)),
  )
  // The two sources may name the same computer; the set keeps it once.
  const unresponsiveDeviceIds = new Set([...silent, ...outOfReach])
  const origins = conversationSearchOriginsFromDeviceModels(computers, { selectedDeviceId, unresponsiveDeviceIds })
  const search = useConversationSearch({
    origins,
    enabled: isOpen,
    retainedState: session,
    projects: isOpen ? projects : null,
    projectAliases,
  })
  return {
    ...search,
    projects,
    isOpen,
    open: () => setOpen(true),
    // Clears the query, so the next opening starts with an empty field. The filters are left as
    // they are.
    close() {
      search.setQuery('')
      setOpen(false)
    },
    /** Searches the tasks of one project. */
    openFor(project: { deviceId: string | null; workingDir: string }) {
      // Builds its own list over all computers, since `projects` is empty while the search is
      // closed and is otherwise limited to the selected computer.
      const known = listConversationSearchProjects(sessions, undefined, projectAliases)
      const found = known.find(
        (one) => one.deviceId === project.deviceId && sessionMatchesProjectDir(one.workingDir, project.workingDir),
      )
      // The selection is replaced, not extended. A project that is not in the list falls back to
      // 'all', so the search still opens, only wider.
      search.setProjectSelection(found ? [found.key] : 'all')
      setOpen(true)
    },
  }
}

/** Without a network the account's computers are not known; their tasks of the last time can be searched all the same. */
function rememberedComputers(sessions: readonly RemoteSession[]): ConversationSearchDeviceModel[] {
  // One entry per computer: where several sessions share an id, the name of the last one stays.
  // The canonical id comes first, the link's id second.
  const names = new Map(
    sessions.map((session) => [
      session.canonicalDeviceId || session.deviceLinkDeviceId,
      session.deviceLinkDeviceName ?? '',
    ]),
  )
  // Sessions without either id are dropped here. The rest are marked offline and not openable, as
  // nothing is known of their present state.
  return [...names].flatMap(([deviceId, name]) =>
    deviceId ? [{ deviceId, name, canOpen: false, state: 'offline' }] : [],
  )
}

export type HomeSearch = ReturnType<typeof useHomeSearch>
