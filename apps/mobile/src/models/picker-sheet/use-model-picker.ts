/*
 * Gathers what the picker needs into one object: preferences, sources, quotas, the row context and
 * the means to change the selection. The hooks build on each other: the engines from the
 * preferences go into the sources and the row context, and the selection and remote catalogs found
 * with the sources go into the context and the quotas. From these it derives the favorites, the
 * model in force, and the names and filters of sources. Its apply function turns a chosen row back
 * into the provider and computer that the caller is to use.
 */
import { useCallback, useMemo } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import { useMobileModelPreferences } from '../favorites/use-model-preferences'
import type { KnownProviders } from '../providers/use-device-providers'
import { useMobileModelQuotas } from '../quotas/use-model-quotas'
import type { MobileModelConfig } from '../unified/model-config'
import type { PickerCatalog, UnifiedPickerRow, UnifiedSourceFilter } from '../unified/picker-types'
import { sourceQuota } from '../unified/quota-texts'
import { buildRow, favoriteSources, isLiveSource, providerMarkOf } from '../unified/rows'
import { ALL_SOURCES, FAVORITES } from './picker-list'
import type { ModelPickerProps } from './picker-props'
import { providerLabel, type QuotaOf, sourceTitle } from './source-names'
import { usePickerChanges } from './use-picker-changes'
import { usePickerSources } from './use-picker-sources'
import { useRowContext } from './use-row-context'

/** What the picker knows: models by computer and provider, favorites, what is in force and what is left of accounts. */
export function useModelPicker(props: ModelPickerProps, directory: KnownProviders) {
  const { visible, deviceId, use, disabled = false, onSelect } = props
  const { t } = useTranslation()
  const { user } = useAuth()
  // Keeps users, computers and uses apart. Encoding an array as JSON avoids clashes that joined
  // strings could have: ["u1","d1"] without a use differs from ["u1","d1","session"].
  const scope = JSON.stringify([user?.id ?? '', deviceId, ...(use ? [use] : [])])
  const preferences = useMobileModelPreferences(deviceId, scope, visible)
  const picked = usePickerSources(props, directory, preferences.engines)
  const { remote, groups, selection, isGrouped, catalogs, sources } = picked
  const { context, remember } = useRowContext(props, selection, preferences.engines)
  const quotas = useMobileModelQuotas(scope, visible, directory.providers, remote, props.subscriptionTaskId)
  // Catalogs give null for the task's own computer, while quotas are looked up by real ids, so
  // null is replaced here.
  const quotaOf = useCallback<QuotaOf>(
    (place, providerId) => quotas.quotaOf(place ?? deviceId, providerId),
    [quotas, deviceId],
  )
  const changes = usePickerChanges(!disabled)

  const favorites = useMemo(() => favoriteSources(preferences.favorites, catalogs), [preferences.favorites, catalogs])
  // The row of the model in force, or undefined if no source delivers it. The source is found
  // first, then the model among its rows.
  const live = useMemo(() => {
    const delivering = sources.find(({ catalog, providerId }) => catalog.sourceId === providerId)
    // Found by its name, thousands of others need not be looked into.
    const named = delivering?.rows.find(({ entry }) => entry.modelId === selection?.modelId)
    // The slower comparison is for a selection whose modelId matches no row's entry literally.
    return named ?? delivering?.rows.find((row) => isLiveSource(row, selection))
  }, [sources, selection])
  const liveConfig = useMemo(() => (live ? buildRow(live, context).config : null), [live, context])

  const nameOf = useCallback(
    (catalog: PickerCatalog, providerId: string) => sourceTitle(catalog, providerId, quotaOf, groups),
    [quotaOf, groups],
  )
  // An id that is neither favorites nor a known source, such as one whose computer has dropped
  // out, is described as all sources.
  const filterOf = (id: string): UnifiedSourceFilter => {
    if (id === FAVORITES) return { id, label: t('models.unified.favorites') }
    const source = sources.find((known) => known.id === id)
    if (!source) return { id: ALL_SOURCES, label: t('models.unified.all') }
    const { catalog, providerId } = source
    const quota = sourceQuota(quotaOf(catalog.deviceId, providerId), quotas.now)
    // The name without the computer, for rows that stand under that computer's heading; label
    // above all serves places where the source stands alone.
    const own = providerLabel(catalog, providerId, quotaOf, groups)
    return {
      ...{ id, label: nameOf(catalog, providerId), providerMark: providerMarkOf(catalog, providerId) },
      ...(quota ? { quota } : {}),
      ...(catalog.deviceId === null
        ? {}
        : { remote: { deviceId: catalog.deviceId, deviceName: catalog.name, providerLabel: own } }),
    }
  }

  /** Puts a row in force. A task in a group of accounts stays with the one that serves it now. */
  const apply = (row: UnifiedPickerRow, config: MobileModelConfig): Promise<boolean> => {
    const place = row.remoteDevice?.deviceId ?? null
    // Compares with the selection as the list shows it, whose provider may stand for a whole
    // group. The account that really serves the task is in props.selection.
    const isInForce = selection?.agentDeviceId === place && selection.providerId === config.providerId
    // If the group is listed under 'a' while 'b' serves the task, choosing another model under 'a'
    // is sent with providerId 'b'. Outside a group, or on another provider or computer, the row's
    // own values are used.
    const serving = isGrouped && isInForce ? props.selection : null
    if (!serving) return onSelect(config, row.remoteDevice)
    const { providerId, agentDeviceId } = serving
    // The target needs a name, which stays empty if the serving computer isn't among the remote
    // catalogs.
    const name = remote.find((catalog) => catalog.deviceId === agentDeviceId)?.name ?? ''
    return onSelect({ ...config, providerId }, agentDeviceId ? { deviceId: agentDeviceId, name } : undefined)
  }

  return {
    ...{ preferences, sources, favorites, live, liveConfig, context, remember, changes, apply },
    ...{ quotaOf, now: quotas.now, nameOf, filterOf },
  }
}
/**
 * Derived from the hook, so the pages that receive the picker follow its shape without a second
 * declaration.
 */
export type ModelPicker = ReturnType<typeof useModelPicker>
