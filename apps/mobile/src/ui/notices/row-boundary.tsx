import { Component, type ReactNode } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { errorMessage } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { useTheme } from '@/theme/theme-provider'
import { spacing, textStyles } from '@/theme/tokens'
import { Text } from '../text/text'

interface BoundaryProps {
  /** What the row shows: as soon as it changes, the row is drawn again. */
  of: unknown
  children: ReactNode
}
/** Around a row whose content came from outside: one that cannot be drawn costs itself, not the list or the app. */
export class RowBoundary extends Component<BoundaryProps, { failed: boolean }> {
  override state = { failed: false }

  static getDerivedStateFromError(): { failed: boolean } {
    return { failed: true }
  }

  override componentDidCatch(error: unknown): void {
    log('warn', 'lifecycle', 'row not drawn', { error: errorMessage(error) })
  }

  override componentDidUpdate(previous: BoundaryProps): void {
    if (this.state.failed && previous.of !== this.props.of) this.setState({ failed: false })
  }

  override render(): ReactNode {
    return this.state.failed ? <NotShown /> : this.props.children
  }
}

function NotShown() {
  const { t } = useTranslation()
  const { colors } = useTheme()
  return (
    <Text style={{ ...textStyles.footnote, color: colors.textTertiary, padding: spacing.sm }} testID="row.notShown">
      {t('shared.entryNotShown')}
    </Text>
  )
}
