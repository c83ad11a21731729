/*
 * Draws the sheet in which a companion is made on a computer, with two more sheets beside it for
 * choosing a model and for importing. The `layer` value decides which of the three may be visible,
 * and the form gives way through null before another one opens. Values, failures and progress live
 * in the creation object, so edits, chosen models and the submit all pass through it, and this
 * component only reads its state. A successful submit hands over the new companion first and then
 * closes.
 */
import { useState } from 'react'
import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { resolveRemoteText } from '@/resources/remote-text'
import { ContextSheetFooterButton, ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { confirmDiscard } from '@/ui/sheets/confirm-discard'
import { useCloseFirst } from '@/ui/sheets/use-close-first'
import { FooterWithFailure } from '../footer-with-failure'
import { CompanionImportSheet } from '../import/companion-import-sheet'
import { useOffersImport } from '../import/use-offers-import'
import { CompanionFormWithModels } from '../models/companion-form-with-models'
import { CompanionModelPicker } from '../models/companion-model-picker'
import { readCompanionModelChain, withRouteAt } from '../models/model-chain'
import type { CompanionCreationState } from './companion-creation'
import { useCompanionCreation } from './use-companion-creation'

interface SheetProps {
  deviceId: string
  deviceName: string
  collectionId: string
  visible: boolean
  /** Receives the new companion. */
  onCreated(created: RemoteResourceRef): void
  /**
   * Closing the import sheet calls this too, so it ends the whole flow; that sheet's onClosed then
   * sets the layer back to the form for the next opening.
   */
  onClose(): void
}

/** Makes a companion on a computer, from the form that the computer describes, or brings one along. */
export function CompanionCreateSheet(props: SheetProps) {
  const { accountGeneration } = useAuth()
  // Another account generation, device or collection mounts a fresh sheet. This is needed because
  // useCompanionCreation builds its creation object once per mount, with the kept request bound to
  // the device and collection of that moment.
  return <Sheet key={`${accountGeneration}:${props.deviceId}:${props.collectionId}`} {...props} />
}

function Sheet({ deviceId, deviceName, collectionId, visible, onCreated, onClose }: SheetProps) {
  const { t, language } = useTranslation()
  const { creation, isOnline, ...shown } = useCompanionCreation({ deviceId, deviceName, collectionId, visible })
  const { data, values, isBusy, isLoading } = shown
  // Null stands for the step between two sheets, when none of the three is visible.
  const [layer, setLayer] = useState<'form' | 'models' | 'import' | null>('form')
  const { closeThen, runChosen } = useCloseFirst(layer === 'form', () => setLayer(null))
  // The next layer is handed to closeThen, and the form sheet's onClosed is wired to runChosen, so
  // the two sheets aren't asked to be visible together.
  const goTo = (next: typeof layer) => closeThen(() => setLayer(next))
  /** The place of the model that is being chosen. */
  const [picking, setPicking] = useState(0)
  const offersImport = useOffersImport(deviceId, visible && isOnline)
  const panel = data?.panels[0]
  const text = (key: string) => t(`devices.companionCreate.${key}`)
  // Being offline outranks whatever the last attempt left in the state; the submit button is
  // disabled then as well.
  const key = isOnline ? failureKey(shown) : 'devices.resources.hostOffline'
  const failure = key ? t(key, { deviceName }) : undefined

  const submit = async () => {
    const created = await creation.submit()
    // Null covers a lost answer, a refusal and a submit that never started. The sheet stays open
    // with what was entered, and the state supplies the failure text.
    if (!created) return
    onCreated(created)
    onClose()
  }
  /** False: the sheet stays. */
  const close = async () => {
    // Read from the store and not from this render's isBusy, because the state can move on while
    // the confirmation below is awaited. For the same reason it is checked again afterwards.
    if (creation.state.get().isBusy) return false
    if (creation.isDirty()) {
      const isSure = await confirmDiscard(t)
      if (!isSure || creation.state.get().isBusy) return false
      // With an unconfirmed request still open, this goes back to that request's values instead of
      // emptying the form.
      creation.discard()
    }
    onClose()
    return true
  }
  return (
    <>
      <CompanionSheet
        visible={visible && layer === 'form'}
        title={text('title')}
        onClose={close}
        onClosed={runChosen}
        initialSnap="full"
        preventDismiss={isBusy}
        footer={
          <FooterWithFailure failure={failure} testID="companion.create.failure">
            <ContextSheetFooterButton
              label={resolveRemoteText(panel?.action?.label, language) || text('submit')}
              busy={isBusy}
              disabled={!isOnline || creation.isBlocked()}
              onPress={() => void submit()}
              testID="companion.create.submit"
            />
          </FooterWithFailure>
        }
        testID="companion.create"
      >
        {offersImport ? (
          <ContextSheetGroup>
            <ContextSheetRow
              label={t('devices.companionImport.title')}
              detail={text('importHint')}
              trailing="chevron"
              disabled={isBusy}
              onPress={() => goTo('import')}
              testID="companion.create.import"
            />
          </ContextSheetGroup>
        ) : null}
        {panel ? (
          <CompanionFormWithModels
            {...{ deviceId, panel, values }}
            onChange={creation.edit}
            onChangeModels={creation.editModels}
            onPickModel={(position) => {
              // Set before the layer changes, so the picker opens on the route at this position,
              // and the choice is written back to the same place by withRouteAt.
              setPicking(position)
              goTo('models')
            }}
            disabled={isBusy}
          />
        ) : null}
        {isLoading && !panel ? <RemoteListSyncingPlaceholder /> : null}
        {!isLoading && !panel && isOnline ? (
          <ContextSheetRow label={t('devices.resources.retry')} onPress={() => void creation.reload()} />
        ) : null}
      </CompanionSheet>
      <CompanionModelPicker
        visible={visible && layer === 'models'}
        deviceId={deviceId}
        route={readCompanionModelChain(values.modelChain)[picking]}
        onClose={() => setLayer('form')}
        onSelect={(route) => creation.editModels(withRouteAt(creation.state.get().values, picking, route))}
      />
      <MountOnFirstOpen open={layer === 'import'}>
        {() => (
          <CompanionImportSheet
            host={{ deviceId, deviceName }}
            visible={visible && layer === 'import'}
            onClose={onClose}
            onClosed={() => setLayer('form')}
          />
        )}
      </MountOnFirstOpen>
    </>
  )
}

/**
 * The order of the checks decides which message wins. A request that is too large sets isTooLong
 * without hasFailed, so it has to be asked about first.
 */
function failureKey(state: Omit<CompanionCreationState, 'isBusy'>): string | null {
  const text = (key: string) => `devices.companionCreate.${key}`
  if (state.isTooLong) return text('tooLong')
  if (!state.hasFailed) return null
  // Counts only while no form has loaded; once there is data, the later checks choose the text.
  if (!state.data && state.isOutdated) return 'devices.companionProfile.hostUpgrade'
  // Comes before the load failure: after a restart with a kept request and a failed load, the user
  // reads that the outcome is unknown, not that the form is missing.
  if (state.isOutcomeUnknown) return text('unknown')
  if (!state.data) return text('loadFailed')
  return text(state.isNameTaken ? 'nameTaken' : 'failed')
}
