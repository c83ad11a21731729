/*
 * Ties one import model to the life of a component. The model is built once, shown and hidden by
 * the effect, and its state is spread into the result so that the component renders again when it
 * changes.
 */
import { useEffect, useState } from 'react'
import {
  isDeviceWithinReach,
  useDeviceLinkOperations,
  useIsDeviceWithinReach,
  useLatestDeviceLink,
} from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { getDefaultCompanionPortrait } from '../form/portraits'
import { CompanionImport } from './companion-import'
import { type PreviewOrigin, remoteCompanionImportApi } from './import-client'
import { importTransport } from './import-transport'
import { keptImport } from './kept-import'

/** The import on one computer, looked after as long as it is `shown`. */
export function useCompanionImport(deviceId: string, shown: boolean) {
  const { language } = useTranslation()
  const operations = useDeviceLinkOperations()
  const link = useLatestDeviceLink()
  const isOnline = useIsDeviceWithinReach(deviceId)
  // The model stays bound to the `deviceId` and language of the first render; another computer
  // needs a new mount.
  const [model] = useState(() => {
    const { read, submit } = importTransport(operations, deviceId, language)
    // One map shared by both sides: the API and the model get the same instance, so it must not be
    // copied.
    const previews = new Map<string, PreviewOrigin>()
    return new CompanionImport({
      ...{ api: remoteCompanionImportApi(read, submit, previews), previews, kept: keptImport(deviceId) },
      ...{ locale: language, portrait: getDefaultCompanionPortrait() },
      isOnline: () => isDeviceWithinReach(link(), deviceId),
    })
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once the computer is back it can say how things stand
  useEffect(() => {
    // A change of `isOnline` also lands here: the cleanup hides the model, then it is shown again.
    if (!shown) return
    void model.show()
    return () => model.hide()
  }, [model, shown, isOnline])
  return { model, isOnline, ...useStore(model.state) }
}
