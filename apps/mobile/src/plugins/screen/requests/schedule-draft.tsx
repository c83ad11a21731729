/*
 * Lets the user complete an automation that a plugin proposed and has the computer create it. The
 * values start from the intent, are edited in a sheet and completed by a model from a second
 * sheet, and are then checked and turned into one input. That same input is sent and, if no
 * confirmation comes back, looked for in the computer's list of schedules. Fields and button stay
 * locked until the outcome is known. A confirmed or listed automation closes the sheet, and
 * anything else unlocks it with an error.
 */
import { useEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import { AGENT_KINDS } from 'tamber-shared/agent-kind'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { sleep } from '@/lib/clock'
import { ModelPickerSheet } from '@/models/picker-sheet/model-picker-sheet'
import { isScheduleListed } from '@/resources/schedules/schedule-confirmation'
import type { MobileScheduleDraft } from '@/resources/schedules/schedule-draft'
import {
  buildMobileScheduleInput,
  isScheduleCreated,
  type MobileScheduleInput,
} from '@/resources/schedules/schedule-input'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { MainWindowOptionButton } from '@/ui/buttons/choice-buttons'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import type { CardIntentProps } from '../../cards/card-intents'
import { CADENCES, proposedSchedule, scheduleToSend } from './schedule-values'

/**
 * The pause after a list request that failed. A list that does arrive is not asked for again.
 */
const CHECK_MS = 3_000

/** A plugin proposes an automation; the user completes it and has the computer keep it. */
export function PluginScheduleDraft({ intent, deviceId, onClose }: CardIntentProps) {
  const { t } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  // The initializer runs on the first render only, so a later render with another intent object
  // does not overwrite what the user has typed.
  const [values, setValues] = useState(() => proposedSchedule(intent))
  const [picksModel, setPicksModel] = useState(false)
  const [state, setState] = useState<'editing' | 'saving' | 'checking' | 'failed'>('editing')
  const [hint, setHint] = useState<string | null>(null)
  // A ref and not state, because running async code has to see the present value and not the one
  // from the render it started in.
  const life = useRef({ isMounted: true, hasStarted: false })
  useEffect(() => {
    // Set again on each mount: the ref survives a cleanup that is followed by another run of the
    // effect, and would otherwise stay false.
    life.current.isMounted = true
    return () => {
      life.current.isMounted = false
    }
  }, [])
  const { draft, cadence, time } = values
  const change = (changes: Partial<MobileScheduleDraft>) => {
    // The hint was about the values as they were before this change.
    setHint(null)
    // Builds on the latest values, not on those of this render, so two changes made before the
    // next render are both kept.
    setValues((before) => ({ ...before, draft: { ...before.draft, ...changes } }))
  }

  /** A request whose answer was lost may have made the automation: nothing can be pressed before that is known. */
  const isMade = async (input: MobileScheduleInput, isCurrent: () => boolean): Promise<boolean> => {
    // Only a failed list request leads to another round. A list that arrives decides the matter
    // either way, and leaving the screen or changing the account ends the loop with false.
    while (isCurrent()) {
      try {
        return isScheduleListed(
          await invoke(deviceId, 'tamber:schedule:list', [null, { sessionBindings: true }]),
          input,
        )
      } catch {
        await sleep(CHECK_MS)
      }
    }
    return false
  }
  const save = async () => {
    // State changes only with the next render, so two quick presses could both see "editing". The
    // ref is set at once and stops the second one.
    if (life.current.hasStarted || !draft.model || !draft.providerId) return
    const ready = scheduleToSend(values)
    // A string is the key of a text about what is wrong. This returns before hasStarted is set, so
    // the user can correct the value and press again.
    if (typeof ready === 'string') return setHint(ready)
    const owner = getMobileAuthOwner()
    const isCurrent = () => life.current.isMounted && isMobileAuthOwnerCurrent(owner)
    // Given to the request so that nothing is sent for a sheet that is gone or for an account that
    // is no longer the current one.
    const preSend = () => {
      if (!isCurrent()) throw new Error('PLUGIN_DRAFT_CLOSED')
    }
    const input = buildMobileScheduleInput(ready)
    life.current.hasStarted = true
    setState('saving')
    // A rejection becomes false, the same as an answer that does not confirm. Neither proves that
    // nothing was made, so both go on to the check and not straight to "failed".
    const isConfirmed = await invoke(deviceId, 'tamber:schedule:create', [input], { preSend }).then(
      isScheduleCreated,
      () => false,
    )
    if (!isConfirmed && isCurrent()) setState('checking')
    const isThere = isConfirmed || (await isMade(input, isCurrent))
    // The sheet may have been closed or the account changed during the waits, and then neither
    // onClose nor a state change may follow.
    if (!isCurrent()) return
    if (isThere) return onClose()
    // Released only after the list has answered without the automation. After a success it stays
    // set, so the same sheet cannot send twice.
    life.current.hasStarted = false
    setState('failed')
  }
  const isLocked = state === 'saving' || state === 'checking'
  return (
    <>
      <ContextSheet
        visible={!picksModel}
        title={t('plugins.automation.title')}
        onClose={onClose}
        footer={
          <MainWindowActionButton
            action={{
              ...{ label: t('plugins.automation.save'), tone: 'primary', busy: isLocked },
              ...{
                disabled: isLocked || !draft.model || !draft.providerId,
                onPress: () => void save(),
                testID: 'plugins.automation.save',
              },
            }}
          />
        }
        testID="plugins.automation"
      >
        <ContextSheetTextField
          accessibilityLabel={t('plugins.automation.name')}
          disabled={isLocked}
          onChange={(name) => change({ name })}
          placeholder={t('plugins.automation.name')}
          value={draft.name}
        />
        <ContextSheetTextField
          multiline
          accessibilityLabel={t('plugins.automation.prompt')}
          disabled={isLocked}
          onChange={(prompt) => change({ prompt })}
          placeholder={t('plugins.automation.prompt')}
          value={draft.prompt}
        />
        <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm, marginTop: spacing.sm }}>
          {CADENCES.map((option) => (
            <MainWindowOptionButton
              key={option}
              density="default"
              disabled={isLocked}
              label={t(`plugins.automation.cadence.${option}`)}
              onPress={() => setValues((before) => ({ ...before, cadence: option }))}
              selected={option === cadence}
            />
          ))}
        </View>
        {cadence === 'interval' ? (
          <ContextSheetTextField
            accessibilityLabel={t('plugins.automation.minutes')}
            disabled={isLocked}
            onChange={(intervalMinutes) => change({ intervalMinutes, intervalMinutesTouched: true })}
            placeholder={t('plugins.automation.minutes')}
            value={draft.intervalMinutes}
          />
        ) : (
          <ContextSheetTextField
            accessibilityLabel={t('plugins.automation.time')}
            disabled={isLocked}
            maxLength={5}
            onChange={(text) => {
              // The time lies beside the draft and not in it, so it does not go through change and
              // has to clear the hint here.
              setHint(null)
              setValues((before) => ({ ...before, time: text }))
            }}
            placeholder="09:00"
            value={time}
          />
        )}
        <ContextSheetGroup>
          <ContextSheetRow
            disabled={isLocked}
            label={t('plugins.automation.model')}
            onPress={() => setPicksModel(true)}
            testID="plugins.automation.model"
            trailing="chevron"
            value={draft.model || t('plugins.automation.chooseModel')}
          />
        </ContextSheetGroup>
        {hint ? <ContextSheetNote tone="error" text={t(hint)} /> : null}
        {state === 'checking' ? <ContextSheetNote text={t('plugins.automation.checking')} /> : null}
        {state === 'failed' ? <ContextSheetNote tone="error" text={t('plugins.automation.failed')} /> : null}
      </ContextSheet>
      <ModelPickerSheet
        otherComputers
        visible={picksModel}
        onClose={() => setPicksModel(false)}
        deviceId={deviceId}
        agents={AGENT_KINDS}
        selection={null}
        onSelect={async ({ agent, modelId, providerId, effort, fast }, target) => {
          // A pick that comes after the unmount changes nothing and is answered with false.
          if (!life.current.isMounted) return false
          // Both target fields are written with each pick, as undefined when there is no target,
          // so that the computer of an earlier pick does not remain in the draft.
          change({
            ...{ agentKind: agent, model: modelId, providerId: providerId ?? '', effort, fastMode: fast },
            modelAgentKind: target ? agent : undefined,
            modelAgentDeviceId: target?.deviceId,
          })
          setPicksModel(false)
          return true
        }}
        testID="plugins.automation.models"
      />
    </>
  )
}
