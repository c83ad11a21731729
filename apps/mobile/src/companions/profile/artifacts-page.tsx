/*
 * Lists the files from a companion's delegated work, grouped by task, with a way to each file and
 * to the task itself. One query supplies the answer, from which the rows and a single note about
 * failure, emptiness or loading are derived. Being offline disables the actions but doesn't by
 * itself remove rows.
 */
import { useRemoteCompanionQuery } from '@/chat/teammates/use-remote-companion-query'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord } from '@/lib/read-record'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import { companionArtifactRows } from './companion-outputs'

interface ArtifactsProps {
  deviceId: string
  botId: string
  /** The companion's conversation, from which the work was handed out. */
  sessionId: string
  /**
   * Gates the query, each row that can be pressed and the retry.
   */
  online: boolean
  /**
   * Gets the session of the task that was handed out, not the companion's own.
   */
  onOpenTask(sessionId: string): void
}

/** The files that came of work which the companion had others do. */
export function CompanionProfileArtifacts({ deviceId, botId, sessionId, online, onOpenTask }: ArtifactsProps) {
  const { t } = useTranslation()
  const push = useGuardedPush()
  // Not asked while offline or while the session id is still empty.
  const { value, error, refresh } = useRemoteCompanionQuery(deviceId, 'tamber:bot-delegations:list', [sessionId], {
    enabled: online && sessionId !== '',
  })
  const rows = companionArtifactRows(value, botId)
  // An answer can arrive and still be a refusal, so `ok` has to be exactly true. An undefined
  // value means no answer yet and isn't a failure.
  const isFailed = error || (value !== undefined && asRecord(value)?.ok !== true)
  // Failure comes first, so that a refused answer without rows isn't reported as empty. Loading is
  // claimed only while online; offline, the note at the top already explains the wait.
  const note = isFailed
    ? t('devices.companionProfile.readFailed')
    : value !== undefined
      ? rows.length === 0 && t('devices.companionProfile.artifactsEmpty')
      : online && t('devices.resources.loading')
  // The preview opens in the session of the task, since the path belongs to that one and not to
  // the companion's conversation.
  const open = (childSessionId: string, relPath: string) =>
    push({ pathname: '/files/preview/[sessionId]', params: { sessionId: childSessionId, deviceId, relPath } })
  // A task without a session still shows its files, but they can't be opened and the row that
  // leads to the task is left out.
  return (
    <>
      {online ? null : <ContextSheetNote text={t('devices.resources.hostOffline')} />}
      {rows.map(({ id, title, files, childSessionId }) => (
        <ContextSheetGroup key={id} label={title}>
          {files.map((path) => (
            <ContextSheetRow
              key={path}
              label={path}
              disabled={!online || childSessionId === null}
              onPress={() => childSessionId && open(childSessionId, path)}
              testID="companion.artifact"
            />
          ))}
          {childSessionId ? (
            <ContextSheetRow
              label={t('devices.companionProfile.openSourceTask')}
              disabled={!online}
              onPress={() => onOpenTask(childSessionId)}
            />
          ) : null}
        </ContextSheetGroup>
      ))}
      {note ? <ContextSheetNote text={note} /> : null}
      {isFailed ? (
        <ContextSheetGroup>
          <ContextSheetRow label={t('devices.resources.retry')} disabled={!online} onPress={refresh} />
        </ContextSheetGroup>
      ) : null}
    </>
  )
}
