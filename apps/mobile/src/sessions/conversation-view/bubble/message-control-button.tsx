import { Check, CircleAlert, Copy } from 'lucide-react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { iconStroke } from '@/theme/tokens'
import { Spinner } from '@/ui/spinner'
import { Touchable } from '@/ui/touchable'
import type { CopyState } from './message-copy'

const LABEL: Record<CopyState, string> = {
  idle: 'copyStateCopy',
  copying: 'copyStateCopying',
  copied: 'copyStateCopied',
  failed: 'copyStateFailed',
}

interface CopyButtonProps {
  buttonSize: number
  iconSize: number
  state: CopyState
  onPress: () => void
  /** What is copied, when it is not the message. */
  idleLabel?: string
  testID: string
}

export function CopyButton({ buttonSize, iconSize, state, onPress, idleLabel, testID }: CopyButtonProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const look = { size: iconSize, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  const slop = Math.max(0, (44 - buttonSize) / 2)
  return (
    <Touchable
      accessibilityLabel={state === 'idle' && idleLabel ? idleLabel : t(`message.renderer.${LABEL[state]}`)}
      accessibilityState={{ busy: state === 'copying' }}
      aria-live="polite"
      disabled={state === 'copying'}
      hitSlop={slop}
      onPress={onPress}
      style={{ width: buttonSize, height: buttonSize, alignItems: 'center', justifyContent: 'center' }}
      testID={testID}
    >
      {state === 'copying' ? (
        <Spinner size={iconSize} />
      ) : state === 'copied' ? (
        <Check {...look} />
      ) : state === 'failed' ? (
        <CircleAlert {...look} color={colors.statusError} />
      ) : (
        <Copy {...look} />
      )}
    </Touchable>
  )
}
