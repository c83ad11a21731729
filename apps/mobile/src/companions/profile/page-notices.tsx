/*
 * Shows the notices of a profile page: an offline note, the last failure and the computer's answer
 * to the last change. All but the connection is read from the profile's store. Being offline hides
 * the failure, while the answer is shown either way.
 */
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { resolveRemoteText } from '@/resources/remote-text'
import { spacing } from '@/theme/tokens'
import { ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import type { CompanionProfile } from './companion-profile'
import type { ProfileFailure } from './profile-state'

/**
 * The record type asks for a text for each kind of failure, so a kind added to ProfileFailure
 * without one doesn't compile.
 */
const TEXTS: Readonly<Record<ProfileFailure, string>> = {
  load: 'readFailed',
  gone: 'gone',
  outdated: 'hostUpgrade',
  save: 'saveFailed',
  delete: 'deleteFailed',
  wrongName: 'wrongName',
  nameTaken: 'nameTaken',
  tooLong: 'tooLong',
}

interface NoticesProps {
  profile: CompanionProfile
  deviceName: string
  online: boolean
}

/** What went wrong on a page, and what the computer said of the last change. */
export function PageNotices({ profile, deviceName, online }: NoticesProps) {
  const { t, language } = useTranslation()
  const { failure, toast, isBusy } = useStore(profile.state)
  // The device name is passed for every kind, so any of the texts can use it. Without a failure
  // this stays empty and no error is drawn.
  const text = failure && t(`devices.companionProfile.${TEXTS[failure]}`, { deviceName })
  // Only a failed load can be retried from here. Its rejection is swallowed because the button has
  // nobody to pass it to.
  return (
    <>
      {online ? null : (
        <ContextSheetNote text={t('devices.resources.hostOffline')} testID="companion.profile.offline" />
      )}
      {text && online ? (
        <ErrorNotice
          message={text}
          messageTestID="companion.profile.failure"
          actions={
            failure === 'load' ? (
              <ErrorNoticeAction
                label={t('devices.resources.retry')}
                disabled={isBusy}
                onPress={() => void profile.refresh().catch(() => undefined)}
              />
            ) : undefined
          }
          style={{ marginVertical: spacing.md }}
        />
      ) : null}
      {toast ? <ContextSheetNote text={resolveRemoteText(toast, language)} testID="companion.profile.toast" /> : null}
    </>
  )
}
