/*
 * Shows what the host computer says about the user's task, as the desk keeps it in `share`: a
 * placeholder until there is an answer, then the people and buttons of a shared task, or a
 * sentence that it isn't shared. The user's other shared tasks follow below. Inviting and ending
 * both go through `desk.run`, which does one thing at a time and whose `busy` disables the two
 * buttons meanwhile.
 */
import { useRouter } from 'expo-router'
import { View } from 'react-native'
import { buildSkeinSharingInvitation, parseSkeinSharingInvitation } from 'tamber-shared/skein/sharing/invitations'
import { useAuth } from '@/auth/auth-context'
import { APP_SCHEME } from '@/auth/build-config'
import { getOfficialDeviceLinkApiBaseUrl } from '@/auth/session-realm'
import { useTranslation } from '@/i18n/use-translation'
import { buildSharedTaskInvitationLink } from '@/invitations/invitation-links'
import type { SharedTaskDetail } from '@/invitations/shared-task-api'
import { useStore } from '@/lib/use-store'
import { clipboard } from '@/platform/device/clipboard'
import { spacing } from '@/theme/tokens'
import { goBackGuarded } from '@/ui/navigation/go-back-guarded'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { InfoRow } from '@/ui/settings-rows/settings-rows'
import { useSharedTaskConfirmation } from '../access/use-shared-task-confirmation'
import { People } from './people'
import type { SharedTaskDesk } from './shared-task-desk'
import { SharedTaskAction } from './shared-task-frame'
import { SharedTaskRow } from './shared-task-row'

interface OwnTaskProps {
  desk: SharedTaskDesk
  /** The screen was opened from the list of all shared tasks. */
  returnsToLists: boolean
}

/** A task on the user's own computer: who takes part, and how to invite others or end it. */
export function OwnTask({ desk, returnsToLists }: OwnTaskProps) {
  const { t } = useTranslation()
  const share = useStore(desk.state, (state) => state.share)
  const notice = useStore(desk.state, (state) => state.notice)
  // Without a share, a notice says why nothing could be read, and the screen shows it above this
  // part. A placeholder beside it would promise an answer that isn't on its way.
  if (!share) return notice ? null : <RemoteListSyncingPlaceholder />
  // A share without a detail is an answer too: the session isn't shared. `available` then tells
  // whether it could be, or whether the computer needs an upgrade first.
  return (
    <>
      {share.detail ? (
        <SharedTask desk={desk} detail={share.detail} returnsToLists={returnsToLists} />
      ) : (
        <MainWindowEmptyState
          title={t('sharedTask.notShared')}
          copy={t(share.available ? 'sharedTask.notSharedBody' : 'sharedTask.upgrade')}
          style={{ paddingHorizontal: 0 }}
          testID="sharedTask.notShared"
        />
      )}
      <OtherOwnTasks desk={desk} shownId={share.detail?.sharedTaskId} />
    </>
  )
}

function SharedTask({ desk, detail, returnsToLists }: OwnTaskProps & { detail: SharedTaskDetail }) {
  const { t } = useTranslation()
  const router = useRouter()
  const { user } = useAuth()
  const { confirm, dialog } = useSharedTaskConfirmation()
  const busy = useStore(desk.state, (state) => state.busy)

  const invite = async (isCurrent: () => boolean) => {
    const invitation = await desk.invite()
    // The host may answer after the screen has closed or the account has changed; the clipboard is
    // then left as it is.
    if (!isCurrent()) return
    const link = linkTo(invitation ?? '')
    const text = t('sharedTask.invitationMessage', { title: detail.title, link })
    // Both outcomes are handled here, so a failed copy gets its own sentence instead of the
    // general one that `run` gives for an error.
    await clipboard.setText(text).then(
      () => desk.tell('sharedTask.invitationCopied', { isGood: true }),
      () => desk.tell('sharedTask.invitationCopyFailed'),
    )
  }
  // The question is put outside `run`, so the desk isn't busy while the dialog stands open. If the
  // account has gone by the time of the answer, `run` does nothing.
  const end = async () => {
    const agreed = await confirm({
      title: t('sharedTask.closeOneTitle'),
      message: t('sharedTask.closeOneBody'),
      cancelLabel: t('sharedTask.closeAllKeep'),
      confirmLabel: t('sharedTask.close'),
      ...{ destructive: true, cancelable: true },
    })
    if (!agreed) return
    // The default reload stays on: after closing, the desk asks again and the screen shows the new
    // state.
    await desk.run(async (isCurrent) => {
      await desk.closeTask(detail)
      // Only a screen opened from the lists goes back to them, and only while it still counts, so
      // that a late answer doesn't navigate for a user who has moved on.
      if (isCurrent() && returnsToLists)
        goBackGuarded(router, { pathname: '/shared-session', params: { mode: 'manage' } })
    })
  }
  return (
    <>
      <SettingsGroup>
        <InfoRow label={detail.title} value={t('sharedTask.sharingBadge')} testID="sharedTask.task" />
      </SettingsGroup>
      <People detail={detail} accountId={user?.id ?? ''} />
      <View style={{ gap: spacing.sm }}>
        <SharedTaskAction
          action={{
            label: t('sharedTask.invite'),
            ...{ tone: 'primary', disabled: busy, testID: 'sharedTask.invite' },
            // An invitation changes nothing that is on view. A reload could also fail, and its
            // error would replace the notice that the link was copied.
            onPress: () => void desk.run(invite, { reload: false }),
          }}
        />
        <SharedTaskAction
          action={{
            label: t('sharedTask.close'),
            ...{ tone: 'danger', disabled: busy, onPress: () => void end(), testID: 'sharedTask.close' },
          }}
        />
      </View>
      {dialog}
    </>
  )
}

/** The cloud's tasks have a bare invitation; one of the user's own network says itself where it leads. */
function linkTo(invitation: string): string {
  // Null means a bare invitation, which needs the official service's address put around it.
  // Otherwise the receipt and server come from the invitation itself.
  const own = parseSkeinSharingInvitation(invitation, 'shared-task')
  return own
    ? buildSkeinSharingInvitation(own.receipt, own.server, APP_SCHEME)
    : buildSharedTaskInvitationLink(invitation, getOfficialDeviceLinkApiBaseUrl(), APP_SCHEME)
}

function OtherOwnTasks({ desk, shownId }: { desk: SharedTaskDesk; shownId: string | undefined }) {
  const { t } = useTranslation()
  // The desk fills this in a second reading, after `share`, and passes over its failure. The group
  // can therefore appear later than the task above it, or stay away without a notice.
  const owned = useStore(desk.state, (state) => state.owned)
  // With a, b and c owned and a on view, b and c remain. If the session on view isn't shared,
  // `shownId` is undefined and all of them stay.
  const others = owned.filter(({ sharedTaskId }) => sharedTaskId !== shownId)
  if (others.length === 0) return null
  return (
    <SettingsGroup title={t('sharedTask.ownedTab')} testID="sharedTask.others">
      {others.map((task) => (
        <SharedTaskRow key={task.sharedTaskId} desk={desk} task={task} isOwn actions={['enter']} />
      ))}
    </SettingsGroup>
  )
}
