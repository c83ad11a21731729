/*
 * Turns the state of a management operation into one notice or none, and error codes into
 * translated reasons. The outcomes are tested in a fixed order, so the first that applies decides
 * what is shown.
 */
import type { Translate } from '@/i18n/translator'
import { useTranslation } from '@/i18n/use-translation'
import { PluginNotice } from '../../management/plugin-notice'
import type { PluginManagement } from '../../management/use-plugin-management'

/** Codes for which there is more to say than that it failed. */
const REASONS: Record<string, string> = {
  PLUGIN_RELEASE_CHANGED: 'plugins.management.releaseChanged',
  PLUGIN_INSTALL_CHANGED: 'plugins.management.installChanged',
  PLUGIN_WITHDRAWN: 'plugins.management.withdrawn',
  NOT_FOUND: 'plugins.management.withdrawn',
  DEVICE_OFFLINE: 'plugins.notConnected',
}
/**
 * Object.hasOwn keeps inherited names such as 'toString' from passing as codes. Null and codes
 * that are not listed give undefined, and the failure notice then has no detail.
 */
export const managementReason = (code: string | null, t: Translate): string | undefined =>
  code && Object.hasOwn(REASONS, code) ? t(REASONS[code] as string) : undefined

/** How an operation on a computer stands, as long as there is something to say or to do. */
export function ManagementOutcome({ state, controller }: PluginManagement) {
  const { t } = useTranslation()
  if (!state || !controller) return null
  const { outcome, busy, online, errorCode } = state
  // Tested before busy, so this notice stays up while the result is being checked, with its button
  // disabled for that time.
  if (outcome === 'unknown')
    return (
      <PluginNotice
        icon="warning"
        title={t('plugins.notice.title.resultUnknown')}
        testID="plugins.management.unknown"
        actions={[
          {
            ...{ label: t('plugins.management.checkResult'), testID: 'plugins.management.checkResult' },
            ...{ disabled: !online || busy, onPress: () => void controller.reconcile() },
          },
        ]}
      />
    )
  if (outcome === 'failed')
    return (
      <PluginNotice
        icon="warning"
        title={t('plugins.notice.title.managementFailed')}
        detail={managementReason(errorCode, t)}
        testID="plugins.management.failed"
      />
    )
  // An outcome of 'confirmation' counts as running here. Any other outcome shows nothing unless
  // the operation is busy.
  if (busy || outcome === 'running' || outcome === 'confirmation')
    return <PluginNotice title={t('plugins.management.running')} testID="plugins.management.running" />
  return null
}
