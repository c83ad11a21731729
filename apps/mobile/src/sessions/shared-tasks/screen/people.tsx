/*
 * Lists the people of one task, the host first and then the guests, with "you" in place of the
 * name on the reader's own row.
 */
import { useTranslation } from '@/i18n/use-translation'
import type { SharedTaskDetail } from '@/invitations/shared-task-api'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { InfoRow } from '@/ui/settings-rows/settings-rows'

interface PeopleProps {
  detail: SharedTaskDetail
  accountId: string
}

/** Who takes part in the task. */
export function People({ detail, accountId }: PeopleProps) {
  const { t } = useTranslation()
  const isOwner = detail.ownerAccountId === accountId
  // The labels carry a member id and a name but no account, so the account is looked up among the
  // guests. A member who isn't found there gives undefined and is shown by name.
  const accountOf = (memberId: string) => detail.guests.find((guest) => guest.memberId === memberId)?.accountId
  return (
    <SettingsGroup title={t('sharedTask.people')} testID="sharedTask.people">
      {/* The service tells guests' names only. */}
      <InfoRow
        label={t(`sharedTask.${isOwner ? 'you' : 'roleHost'}`)}
        value={isOwner ? t('sharedTask.roleHost') : ''}
      />
      {detail.memberLabels.map(({ memberId, displayName }) => (
        <InfoRow
          key={memberId}
          label={accountOf(memberId) === accountId ? t('sharedTask.you') : displayName}
          value={t('sharedTask.roleGuest')}
        />
      ))}
    </SettingsGroup>
  )
}
