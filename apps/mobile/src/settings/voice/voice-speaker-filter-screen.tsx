/*
 * Lets the user switch the speaker filter, choose its strictness and teach it a voice. The screen
 * reads one store snapshot and passes it down: until the model state is 'ready' the lower group
 * offers the download, then it gives way to enrolment. Actions on the filter write through
 * speaker-filter functions, and the screen follows the store, while clips in progress live in
 * useEnrollment.
 */
import { useEffect } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { showAlert } from '@/platform/device/alerts'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow, SettingsSwitchRow } from '@/ui/settings-rows/settings-rows'
import { showConfirm } from '@/ui/sheets/confirm'
import { SPEAKER_ENROLLMENT_MAX_CLIP_SEC } from '@/voice/speaker/enrollment'
import {
  cancelMobileSpeakerModelDownload,
  deleteMobileSpeakerProfile,
  downloadMobileSpeakerModels,
  hydrateMobileSpeakerFilter,
  type MobileSpeakerFilterSnapshot,
  mobileSpeakerFilter,
  setMobileSpeakerFilterEnabled,
  setMobileSpeakerFilterStrictness,
} from '@/voice/speaker/speaker-filter'
import { SPEAKER_GATE_STRICTNESS_VALUES } from '@/voice/speaker/speaker-gate'
import { SettingsChoiceRow } from '../appearance/settings-choice-row'
import { SettingsFrame } from '../settings-frame'
import { useEnrollment } from './use-enrollment'

const ID = 'settings.voiceSpeakerFilter'
/**
 * Divides by 1024 × 1024 and keeps one decimal: 1,572,864 bytes become "1.5 MB".
 */
const megabytes = (bytes: number) => `${(bytes / 1_048_576).toFixed(1)} MB`

/** In a loud room the phone listens to its owner alone, once it knows the voice. */
export function VoiceSpeakerFilterScreen() {
  const { t } = useTranslation()
  const state = useStore(mobileSpeakerFilter)
  // void turns the promise into undefined, since an effect may return nothing but a cleanup
  // function. The switch stays disabled until the store reports hydrated, so nobody changes a
  // value that has not been read yet.
  useEffect(() => void hydrateMobileSpeakerFilter(), [])
  // Takes a change already started and adds the alert for a failed save. The controls show the
  // store's values, not a local copy.
  const save = (change: Promise<void>) => void change.catch(() => showAlert({ title: t('settings.saveFailed') }))
  return (
    <SettingsFrame title={t(`${ID}.screenTitle`)} testID={ID}>
      <SettingsGroup footer={t(`${ID}.hint`)}>
        <SettingsSwitchRow
          label={t(`${ID}.enabled`)}
          value={state.enabled}
          disabled={!state.hydrated}
          onValueChange={(enabled) => save(setMobileSpeakerFilterEnabled(enabled))}
          switchTestID={`${ID}.switch`}
        />
        <SettingsChoiceRow
          label={t(`${ID}.strictness.title`)}
          options={SPEAKER_GATE_STRICTNESS_VALUES.map((id) => ({ id, label: t(`${ID}.strictness.options.${id}`) }))}
          value={state.strictness}
          onChange={(strictness) => save(setMobileSpeakerFilterStrictness(strictness))}
          testID={`${ID}.strictness`}
        />
      </SettingsGroup>
      {state.modelState === 'ready' ? <EnrollmentGroup state={state} /> : <ModelGroup state={state} />}
    </SettingsFrame>
  )
}

export function ModelGroup({ state }: { state: MobileSpeakerFilterSnapshot }) {
  const { t } = useTranslation()
  // A failure that carries no reason of its own is shown as a network error.
  const { modelState, downloadedBytes, totalBytes, downloadError = 'network' } = state
  const total = megabytes(totalBytes)
  const text = (key: string, values?: Record<string, string | number>) => t(`${ID}.model.${key}`, values)
  // Downloading gets its own group, whose one row cancels. Every other state that reaches this
  // component shares the group below, with the label and message depending on whether a download
  // has failed.
  if (modelState === 'downloading')
    return (
      <SettingsGroup title={text('title')} footer={text('downloading', { done: megabytes(downloadedBytes), total })}>
        <ActionInfoRow
          label={text('cancel')}
          chevron={false}
          onPress={cancelMobileSpeakerModelDownload}
          testID={`${ID}.model.cancel`}
        />
      </SettingsGroup>
    )
  // Failure swaps the footer with the download size for an error message, and the row then reads
  // as a retry of the same download.
  const hasFailed = modelState === 'failed'
  return (
    <SettingsGroup
      title={text('title')}
      footer={hasFailed ? undefined : text('needed', { size: total })}
      footerTestID={`${ID}.model.footer`}
      messages={[hasFailed && { text: text(`failed.${downloadError}`), testID: `${ID}.model.failed` }]}
    >
      <ActionInfoRow
        label={text(hasFailed ? 'retry' : 'download')}
        chevron={false}
        onPress={() => void downloadMobileSpeakerModels()}
        testID={`${ID}.model.download`}
      />
    </SettingsGroup>
  )
}

function EnrollmentGroup({ state }: { state: MobileSpeakerFilterSnapshot }) {
  const { t } = useTranslation()
  const { clips, activeStep, progress, isLearning, error, markedStep, record, stop, learn } = useEnrollment()
  const text = (key: string, values?: Record<string, string | number>) => t(`${ID}.enrollment.${key}`, values)
  // The order matters. A step being recorded again may still hold its old clip or a mark, yet must
  // show the seconds; a marked step holds a clip too, yet must ask for another one.
  const status = (step: number) => {
    // Progress is a fraction of the longest clip, rounded down to whole seconds: if that were 10
    // seconds, 0.37 would show 3.
    if (step === activeStep)
      return text('recording', { seconds: Math.floor(progress * SPEAKER_ENROLLMENT_MAX_CLIP_SEC) })
    if (step === markedStep) return text('again')
    return text(clips[step] ? 'recorded' : 'record')
  }
  // Deletes the profile after a confirmed question and reports a failure. The row itself goes away
  // when the store no longer says enrolled.
  const forget = async () => {
    const isSure = await showConfirm({
      title: text('forgetQuestion'),
      message: text('forgetMessage'),
      cancelLabel: t('devices.common.cancel'),
      confirmLabel: text('forget'),
      destructive: true,
      cancelable: true,
    })
    if (isSure) await deleteMobileSpeakerProfile().catch(() => showAlert({ title: t('settings.saveFailed') }))
  }
  // A tap on a clip row starts its recording, and a second tap on the same row stops it. Meanwhile
  // the other clip rows and the learn row are disabled, and learn also waits until no slot is
  // null.
  return (
    <SettingsGroup
      title={text('title')}
      footer={text(state.enrolled ? 'known' : 'passage')}
      footerTestID={`${ID}.enrollment.hint`}
      messages={[error !== null && { text: t(`${ID}.error.${error}`), testID: `${ID}.error` }]}
    >
      {clips.map((_, step) => (
        <ActionInfoRow
          // biome-ignore lint/suspicious/noArrayIndexKey: steps keep their places
          key={step}
          label={text('clip', { number: step + 1 })}
          value={status(step)}
          chevron={false}
          disabled={isLearning || (activeStep !== null && activeStep !== step)}
          onPress={() => (step === activeStep ? stop() : void record(step))}
          testID={`${ID}.clip.${step + 1}`}
        />
      ))}
      <ActionInfoRow
        label={text(isLearning ? 'learning' : 'learn')}
        chevron={false}
        disabled={isLearning || activeStep !== null || clips.some((clip) => clip === null)}
        onPress={() => void learn()}
        testID={`${ID}.learn`}
      />
      {state.enrolled ? (
        <ActionInfoRow label={text('forget')} destructive chevron={false} onPress={forget} testID={`${ID}.forget`} />
      ) : null}
    </SettingsGroup>
  )
}
