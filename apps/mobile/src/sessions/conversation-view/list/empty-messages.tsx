/*
 * Fills an empty conversation with a centred notice. Only a missing copy falls back to the
 * translated title; an empty string passed by the caller is kept.
 */
import { useTranslation } from '@/i18n/use-translation'
import { spacing } from '@/theme/tokens'
import { MainWindowEmptyState } from '@/ui/notices/empty-state'

/** A conversation in which nothing was said yet. */
export function EmptyMessages({ testID = 'message.empty', copy }: { testID?: string; copy?: string }) {
  const { t } = useTranslation()
  return (
    <MainWindowEmptyState
      centered
      style={{ padding: spacing.xl }}
      testID={testID}
      title={copy ?? t('message.renderer.emptyMessages')}
    />
  )
}
