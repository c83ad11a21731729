import { Check } from 'lucide-react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'

/** Stands at the end of the row that is the present choice. */
export function ChosenMark() {
  const { colors } = useTheme()
  return <Check aria-hidden size={iconSize.lg} strokeWidth={iconStroke.medium} color={colors.cta} />
}
