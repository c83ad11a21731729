/*
 * Keeps the configuration on show and decides what an edit does to it. Normally an edit goes
 * through `changeParameters` and is shown once taken; while a favorite is being edited it stays
 * local until it is saved. Stored changes run inside `changes.transact`, which also supplies the
 * busy state, the error and the notice passed to the view.
 */
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { modelKey } from '../unified/entries'
import { type MobileModelConfig, withAgent } from '../unified/model-config'
import type { UnifiedPickerRow } from '../unified/picker-types'
import { favoriteSourceOf, type RowSource, rowKey, storedFavoriteOf } from '../unified/rows'
import { changeParameters, hasOwnParameters } from './parameter-changes'
import { PickerOptions } from './picker-options'
import type { ModelPickerProps } from './picker-props'
import type { ModelPicker } from './use-model-picker'

interface OptionsPageProps {
  picker: ModelPicker
  source: RowSource
  /** As it was when its options were opened. */
  row: UnifiedPickerRow
  agents: ModelPickerProps['agents']
  /** Why the task's computer did not take a change. */
  refusal: string | null
  testID: string
}

/** The options of one row, and what changing them does. */
export function PickerOptionsPage(props: OptionsPageProps) {
  const { source, agents, testID } = props
  const { context, preferences, changes, apply, remember, liveConfig: live } = props.picker
  const { catalog, entry } = source
  const { t } = useTranslation()
  // A state of its own, because `props.row` stays as it was when the options were opened.
  const [config, setConfig] = useState(props.row.config)
  const [isEditing, setEditing] = useState(false)
  const [duplicate, setDuplicate] = useState(false)
  // Carries the configuration now on show, so the next change is compared with what is in force by
  // the latest values and not by those from the opening.
  const row = { ...props.row, config }
  const memory = context.memoryOf(catalog.deviceId)
  // For another computer no agent is ruled out here; the capability of the entry still decides
  // whether fast mode can be changed.
  const fastCapable = catalog.deviceId === null ? context.fastCapable : () => true
  // Looked up by the current configuration, so it can come and go with each edit. `favorite`
  // further down is the one the row was opened from.
  const saved = storedFavoriteOf(source, config, preferences.favorites)
  const place = preferences.favoritesReady ? favoriteSourceOf(source) : null

  function change(next: MobileModelConfig, reset = false): void {
    // Nothing is applied or stored in this mode. The duplicate warning goes, since the new values
    // may no longer match another favorite.
    if (isEditing) {
      setDuplicate(false)
      setConfig(next)
      return
    }
    void changes.transact(async (isCurrent) => {
      const outcome = await changeParameters(
        { row, config: next, reset, live, wasFavorite: saved !== undefined },
        {
          ...{ apply, saveEngine: preferences.saveEngine, memory, agents },
          // After a reset nothing is kept, and the key of the plain model is passed along with
          // that of the row, so both are dropped where they differ.
          remember: ({ key }, kept) => remember([key, ...(kept ? [] : [rowKey(catalog, entry)])], kept),
        },
      )
      // A refused change leaves the shown configuration as it was and brings no notice.
      if (outcome === false) return null
      if (isCurrent()) setConfig(next)
      return outcome
    })
  }

  function toggleFavorite(): void {
    const held = saved && preferences.heldFavorite(saved.uid)
    void changes.transact(async () => {
      if (held) await preferences.changeFavorite({ remove: held })
      else if (place) await preferences.changeFavorite({ add: { ...config, providerId: place } })
      return held ? 'favoriteRemoved' : 'favoriteSaved'
    })
  }

  const { favorite } = props.row
  function saveEdited(): void {
    const held = favorite && preferences.heldFavorite(favorite.uid)
    // Another favorite already says the same. Saving one without changes passes, as the match is
    // then the favorite itself.
    if (saved && saved.uid !== favorite?.uid) {
      setDuplicate(true)
      return
    }
    void changes.transact(async () => {
      // Thrown inside the transaction, before editing is switched off, so the edited values stay
      // on the page.
      if (!held) throw new Error('The favorite is gone')
      await preferences.changeFavorite({ update: config, held })
      setEditing(false)
      return 'favoriteUpdated'
    }, 'favoriteChanged')
  }
  function cancelEditing(): void {
    setEditing(false)
    setDuplicate(false)
    setConfig(props.row.config)
  }

  // Any one of three is enough: an engine stored for this computer, parameters remembered for the
  // row, or an effort or speed in the memory. A stored engine counts even if it equals the
  // recommended one.
  const isCustomized =
    (catalog.deviceId === null && Object.hasOwn(context.engines, modelKey(entry.providerId, entry.modelId))) ||
    context.remembered.has(rowKey(catalog, entry)) ||
    hasOwnParameters(memory, entry, agents)
  return (
    <PickerOptions
      {...{ source, config, agents, fastCapable, testID }}
      pricing={catalog.deviceId === null ? context.pricing : null}
      busy={changes.busy}
      error={duplicate ? t('models.unified.favoriteExists') : (changes.error ?? props.refusal)}
      notice={changes.notice}
      isSaved={saved !== undefined}
      onToggleFavorite={place ? toggleFavorite : null}
      editing={
        favorite && place
          ? { isOn: isEditing, onStart: () => setEditing(true), onSave: saveEdited, onCancel: cancelEditing }
          : null
      }
      onReset={isCustomized ? () => change(withAgent(entry, entry.recommended, { fastCapable }), true) : null}
      onChange={change}
    />
  )
}
