/*
 * Gathers local logs, identifiers, the beta group and details of the running update on one screen.
 * The identifiers come from the `debug` section of the settings overview and can be copied; the
 * group remembers the one copied last and marks it for a short while.
 */
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { clipboard } from '@/platform/device/clipboard'
import { scriptUpdates } from '@/platform/updates/script-updates'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { LocalLogsGroup } from '../diagnostics/local-logs-group'
import type { MobileSettingsRow } from '../overview/settings-overview'
import { useSettingsOverview } from '../overview/use-settings-overview'
import { SettingsFrame } from '../settings-frame'
import { BetaGroup } from '../updates/manual/beta-group'
import { buildMobileUpdateInfoRows, currentMobileOtaVersion } from '../updates/manual/update-info-rows'
import { CopyRow } from './copy-row'

/** What helps to find out why something went wrong. */
export function DeveloperSettingsScreen() {
  const { t } = useTranslation()
  return (
    <SettingsFrame title={t('settings.developer.title')} testID="settings.developer">
      <LocalLogsGroup />
      <IdentifierGroup />
      <BetaGroup />
      <SettingsGroup
        title={`${t('settings.updateInfo.sectionTitle')} (${currentMobileOtaVersion(scriptUpdates.running)})`}
      >
        {buildMobileUpdateInfoRows(scriptUpdates.running).map((row) => (
          <CopyRow key={row.id} row={row} />
        ))}
      </SettingsGroup>
    </SettingsFrame>
  )
}

const COPIED_MS = 2_000

function IdentifierGroup() {
  const section = useSettingsOverview().sections.find(({ id }) => id === 'debug')
  const [copiedId, setCopiedId] = useState<string | null>(null)
  // A ref, because the timer must outlast renders without causing one.
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Leaving the screen ends the timer, so it can't set state afterwards.
  useEffect(() => () => clearTimeout(timer.current), [])
  const copy = async ({ id, copyValue }: MobileSettingsRow) => {
    if (!copyValue) return
    // The mark follows only once the clipboard has taken the text. If that fails, the caller drops
    // the error and the label stays as it was.
    await clipboard.setText(copyValue)
    setCopiedId(id)
    // Each copy gets its full two seconds. With A copied at 0 ms and B at 1500 ms, A's timer would
    // remove B's mark at 2000 ms; cleared here, B keeps it until 3500 ms.
    clearTimeout(timer.current)
    timer.current = setTimeout(() => setCopiedId(null), COPIED_MS)
  }
  return (
    <SettingsGroup title={section?.title}>
      {section?.rows.map((row) => (
        <CopyRow
          key={row.id}
          row={row}
          copied={row.id === copiedId}
          onCopy={(chosen) => void copy(chosen).catch(() => undefined)}
        />
      ))}
    </SettingsGroup>
  )
}
