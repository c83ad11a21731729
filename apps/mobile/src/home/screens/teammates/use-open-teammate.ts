/*
 * Makes the functions that open conversations from the home, with one `navigate` beneath them that
 * knows the place of the task list. An entry is routed by its kind: groups go to their own route,
 * teammates found in the cloud go to the cloud route, and the others go through `openTeammate`,
 * which was given the same `navigate` as its push.
 */
import { botGroupRoute } from '@/chat/group-screen/group-route'
import { CLOUD_ROW_REVISION, cloudActorForRow } from '@/companions/cloud/roster/cloud-rows'
import { cloudCompanionRoute } from '@/companions/cloud/teammate-routes'
import { useTeammateNavigation } from '@/companions/conversation/use-teammate-navigation'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { useTaskListNavigation } from '@/ui/navigation/task-list-navigation'
import { useTaskListPlace } from '@/ui/panes/task-list-place'
import { useSelectTeammate } from '../../data/preferences/use-select-teammate'
import { useHomeRoster } from '../../data/roster/home-roster'
import type { TeammateEntry } from './teammate-entries'

/** The ways from the home into conversations with teammates, beside the list where there is room. */
export function useOpenTeammate() {
  const { language } = useTranslation()
  const actors = useHomeRoster()?.teammates.actors ?? []
  const { sidebar, runNavigation } = useTaskListPlace()
  const navigate = useTaskListNavigation({ sidebar, runNavigation })
  const selectTeammate = useSelectTeammate()
  const { openTeammate, openCreatedTeammate } = useTeammateNavigation({ push: navigate, selectTeammate })
  const openGroup = (host: RemoteResourceTarget, groupId: string) => navigate(botGroupRoute(host, groupId))
  return {
    openGroup,
    openCreatedTeammate,
    open({ kind, row }: TeammateEntry) {
      if (kind === 'group') return openGroup(row.host, row.item.ref.id)
      // Only rows that carry the cloud's revision are looked up among the actors. If the lookup
      // finds none, the row takes the ordinary way through `openTeammate`, so a press still leads
      // somewhere.
      const isOfCloud = row.item.revision === CLOUD_ROW_REVISION
      const actor = isOfCloud ? cloudActorForRow(actors, row) : null
      if (actor) navigate(cloudCompanionRoute(row, actor.id, language))
      else void openTeammate(row)
    },
  }
}
