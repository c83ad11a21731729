/*
 * Reads one plugin's resource from its computer, lays it over the list row, and offers a switch
 * that enables or disables it. The read runs again when the plugin, its revision, the language or
 * the connection changes, or when reload is called. The switch ends by reloading and telling the
 * caller, so what is shown follows the device rather than a guess.
 */
import { useCallback, useEffect, useMemo, useReducer, useRef, useState } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { getRemoteResource, type RemoteResourceContent } from '@/resources/read-remote-resource'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { invokePlugin } from '../../plugin-calls'
import { pluginDetailModel } from './plugin-detail-model'

/**
 * The key says which row the answer belongs to, so that it isn't shown for another.
 */
interface Read {
  key: string
  resource: RemoteResourceContent | null
  failed: boolean
}

/** Reads what a computer says of one of its plugins, and switches that on and off. */
export function usePluginDetail(row: RemoteCollectionRow, online: boolean, onChanged: () => unknown) {
  const { t, language } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const [read, setRead] = useState<Read | null>(null)
  const [isToggling, setToggling] = useState(false)
  // A ref takes effect at once, whereas isToggling only changes with the next render; a quick
  // second tap is stopped by this.
  const isAsking = useRef(false)
  const [attempt, reload] = useReducer((count: number) => count + 1, 0)
  const { host, item, key } = row
  const { deviceId } = host
  const { id } = item.ref
  // As a string the reference is compared by content, so an equal but new object doesn't start
  // another read.
  const target = JSON.stringify(item.ref)

  // A change of the plugin comes with another revision in the list.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt and each revision is read anew
  useEffect(() => {
    // Going offline starts no read and keeps the last answer.
    if (!online) return
    const owner = getMobileAuthOwner()
    let isLatest = true
    const show = (next: Omit<Read, 'key'>) => {
      if (isLatest && isMobileAuthOwnerCurrent(owner)) setRead({ key, ...next })
    }
    getRemoteResource(invoke, host, JSON.parse(target), language, ['plugin-capabilities']).then(
      (resource) => show({ resource, failed: false }),
      () => show({ resource: null, failed: true }),
    )
    return () => {
      isLatest = false
    }
  }, [online, key, target, item.revision, language, invoke, attempt])

  // An answer for another row is ignored immediately, before the new read ends. A reload of the
  // same row keeps the old content until its answer comes.
  const own = read?.key === key ? read : null
  const resource = own?.resource ?? null
  const shown = useMemo(() => (resource ? { ...row, item: { ...item, ...resource } } : row), [row, item, resource])
  const model = pluginDetailModel(shown, resource, online, online && !own, own?.failed === true)

  const setEnabled = useCallback(
    async (on: boolean) => {
      const actionId = on ? 'enable' : 'disable'
      const action = shown.item.actions?.find((offered) => offered.id === actionId)
      // Needs a loaded resource and an action that the device offers and hasn't disabled.
      if (isAsking.current || !resource || !online || !action || action.disabled) return
      const owner = getMobileAuthOwner()
      isAsking.current = true
      setToggling(true)
      try {
        await invokePlugin(invoke, deviceId, id, actionId)
      } catch {
        if (isMobileAuthOwnerCurrent(owner)) showAlert({ title: t('plugins.actionFailed') })
      } finally {
        // Runs after a failure too, since the device may have acted even though the call failed.
        isAsking.current = false
        setToggling(false)
        reload()
        onChanged()
      }
    },
    [shown, resource, online, invoke, deviceId, id, t, onChanged],
  )
  // Being offered "disable" is what marks a plugin as on.
  const enabled = shown.item.actions?.some((action) => action.id === 'disable') === true
  return { row: shown, model, enabled, isToggling, setEnabled, reload }
}
