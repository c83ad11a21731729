/*
 * Supplies the actions behind the toolbar and the keyboards. Each one reads the session and, where
 * there are two ways, takes a request under the current lease if the computer reports the
 * capability and a key chord through the connection if it does not. Failed requests end in an
 * alert here, so callers neither wait nor catch.
 */
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { remotePresentation } from '@/platform/device/remote-presentation'
import { transferClipboardContent } from '../clipboard/transfer-content'
import { clipboardFailureKey, transferText } from '../clipboard/transfer-text'
import type { KeyWiring } from '../keyboard/key-surface'
import { useDesktopSession } from './session-context'
import { overviewChord, showDesktopChord, systemActions } from './system-actions'

type WindowAction = 'desktop' | 'workspaceLeft' | 'workspaceRight' | 'omarchyMenu'

/** What the tools around the picture do on the computer. */
export function useDesktopActions() {
  const { connection, state, request, send, show, subject, isInputAllowed } = useDesktopSession()
  const { t } = useTranslation()
  const { lease, capabilities } = state
  const platform = capabilities?.platform ?? ''

  const act = (action: WindowAction) => {
    // Without a lease or the right to input, the tap does nothing and shows no alert.
    if (!lease || !isInputAllowed) return
    request({ op: 'windowAction', lease: lease.lease, action }).catch(() =>
      showAlert({
        title: t(`remoteDesktop.${action === 'desktop' ? 'showDesktop' : action}`),
        message: t('remoteDesktop.settingFailed'),
      }),
    )
  }
  const openWindows = () => {
    // Only this way opens a panel on the phone; the chord brings up the computer's own overview,
    // seen in the picture.
    if (capabilities?.windowActions) show('windows')
    else connection.sendKeys(overviewChord(platform))
  }
  const showDesktop = () => {
    if (capabilities?.windowActions) act('desktop')
    else connection.sendKeys(showDesktopChord(platform))
  }
  const transferClipboard = (action: 'copy' | 'paste') => {
    if (!lease) return
    // Rich content needs both the capability and remotePresentation; if either is missing, plain
    // text is transferred. Both ways reject into the same alert.
    const phone = capabilities?.clipboardContent ? remotePresentation : null
    const transferred = phone
      ? transferClipboardContent(action, lease.lease, request, phone)
      : transferText(action, lease.lease, request)
    transferred.catch((error) =>
      showAlert({ title: t(`remoteDesktop.${action}`), message: t(clipboardFailureKey(error)) }),
    )
  }
  // A single window or a live screen has no use for actions on the whole desktop, so its keyboard
  // gets an empty list.
  const isWindow = subject.handoff !== undefined || subject.screen !== undefined
  // enabled holds the value of this render, for how the keys look; allowInput asks the connection
  // at the moment of the call, when that value may already be old.
  const keys: KeyWiring = {
    ...{ platform, send, enabled: isInputAllowed, allowInput: () => connection.inputAllowed },
    systemActions:
      capabilities && !isWindow
        ? systemActions({ capabilities, t, openWindows, act, send: (events) => connection.sendKeys(events) })
        : [],
  }
  return { act, openWindows, showDesktop, transferClipboard, keys }
}
