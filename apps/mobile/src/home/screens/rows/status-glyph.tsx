/*
 * Shows a coloured glyph for the statuses awaiting, done and error, and nothing for the other two.
 */
import { CircleAlert, CircleCheck, CircleHelp } from 'lucide-react-native'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import type { SessionRightStatus } from '../../data/tasks/session-activity'

const GLYPHS = { awaiting: CircleHelp, done: CircleCheck, error: CircleAlert }

/** What asks for somebody, each with a glyph of its own. */
export function StatusGlyph({ status }: { status: SessionRightStatus }) {
  const { colors } = useTheme()
  // This return also narrows the type: past it, status can only be a key of GLYPHS, so both
  // lookups below find a value.
  if (status === 'time' || status === 'running') return null
  const Glyph = GLYPHS[status]
  const color = { awaiting: colors.statusAwaiting, done: colors.statusDone, error: colors.statusError }[status]
  return <Glyph size={iconSize.md} strokeWidth={iconStroke.regular} color={color} />
}
