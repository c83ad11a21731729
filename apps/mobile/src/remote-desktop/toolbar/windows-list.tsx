/*
 * Lists the windows open on the computer and brings a tapped one to the front. An effect asks for
 * the list under the lease, readWindows checks the reply, and the panel shows a spinner, the rows
 * or a row for trying again. A successful tap closes the panel; a failure of either request leads
 * to that same row, which reads the list anew.
 */
import { useEffect, useState } from 'react'
import type { DesktopWindow } from 'tamber-shared/remote-desktop/protocol'
import { DESKTOP_WINDOW_ID } from 'tamber-shared/remote-desktop/requests'
import { useTranslation } from '@/i18n/use-translation'
import { asRecord } from '@/lib/read-record'
import { Spinner } from '@/ui/notices/spinner'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow } from '@/ui/settings-rows/settings-rows'
import type { DesktopRequester } from '../viewing/viewer-session'
import { RemoteDesktopPanel } from './panel'

/**
 * A longer reply is refused as a whole, not cut: 256 entries pass, 257 do not.
 */
const MAX_WINDOWS = 256
/**
 * The limit itself still passes, and so does an empty text, which is why a row without a title is
 * labelled with its app.
 */
const isText = (value: unknown, max: number): value is string => typeof value === 'string' && value.length <= max

/**
 * One bad entry refuses the whole reply. The error is thrown inside the promise chain, so it ends
 * as a failed read just like a failed request.
 */
function readWindows(reply: unknown): DesktopWindow[] {
  const isWindow = (entry: unknown) => {
    const { id, title, app } = asRecord(entry) ?? {}
    return typeof id === 'string' && DESKTOP_WINDOW_ID.test(id) && isText(title, 256) && isText(app, 128)
  }
  if (!Array.isArray(reply) || reply.length > MAX_WINDOWS || !reply.every(isWindow)) throw new Error('INVALID_RESPONSE')
  return reply
}

interface WindowsListProps {
  lease: string
  request: DesktopRequester
  caption: string
  landscape: boolean
  onClose: () => void
}

/** What is open on the computer; a tap brings it to the front there. */
export function RemoteDesktopWindows({ lease, request, caption, landscape, onClose }: WindowsListProps) {
  const { t } = useTranslation()
  // null means not read yet and shows the spinner; an empty array is a real answer and shows the
  // note that there are no windows.
  const [windows, setWindows] = useState<DesktopWindow[] | null>(null)
  const [hasFailed, setFailed] = useState(false)
  const [isBusy, setBusy] = useState(false)
  const [tries, setTries] = useState(0)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try reads again
  useEffect(() => {
    // Cleared by the cleanup, so a late reply to an earlier try or lease, or one after closing,
    // changes nothing.
    let isCurrent = true
    setFailed(false)
    request({ op: 'windowAction', lease, action: 'list' })
      .then(readWindows)
      .then(
        (list) => isCurrent && setWindows(list),
        () => isCurrent && setFailed(true),
      )
    return () => {
      isCurrent = false
    }
  }, [lease, request, tries])
  const activate = (id: string) => {
    // Disables the rows until the reply comes, so a second tap sends nothing. Success does not
    // reset it, as the panel closes then.
    setBusy(true)
    request({ op: 'windowAction', lease, action: 'activate', id }).then(onClose, () => {
      setBusy(false)
      setFailed(true)
    })
  }
  // Raising tries runs the effect again, which clears the failure first. After a failed tap the
  // rows read before are still there, so they show again until the new list replaces them.
  const retry = (
    <SettingsGroup>
      <ActionInfoRow chevron={false} label={t('remoteDesktop.windowsFailed')} onPress={() => setTries(tries + 1)} />
    </SettingsGroup>
  )
  const list = (
    <SettingsGroup footer={windows?.length === 0 ? t('remoteDesktop.noWindows') : undefined}>
      {windows?.map(({ id, title, app }) => (
        <ActionInfoRow
          key={id}
          chevron={false}
          disabled={isBusy}
          label={title || app}
          value={app}
          onPress={() => activate(id)}
          testID={`remoteDesktop.window.${title}`}
        />
      ))}
    </SettingsGroup>
  )
  const content = windows ? list : <Spinner />
  return (
    <RemoteDesktopPanel
      landscape={landscape}
      title={t('remoteDesktop.allWindows')}
      caption={caption}
      page="windows"
      onClose={onClose}
    >
      {hasFailed ? retry : content}
    </RemoteDesktopPanel>
  )
}
