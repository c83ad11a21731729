import { useNavigation, useRouter } from 'expo-router'
import { type BrumeTeamWorker, parseBrumeTeamWorkers } from 'tamber-shared/team/team'
import { asRecord, readName } from '@/lib/read-record'
import { useSteadyCallback } from '@/lib/use-steady-callback'
import type { BrumeCardWorker } from '../presentation/work/brume-cards'
import type { SessionPlace } from '../session-screen/session-place'
import type { SessionScreenState } from '../session-screen/session-screen-context'
import { navigateToCollabSession } from './team-navigation'

/** Back to a screen of this session that stands in the stack already, or on to a new one. */
export function useOpenCollabSession(shownSessionId: string) {
  const router = useRouter()
  const navigation = useNavigation()
  return (params: SessionPlace) => {
    const route = { pathname: '/sessions/[sessionId]', params: { ...params } } as const
    navigateToCollabSession(
      {
        getState: () => navigation.getState(),
        dismissTo: () => router.dismissTo(route),
        push: () => router.push(route),
      },
      params,
      shownSessionId,
    )
  }
}

/** The task of a worker, which may lie on another computer than its lead's. */
export const placeOfWorker = ({ sessionId, executionDevice: there }: BrumeTeamWorker, lead: SessionPlace) => ({
  sessionId: there?.remoteSessionId ?? sessionId,
  deviceId: there?.deviceId ?? lead.deviceId,
  deviceName: there?.deviceName ?? lead.deviceName,
})

/** The computer of a worker's lead, which needn't be the worker's own. */
export const leadDeviceIdOf = ({ place, session }: Pick<SessionScreenState, 'place' | 'session'>): string =>
  readName(asRecord(session?.brumeRemoteLead)?.deviceId) ?? place.deviceId

/** Leads from a card of the conversation to the worker that it tells of; to the whole team when that one has left. */
export function useOpenTeamWorker({ place, transport, sheet }: SessionScreenState) {
  const open = useOpenCollabSession(place.sessionId)
  return useSteadyCallback(async ({ sessionId, label }: BrumeCardWorker) => {
    const team = parseBrumeTeamWorkers(await transport.brume.listWorkers(place.sessionId).catch(() => []))
    const found = team.find((worker) => (sessionId ? worker.sessionId === sessionId : worker.label === label))
    if (found) open(placeOfWorker(found, place))
    else sheet.set({ kind: 'team' })
  })
}
