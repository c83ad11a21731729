/*
 * Turns a pull request's state into an icon and a theme colour; a null, undefined or unlisted
 * state gets the plain icon in a muted colour.
 */
import {
  GitMerge,
  GitPullRequest,
  GitPullRequestClosed,
  GitPullRequestDraft,
  type LucideIcon,
} from 'lucide-react-native'
import type { Palette } from '@/theme/palettes'

/** How a pull request is shown; without a state while none is known. */
export function prStatusVisual(
  state: string | null | undefined,
  colors: Palette,
  hasConflicts?: unknown,
): { Icon: LucideIcon; color: string } {
  switch (state) {
    case 'merged':
      return { Icon: GitMerge, color: colors.prMerged }
    case 'closed':
      return { Icon: GitPullRequestClosed, color: colors.statusError }
    case 'draft':
      return { Icon: GitPullRequestDraft, color: colors.textTertiary }
    case 'open':
      // Conflicts recolour only an open request, and only a strict true counts: undefined or 1
      // keeps the normal colour.
      return { Icon: GitPullRequest, color: hasConflicts === true ? colors.warningFg : colors.statusDone }
    default:
      return { Icon: GitPullRequest, color: colors.textTertiary }
  }
}
