/*
 * Shows one companion's automations as a list of switches, of which one can be flipped at a time.
 * The hook keeps a single CompanionAutomations for the life of the component, hands its refresh to
 * useDeviceReads and turns the stored data into rows; the page draws those rows or, without them,
 * a note or nothing. A flip goes from the switch to toggle, which may ask for confirmation, runs
 * the action, reads everything again and only then clears pending.
 */
import { useRef, useState } from 'react'
import { companionAutomationsRef } from 'tamber-shared/remote-resources'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { withKeys } from '@/lib/with-keys'
import { resolveRemoteText } from '@/resources/remote-text'
import { useDeviceReads } from '@/resources/use-device-reads'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import {
  ContextSheetError,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { RowBoundary } from '@/ui/notices/row-boundary'
import { panelOf } from '../profile-data'
import type { CompanionPlace, PageRequests } from '../use-page-requests'
import { automationRows, CompanionAutomations } from './companion-automations'

interface AutomationsProps {
  place: CompanionPlace
  requests: PageRequests
  online: boolean
  visible: boolean
}

/** What a companion does by itself, read again after every switch. */
function useCompanionAutomations({ place, requests, visible }: Omit<AutomationsProps, 'online'>) {
  const { id } = companionAutomationsRef(place.companion.id)
  // The object below is built once, so its callbacks go through this ref; had they captured
  // requests directly, they would keep using the one from the first render.
  const latest = useRef(requests)
  latest.current = requests
  // The initializer runs on the first render only, so the store and a switch in progress survive
  // later renders. The resource id is fixed then as well: another companion needs a fresh mount.
  const [automations] = useState(
    () =>
      new CompanionAutomations({
        read: () => latest.current.read(id),
        run: (actionId, input) => latest.current.run(id, actionId, input),
        confirm: (action) => latest.current.confirm(action),
      }),
  )
  useDeviceReads({
    deviceId: place.deviceId,
    binding: visible ? id : '',
    // Compares collections, not companions, so it is also true for another companion of the same
    // collection.
    concerns: ({ collectionId }) => collectionId === place.collectionId,
    read: automations.refresh,
  })
  // A failed read keeps the earlier data and only sets hasFailed. So isRead can be true together
  // with an error, and the page then speaks of a failed save instead of a failed read.
  const { data, pending, hasFailed } = useStore(automations.state)
  const title = panelOf(data, 'automations')?.title
  return {
    title,
    rows: automationRows(data),
    isRead: data !== null,
    pending,
    error: hasFailed,
    toggle: automations.toggle,
  }
}

/**
 * Null rows mean that the computer offers no form with an action here, which leads to the upgrade
 * note; an empty list means that there are no automations.
 */
export function AutomationsPage({ online, ...props }: AutomationsProps) {
  const { t, language } = useTranslation()
  const { title, rows, isRead, pending, error, toggle } = useCompanionAutomations(props)
  const text = (key: string, more?: object) => t(`devices.companionProfile.${key}`, { ...more })
  return (
    <>
      {error && online ? <ContextSheetError text={text(isRead ? 'saveFailed' : 'readFailed')} /> : null}
      {rows?.length ? (
        <ContextSheetGroup label={resolveRemoteText(title, language) || undefined}>
          {withKeys(rows, ({ id }) => id).map(({ key, item: row }) => {
            const label = resolveRemoteText(row.title, language)
            // The stored value changes only with the new read, so the pending row shows its
            // opposite meanwhile: one that is off and being turned on shows on at once.
            return (
              <RowBoundary key={key} of={row}>
                <ContextSheetRow
                  label={label}
                  detail={resolveRemoteText(row.subtitle, language) || undefined}
                  detailLines={2}
                  trailing={
                    <NativeSwitch
                      accessibilityLabel={label}
                      value={pending === row.id ? !row.on : row.on}
                      onValueChange={(on) => void toggle(row.id, on)}
                      disabled={!online || pending !== null}
                      testID={`companion.automation.${row.id}`}
                    />
                  }
                />
              </RowBoundary>
            )
          })}
        </ContextSheetGroup>
      ) : isRead ? (
        <ContextSheetNote
          text={rows ? text('automationsEmpty') : text('hostUpgrade', { deviceName: props.place.deviceName })}
        />
      ) : error || !online ? null : (
        <ContextSheetNote text={t('devices.resources.loading')} />
      )}
    </>
  )
}
