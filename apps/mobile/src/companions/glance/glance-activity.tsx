/*
 * Gathers a companion's recent tasks from the computers it is known on and shows them with the
 * files and pull requests that came of them. Hooks can't be called in a loop, so components that
 * draw nothing do the reading, one for each computer and one for each task. They report into two
 * maps in `Activity`, from which the lists are worked out. A computer's answer can thus bring in
 * new tasks, which in turn mount readers for their pull requests.
 */
import { MessageSquare } from 'lucide-react-native'
import { useCallback, useEffect, useMemo, useState } from 'react'
import { View } from 'react-native'
import type { OpenRecord } from 'tamber-shared/records'
import { useRemoteCompanionQuery } from '@/chat/teammates/use-remote-companion-query'
import { useTranslation } from '@/i18n/use-translation'
import { isAccessRevokedRemoteError } from '@/lib/remote-error'
import { prStatusKey } from '@/sessions/pull-requests/pr-status'
import type { HomeSessionPrInfo } from '@/sessions/pull-requests/session-pull-requests'
import { useHomeSessionPr } from '@/sessions/pull-requests/use-home-session-pr'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { useRemoteHomeSessions, useRemoteHomeStatusVersion } from '@/sessions/store/use-session-store'
import { useTheme } from '@/theme/theme-provider'
import { iconStroke } from '@/theme/tokens'
import { companionGlanceOutputs } from '../profile/companion-outputs'
import { Outputs } from './glance-outputs'
import { GLANCE_ICON_SIZE, Row, Section, useFolded } from './glance-rows'
import { type CompanionTask, readListedSessions, recentCompanionTasks } from './recent-tasks'
import { useRememberedCompanions } from './remembered-companions'

const SHOWN_FOLDED = 5
const READ_AGAIN_MS = 30_000
const LISTED = [200, 'all', { fresh: true }]

interface ActivityProps {
  botId: string
  deviceId: string
  /** The conversation beside which this is shown. */
  sessionId: string
  online: boolean
  onOpenTask(sessionId: string, deviceId: string): void
}

/** What a companion has worked on lately, on whichever computer, and what came of it. */
export function Activity({ botId, deviceId, sessionId, online, onOpenTask }: ActivityProps) {
  const { t } = useTranslation()
  const { rows, keyOf } = useRememberedCompanions()
  const sessions = useRemoteHomeSessions()
  const [answers, setAnswers] = useState<ReadonlyMap<string, readonly OpenRecord[]>>(new Map())
  const [pullRequests, setPullRequests] = useState<ReadonlyMap<string, HomeSessionPrInfo | null>>(new Map())
  const key = keyOf(botId, deviceId)
  // The given computer comes first and is there even if no remembered row names it. The set drops
  // repeats, since two readers for one computer would share a key.
  const hosts = useMemo(() => {
    const same = rows.filter(({ host, item }) => keyOf(item.ref.id, host.deviceId) === key)
    return [...new Set([deviceId, ...same.map(({ host }) => host.deviceId)])]
  }, [rows, keyOf, key, deviceId])
  const tasks = useMemo(
    () => recentCompanionTasks({ sessions, answers, companion: { key, keyOf }, except: sessionId }),
    [sessions, answers, key, keyOf, sessionId],
  )
  const { shown, fold } = useFolded(tasks, SHOWN_FOLDED, 'companion.glance.tasks.more')
  // Must stay the same function between renders, because the reader's effect depends on it. A new
  // one each time would run the effect, which sets a new map and renders again, without end.
  // Building on `known` lets several computers answer at once without losing an entry.
  const hearTasks = useCallback(
    (host: string, listed: readonly OpenRecord[]) => setAnswers((known) => new Map(known).set(host, listed)),
    [],
  )
  // Stable for the same reason as `hearTasks`. A null is stored as well, so a pull request that is
  // no longer found also goes from the list.
  const hearPullRequest = useCallback(
    (task: string, found: HomeSessionPrInfo | null) => setPullRequests((known) => new Map(known).set(task, found)),
    [],
  )
  // Not asked without a conversation to ask about. The files come from this computer, which is why
  // they are opened with its `deviceId` below.
  const delegations = useRemoteCompanionQuery(deviceId, 'tamber:bot-delegations:list', [sessionId], {
    enabled: online && sessionId !== '',
  })
  const files = useMemo(() => companionGlanceOutputs(delegations.value, botId), [delegations.value, botId])
  // Looks up present tasks only, so entries left in the map by tasks that have gone don't show.
  // Tasks with null or no answer yet add nothing.
  const found = tasks.flatMap((task) => pullRequests.get(taskKey(task)) ?? [])
  return (
    <>
      {hosts.map((host) => (
        <TaskReader key={host} deviceId={host} onTasks={hearTasks} />
      ))}
      {tasks.map((task) => (
        <PrReader key={taskKey(task)} task={task} onPullRequest={hearPullRequest} />
      ))}
      {tasks.length > 0 ? (
        <Section label={t('devices.glance.recentTasks')}>
          {shown.map((task) => (
            <RecentTask key={taskKey(task)} task={task} onPress={() => onOpenTask(task.id, task.deviceId)} />
          ))}
          {fold}
        </Section>
      ) : null}
      <Outputs files={files} pullRequests={latestOfEach(found)} onOpenTask={(id) => onOpenTask(id, deviceId)} />
    </>
  )
}

/**
 * An ID is only taken as unique within its computer. Writing the pair as JSON keeps ("a", "b:c")
 * apart from ("a:b", "c"), which joining with a colon would not.
 */
const taskKey = ({ deviceId, id }: CompanionTask): string => JSON.stringify([deviceId, id])

/** Two tasks may work on the same pull request. */
function latestOfEach(found: readonly HomeSessionPrInfo[]) {
  const seenAt = ({ ref }: HomeSessionPrInfo) => ref.lastSeenAt ?? 0
  // Lays a task's main pull request and its additional ones side by side, in a new array that can
  // be sorted in place.
  const all = found.flatMap(({ additional = [], ...main }) => [main, ...additional])
  const latest = new Map<string, HomeSessionPrInfo>()
  // With the newest first, the first one met for a key is the one to keep: of two sightings at 5
  // and 9, the one at 9 stays. One without a time counts as 0 and gives way to any with a later
  // time.
  for (const one of all.sort((a, b) => seenAt(b) - seenAt(a))) {
    const key = prStatusKey(one.ref)
    if (!latest.has(key)) latest.set(key, one)
  }
  return [...latest.values()]
}

interface TaskReaderProps {
  deviceId: string
  onTasks(deviceId: string, listed: readonly OpenRecord[]): void
}

/** Asks one computer for its tasks as long as the sheet is open. */
function TaskReader({ deviceId, onTasks }: TaskReaderProps): null {
  const { value, cause } = useRemoteCompanionQuery(deviceId, 'local-db:sessions:list', LISTED, {
    refreshIntervalMs: READ_AGAIN_MS,
  })
  useEffect(() => {
    // Once access is revoked, an empty list clears the tasks this computer reported before. With
    // any other error, or before an answer, nothing is reported unless there is a list, so what
    // was known stays.
    if (isAccessRevokedRemoteError(cause ?? '')) onTasks(deviceId, [])
    else if (Array.isArray(value)) onTasks(deviceId, readListedSessions(value, deviceId))
  }, [value, cause, deviceId, onTasks])
  return null
}

interface PrReaderProps {
  task: CompanionTask
  onPullRequest(task: string, found: HomeSessionPrInfo | null): void
}

function PrReader({ task, onPullRequest }: PrReaderProps): null {
  // Takes `updatedAt` along, so the hook gets a new argument when the task has moved on.
  const found = useHomeSessionPr(task.deviceId, task.id, true, task.updatedAt, true, true)
  const key = taskKey(task)
  useEffect(() => onPullRequest(key, found), [key, found, onPullRequest])
  return null
}

function RecentTask({ task, onPress }: { task: CompanionTask; onPress(): void }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  // The result isn't used. The live activity below is read by a plain getter, which would not by
  // itself render this row again when the status changes.
  useRemoteHomeStatusVersion()
  const live = remoteSessionStore.getSessionLiveActivity(task.id, task.deviceId)
  // Only a completed task that still asks for attention gets the dot; a running one doesn't.
  const isUnread = live?.phase === 'completed' && live.attention === true
  return (
    <Row
      inlineMeta
      icon={<MessageSquare size={GLANCE_ICON_SIZE} strokeWidth={iconStroke.thin} color={colors.textSecondary} />}
      title={task.title || t('devices.list.untitled')}
      trailing={
        isUnread ? (
          <View
            accessibilityLabel={t('devices.glance.unread')}
            accessibilityRole="image"
            style={{ width: 6, height: 6, borderRadius: 3, backgroundColor: colors.statusDone }}
          />
        ) : undefined
      }
      onPress={onPress}
      testID="companion.glance.task"
    />
  )
}
