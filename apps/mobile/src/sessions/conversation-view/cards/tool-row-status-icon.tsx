/*
 * Shows how a tool call stands: a spinner while it runs, then an alert or a check mark. Running is
 * tested first, so an error stays hidden until the status is done. The fixed width keeps the space
 * taken the same whichever icon shows.
 */
import { Check, CircleAlert } from 'lucide-react-native'
import { View } from 'react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'

interface ToolRowStatusIconProps {
  hasError: boolean
  status: 'running' | 'done'
}

export function ToolRowStatusIcon({ hasError, status }: ToolRowStatusIconProps) {
  const { colors } = useTheme()
  const look = { size: iconSize.sm, strokeWidth: iconStroke.regular }
  return (
    <View style={{ width: iconSize.md, alignItems: 'center', flexShrink: 0 }}>
      {status === 'running' ? (
        <Spinner size={iconSize.sm} color={colors.textTertiary} />
      ) : hasError ? (
        <CircleAlert {...look} color={colors.errorText} />
      ) : (
        <Check {...look} color={colors.textTertiary} />
      )}
    </View>
  )
}
