/*
 * Draws the sheet of a task's team: a group with the workers, a group to add one or stop the team,
 * and the last error when there is one. It keeps no state; team data and callbacks arrive as
 * props. The panel hands its whole props to each worker row, which picks its busy flag and press
 * handlers from them and gives its status to the dot. The limits in the settings shape both the
 * footer text and whether a worker can be added.
 */
import { CircleStop, UserPlus } from 'lucide-react-native'
import { View } from 'react-native'
import { type BrumeTeamWorker, type BrumeWorkerStatus, brumeWorkerSlotState } from 'tamber-shared/team/team'
import { shouldShowWorkerLabel } from 'tamber-shared/team/worker-names'
import { useTranslation } from '@/i18n/use-translation'
import { mobileAgentLabel } from '@/models/agents/agent-names'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, textStyles } from '@/theme/tokens'
import {
  ContextSheetError,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { Text } from '@/ui/text/text'
import { brumeRoleDisplayName } from '../roles/worker-roles'
import type { BrumeTeam } from '../use-team'

interface PanelProps extends BrumeTeam {
  /**
   * Disables the worker rows, the create row and the stop row together while it is true.
   */
  busy: boolean
  onWorkerPress(worker: BrumeTeamWorker): void
  onWorkerLongPress(worker: BrumeTeamWorker): void
  onCreateWorker(): void
  onEndTeam(): void
}

/** Who works for this task, and what can be done about it. */
export function BrumeTeamPanelView(props: PanelProps) {
  const { workers, settings, loading, busy, error } = props
  const { t } = useTranslation()
  const { colors } = useTheme()
  // Until the settings are there, no limit can be checked, so the state counts as 'ok' and
  // creating stays possible. Once known, only 'hard' disables the create row; another state than
  // 'ok' merely adds the hint.
  const slots = settings ? brumeWorkerSlotState(workers, settings) : 'ok'
  const running = workers.filter(({ status }) => status === 'running').length
  // The slot state is part of the translation key: 'hard' reads session.collab.hardLimitHint with
  // workerHardLimit, and what remains takes workerSoftLimit. The hint serves twice, in the footer
  // and as the create row's accessibility hint.
  const hint =
    slots === 'ok' || !settings
      ? null
      : t(`session.collab.${slots}LimitHint`, {
          limit: slots === 'hard' ? settings.workerHardLimit : settings.workerSoftLimit,
        })
  // Stays null without settings; the footer filters out empty parts and becomes undefined when
  // both are missing.
  const limits =
    settings && t('session.collab.limitSummary', { soft: settings.workerSoftLimit, hard: settings.workerHardLimit })
  return (
    <>
      <ContextSheetGroup label={t('session.collab.workerCountSummary', { count: workers.length, running })}>
        {workers.length === 0 ? (
          <ContextSheetNote text={t(loading ? 'session.collab.loading' : 'session.collab.noWorkers')} />
        ) : (
          workers.map((worker) => <WorkerRow key={worker.workerId} worker={worker} {...props} />)
        )}
      </ContextSheetGroup>
      <ContextSheetGroup
        label={t('session.collab.manageGroup')}
        footer={[hint, limits].filter(Boolean).join('\n') || undefined}
      >
        <ContextSheetRow
          icon={<UserPlus size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />}
          label={t('session.collab.createWorkerTitle')}
          trailing="chevron"
          accessibilityHint={hint ?? undefined}
          disabled={busy || slots === 'hard'}
          onPress={props.onCreateWorker}
          testID="collab.createWorkerRow"
        />
        {workers.length > 0 ? (
          <ContextSheetRow
            destructive
            icon={<CircleStop size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.destructive} />}
            label={t('session.collab.stop')}
            disabled={busy}
            onPress={props.onEndTeam}
            testID="collab.stopRow"
          />
        ) : null}
      </ContextSheetGroup>
      {error ? (
        <ContextSheetGroup>
          <ContextSheetError text={error} testID="collab.teamError" />
        </ContextSheetGroup>
      ) : null}
    </>
  )
}

function WorkerRow({ worker, busy, onWorkerPress, onWorkerLongPress }: PanelProps & { worker: BrumeTeamWorker }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  const { workerId, role, label, status, agentKind, model, executionDevice } = worker
  // Only an explicit false counts as away. A worker without an execution device, or one whose
  // reachability is not given, is shown with its normal status.
  const isAway = executionDevice?.reachable === false
  const agent = [mobileAgentLabel(agentKind), model]
  // A worker on another device begins with that device's name. When it is away, the unreachable
  // text takes the place of agent and model, and the trailing status is left out too, so "Attic"
  // gives the name, a dot and that text.
  const details = executionDevice
    ? [
        executionDevice.deviceName ?? t('session.collab.otherComputer'),
        ...(isAway ? [t('session.collab.deviceUnreachable')] : agent),
      ]
    : agent
  const name = brumeRoleDisplayName(role)
  return (
    <ContextSheetRow
      icon={<WorkerStatusDot status={status} />}
      label={shouldShowWorkerLabel(role, label) ? `${name} #${label}` : name}
      detail={details.filter(Boolean).join(' · ')}
      trailing={
        isAway ? undefined : (
          <Text style={[textStyles.footnote, { color: status === 'error' ? colors.errorText : colors.textTertiary }]}>
            {t(`session.collab.status.${status}`)}
          </Text>
        )
      }
      disabled={busy}
      onPress={() => onWorkerPress(worker)}
      onLongPress={() => onWorkerLongPress(worker)}
      testID={`collab.worker.${workerId}`}
    />
  )
}

const DOT = 8

export function WorkerStatusDot({ status }: { status: BrumeWorkerStatus }) {
  const { colors } = useTheme()
  const color = {
    running: colors.statusAccent,
    done: colors.statusDone,
    error: colors.statusError,
    idle: colors.textTertiary,
  }[status]
  // The outer box is as wide as a large icon, so worker labels line up with the labels of the rows
  // that carry real icons.
  return (
    <View style={{ width: iconSize.lg, alignItems: 'center' }}>
      <View style={{ width: DOT, height: DOT, borderRadius: radius.pill, backgroundColor: color }} />
    </View>
  )
}
