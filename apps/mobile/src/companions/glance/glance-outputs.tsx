/*
 * Merges files and pull requests into one list by time and folds it when it is long. Pressing a
 * file opens the task that made it through the parent, while a pull request opens its web address
 * from here and shows its own failure beneath the row.
 */
import { useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { openUrl } from '@/platform/device/links'
import { prStatusVisual } from '@/sessions/conversation-view/pr-status-visual'
import { sessionPrUrl } from '@/sessions/pull-requests/pr-address'
import { prNumberLabel, prStatusKey } from '@/sessions/pull-requests/pr-status'
import type { PrWithStatus } from '@/sessions/pull-requests/session-pull-requests'
import { useTheme } from '@/theme/theme-provider'
import { iconStroke, spacing, textStyles } from '@/theme/tokens'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { FileTypeIcon } from '@/ui/pictures/file-type-icon'
import { Text } from '@/ui/text/text'
import { GLANCE_ICON_SIZE, Row, Section, useFolded } from './glance-rows'

const SHOWN_FOLDED = 3

/** A file that the companion's work has brought about. */
export interface FileOutput {
  key: string
  name: string
  /**
   * The task that is opened when the file is pressed.
   */
  childSessionId: string
  at: number
}

interface OutputsProps {
  files: readonly FileOutput[]
  pullRequests: readonly PrWithStatus[]
  onOpenTask(sessionId: string): void
}

/** What has come of a companion's work, the latest first. */
export function Outputs({ files, pullRequests, onOpenTask }: OutputsProps) {
  const { t } = useTranslation()
  // Brings both kinds into one shape, of which exactly one of `file` and `pullRequest` is set. The
  // prefixes keep a file and a pull request from sharing a key. Equal times are ordered by key, so
  // rows don't swap places between renders; a pull request never seen counts as 0 and sinks to the
  // end.
  const items = [
    ...files.map((file) => ({ key: `file:${file.key}`, at: file.at, file, pullRequest: undefined })),
    ...pullRequests.map((pullRequest) => ({
      ...{ key: `pr:${prStatusKey(pullRequest.ref)}`, at: pullRequest.ref.lastSeenAt ?? 0 },
      ...{ file: undefined, pullRequest },
    })),
  ].sort((a, b) => b.at - a.at || a.key.localeCompare(b.key))
  // Has to come before the early return, because hooks must run in the same order on each render.
  const { shown, fold } = useFolded(items, SHOWN_FOLDED, 'companion.glance.output.more')
  if (items.length === 0) return null
  return (
    <Section label={t('devices.glance.outputs')}>
      {shown.map(({ key, file, pullRequest }) => (
        <RowBoundary key={key} of={file ?? pullRequest}>
          {file ? (
            <Row
              inlineMeta
              icon={<FileTypeIcon name={file.name} size={GLANCE_ICON_SIZE} />}
              title={file.name}
              onPress={() => onOpenTask(file.childSessionId)}
              testID="companion.glance.output"
            />
          ) : (
            <PrOutput {...pullRequest} />
          )}
        </RowBoundary>
      ))}
      {fold}
    </Section>
  )
}

/**
 * Works without a status too: the row then falls back to owner, repository and number as its
 * title, and can still be opened.
 */
function PrOutput({ ref, status }: PrWithStatus) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const [hasFailed, setFailed] = useState(false)
  // A status that could not be read is treated like none, so nothing below relies on its fields.
  const known = status?.ok ? status : null
  const { Icon, color } = prStatusVisual(known?.status, colors, known?.conflicts)
  // The title isn't part of the declared type, so it is read as unknown and used only if it is a
  // text. One of nothing but spaces becomes empty and gives way to the fallback.
  const name = (known as { title?: unknown } | null)?.title
  const title = typeof name === 'string' ? name.trim() : ''
  const open = () => {
    // Takes away the message of an earlier attempt before trying again.
    setFailed(false)
    const url = sessionPrUrl(ref)
    // Having no address and failing to open one end in the same message.
    if (!url) return setFailed(true)
    openUrl(url).catch(() => setFailed(true))
  }
  return (
    <View>
      <Row
        inlineMeta
        icon={<Icon size={GLANCE_ICON_SIZE} strokeWidth={iconStroke.thin} color={color} />}
        title={title || `${ref.owner}/${ref.repo} ${prNumberLabel(ref)}`}
        onPress={open}
        testID="companion.glance.pr"
      />
      {hasFailed ? (
        <Text
          accessibilityRole="alert"
          style={{ ...textStyles.footnote, color: colors.errorText, padding: spacing.lg, paddingTop: 0 }}
        >
          {t('devices.glance.openFailed')}
        </Text>
      ) : null}
    </View>
  )
}
