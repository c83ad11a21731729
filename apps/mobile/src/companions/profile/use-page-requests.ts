/*
 * Gathers what companion pages ask of a device and of the user into one memoized object. Reading
 * and running first open the link to the device and then invoke over it, while the size check only
 * builds the request and parses it locally. Every page is addressed by the companion's collection
 * and kind, so that callers pass nothing but the page's id.
 */
import { useMemo } from 'react'
import { parseRemoteActionInvokeRequest, type RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import {
  isDeviceWithinReach,
  useDeviceLinkOperations,
  useLatestDeviceLink,
} from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { describeClient, invokeRemoteResourceAction } from '@/resources/remote-resource-client'
import { resolveRemoteText } from '@/resources/remote-text'
import { showConfirm } from '@/ui/sheets/confirm'
import { confirmDiscard } from '@/ui/sheets/confirm-discard'
import { loadCompanionProfile } from './load-companion-profile'
import type { CompanionProfileAction, CompanionProfileData } from './profile-data'

/**
 * The id addresses the device everywhere; the name is handed on only when an action is run.
 */
export interface CompanionPlace {
  deviceId: string
  deviceName: string
  collectionId: string
  /** The companion: its pages are of the same kind. */
  companion: RemoteResourceRef
}
export type PageRequests = ReturnType<typeof usePageRequests>

/** What a companion's pages ask of its computer, and of the user. */
export function usePageRequests({ deviceId, deviceName, collectionId, companion: { kind } }: CompanionPlace) {
  const { t, language } = useTranslation()
  const { invoke, openLink } = useDeviceLinkOperations()
  const link = useLatestDeviceLink()
  // The functions close over the language and t, so a change of language gives a new object.
  // Whoever keeps an older one goes on asking and confirming in the former language.
  return useMemo(() => {
    // Used by both run and fits, so the size is judged on the same action and input that would be
    // sent.
    const actionOn = (id: string, actionId: string, input: object) => {
      const resourceRef = { collectionId, kind, id }
      return { collectionId, resourceRef, actionId, input }
    }
    return {
      async read(id: string, query?: string): Promise<CompanionProfileData> {
        // When the link can't be opened, the call rejects here and nothing is invoked.
        await openLink(deviceId)
        return loadCompanionProfile(invoke, deviceId, { collectionId, kind, id }, language, { query })
      },
      /** Resolves to the computer's answer as it came. */
      async run(id: string, actionId: string, input: object): Promise<unknown> {
        await openLink(deviceId)
        return invokeRemoteResourceAction(invoke, { deviceId, deviceName }, actionOn(id, actionId, input), language)
      },
      /** Whether the computer takes a request of this size. */
      fits: (id: string, actionId: string, input: object): boolean =>
        parseRemoteActionInvokeRequest({ client: describeClient(language), ...actionOn(id, actionId, input) }) !== null,
      // Calls link() each time it is asked, so the answer belongs to the moment of the call and
      // not to the last render.
      isOnline: (): boolean => isDeviceWithinReach(link(), deviceId),
      // An action without its own confirmation texts is asked about by its label: with the label
      // "Reset", both the title and the confirming button say "Reset". "OK" stands in only when
      // that text resolves to nothing.
      confirm: ({ label, tone, confirmation }: CompanionProfileAction): Promise<boolean> =>
        showConfirm({
          title: resolveRemoteText(confirmation?.title ?? label, language),
          message: resolveRemoteText(confirmation?.body, language),
          cancelLabel: t('devices.common.cancel'),
          confirmLabel: resolveRemoteText(confirmation?.confirmLabel ?? label, language) || 'OK',
          destructive: tone === 'destructive',
          cancelable: true,
        }),
      mayDiscard: (): Promise<boolean> => confirmDiscard(t),
    }
  }, [deviceId, deviceName, collectionId, kind, language, t, invoke, openLink, link])
}
