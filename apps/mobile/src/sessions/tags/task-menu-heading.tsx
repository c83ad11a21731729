/*
 * Heads a menu with a session's title and tag chips, read from the session store so that a change
 * shows while the menu is open. The session passed in supplies the ids for that lookup and stands
 * in when the store has no entry.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { projectDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import { normalizeTaskTags } from '@/labels/tasks/task-tags'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'
import type { RemoteSession } from '../store/remote-session'
import { useRemoteSessionDetail } from '../store/use-session-store'
import { TaskTagLabels } from './task-tag-labels'

/** Says which task a menu is about, as it is called and tagged now. */
export function TaskMenuHeading({ session, showTitle = true }: { session: RemoteSession; showTitle?: boolean }) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const live = useRemoteSessionDetail(session.deviceLinkDeviceId ?? '', session.id) ?? session
  // Normalised before the length is tested, so the checks below count the tags that will be drawn
  // and not the raw field.
  const tags = normalizeTaskTags(live.tags)
  // An empty View would still take up room with its top padding, so nothing at all is returned.
  if (!showTitle && tags.length === 0) return null
  return (
    <View style={styles.heading}>
      {showTitle ? (
        <Text accessibilityRole="header" numberOfLines={2} style={styles.title}>
          {projectDraftSessionTitle(live.title, t('session.menu.unnamedTitle'))}
        </Text>
      ) : null}
      {tags.length > 0 ? (
        <View style={styles.tags}>
          <TaskTagLabels tags={tags} />
        </View>
      ) : null}
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    heading: { gap: spacing.sm, paddingTop: spacing.md },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, textAlign: 'center', color: colors.textPrimary },
    tags: { flexDirection: 'row', flexWrap: 'wrap', justifyContent: 'center', gap: spacing.xs },
  }) as const
