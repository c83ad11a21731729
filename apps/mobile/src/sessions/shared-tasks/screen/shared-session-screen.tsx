import { useIsFocused, useLocalSearchParams, useRouter } from 'expo-router'
import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { buildSharedTaskInvitationLink } from '@/invitations/invitation-links'
import {
  clearSharedTaskInvitationIntent,
  usePendingSharedTaskInvitationIntent,
} from '@/invitations/shared-task-invitation'
import { useStore } from '@/lib/use-store'
import { useTheme } from '@/theme/theme-provider'
import { textStyles } from '@/theme/tokens'
import { ErrorNotice } from '@/ui/notices/error-notice'
import { Text } from '@/ui/text/text'
import { GuestTask } from './guest-task'
import { OwnTask } from './own-task'
import type { SharedTaskDesk } from './shared-task-desk'
import { SharedTaskEndedState } from './shared-task-ended-state'
import { SharedTaskScreen } from './shared-task-frame'
import { SharedTaskLists } from './shared-task-lists'
import { type SharedSessionParams, sharedTaskViewOf } from './shared-task-view'
import { useLeaveScreen, useSharedTaskDesk } from './use-shared-task-desk'

/** Where a task is opened to others, and where one that others have opened is joined, seen and left. */
export function SharedSessionScreen() {
  const params = useLocalSearchParams() as SharedSessionParams
  const { t } = useTranslation()
  const router = useRouter()
  const view = sharedTaskViewOf(params)
  const desk = useSharedTaskDesk(view)
  const isManagement = params.mode === 'manage'
  const leave = useLeaveScreen(isManagement ? '/settings' : '/')
  const hasEnded = useStore(desk.state, ({ ended }) => ended)
  useInvitation(desk)
  const title = view.kind === 'lists' ? t('sharedTask.title') : t('sharedTask.sharing')
  return (
    <SharedTaskScreen title={title} onClose={leave} management={isManagement}>
      <DeskNotice desk={desk} />
      {hasEnded ? (
        <SharedTaskEndedState onReturnToTasks={() => router.replace('/')} />
      ) : view.kind === 'lists' ? (
        <SharedTaskLists desk={desk} />
      ) : view.kind === 'guest' ? (
        <GuestTask desk={desk} />
      ) : (
        <OwnTask desk={desk} returnsToLists={params.mode === 'detail'} />
      )}
    </SharedTaskScreen>
  )
}

/** An invitation that opened the app is taken up as soon as that is possible; then nothing leads back here. */
function useInvitation(desk: SharedTaskDesk): void {
  const invitation = usePendingSharedTaskInvitationIntent()
  const { isAuthenticated } = useAuth()
  const isAvailable = useDeviceLinkState(({ sharedTaskAvailable }) => sharedTaskAvailable === true)
  const isBusy = useStore(desk.state, ({ busy }) => busy)
  // Behind the sign-in, one may still stand that was opened before it.
  const isFocused = useIsFocused()
  const waited = useRef(invitation)
  useEffect(() => {
    const expired = invitation ? undefined : waited.current?.expiresAt
    waited.current = invitation
    if (expired && expired <= Date.now()) desk.tell('sharedTask.invitationUnavailable')
  }, [desk, invitation])
  useEffect(() => {
    if (!isFocused || !invitation || !isAuthenticated || !isAvailable || isBusy) return
    // The whole link, so that an invitation of another service is told from one of ours.
    const text = invitation.link ?? buildSharedTaskInvitationLink(invitation.invitation, invitation.server)
    void desk.run(
      async (isCurrent) => {
        // Until then it keeps the user here, whatever the sign-in still does; should that put another screen in the place
        // of this one, it takes the invitation up anew.
        const joined = await desk.join(text, isCurrent).finally(() => {
          if (isCurrent()) clearSharedTaskInvitationIntent()
        })
        if (joined && isCurrent()) await desk.openTask(joined, isCurrent)
      },
      { reload: false, context: 'join' },
    )
  }, [desk, isFocused, invitation, isAuthenticated, isAvailable, isBusy])
}

function DeskNotice({ desk }: { desk: SharedTaskDesk }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const notice = useStore(desk.state, (state) => state.notice)
  if (!notice) return null
  const message = t(notice.key, notice.params)
  return notice.isGood ? (
    <Text
      accessibilityLiveRegion="polite"
      style={[textStyles.footnote, { color: colors.textSecondary }]}
      testID={NOTICE}
    >
      {message}
    </Text>
  ) : (
    <ErrorNotice accessibilityLiveRegion="polite" message={message} messageTestID={NOTICE} />
  )
}

const NOTICE = 'sharedTask.notice'
