/*
 * Builds the panel of session settings and moves between its pages. For a computer, the controls
 * page leads to display and security by setting `page`, and the panel's back action returns to
 * controls. For a device's screen there is a single page with its own title and no footer, so
 * `page` stays at its first value. The page is local state: a newly mounted panel starts at
 * controls.
 */
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { SettingsGroup } from '@/ui/settings-rows/settings-group'
import { ActionInfoRow } from '@/ui/settings-rows/settings-rows'
import { FoldDesktopSkinSwitch } from '../fold/skin-switch'
import { LiveScreenSettings } from '../live-screens/live-screen-settings'
import { foldSkinChoice } from '../preferences/stored-choices'
import { useDesktopSession } from '../session/session-context'
import { RemoteDesktopPanel } from '../toolbar/panel'
import { ControlSettings } from './control-settings'
import { DisplaySettings } from './display-settings'
import { SecuritySettings } from './security-settings'

/**
 * The keys are the pages, the values the last part of their translation keys: 'controls' is titled
 * by `remoteDesktop.operations`.
 */
const TITLES = { controls: 'operations', display: 'displaySettings', security: 'security' }
type Page = keyof typeof TITLES

/** How the phone works the computer, what of it is shown, and how it is left behind. */
export function OperationsPanel() {
  const { state, subject, deviceName, layout, show, onBack } = useDesktopSession()
  const { t } = useTranslation()
  const [page, setPage] = useState<Page>('controls')
  const { lease } = state
  // The most specific name wins: the app of a handed-off window, then the screen's name, then that
  // of the device.
  const name = lease?.window
    ? t('remoteDesktop.handoffWindow', { app: lease.window.app })
    : (lease?.screen?.name ?? deviceName)
  const disconnect = (
    <SettingsGroup>
      <ActionInfoRow
        destructive
        chevron={false}
        label={t('remoteDesktop.disconnect')}
        onPress={onBack}
        testID="remoteDesktop.disconnect"
      />
    </SettingsGroup>
  )
  // This creates elements for all three pages, but only the one placed in the panel is mounted.
  // The effect in `DisplaySettings` therefore does not read modes until that page is opened.
  const pages = {
    controls: <Controls onPage={setPage} />,
    display: <DisplaySettings />,
    security: <SecuritySettings />,
  }
  return (
    <RemoteDesktopPanel
      landscape={layout.landscape}
      title={t(`remoteDesktop.${subject.screen ? 'settings' : TITLES[page]}`)}
      caption={`${name} · ${t(`remoteDesktop.${state.status}`)}`}
      page={page}
      onClose={() => show('nothing')}
      onBack={page === 'controls' ? undefined : () => setPage('controls')}
      footer={subject.screen ? undefined : disconnect}
    >
      {subject.screen ? <LiveScreenSettings /> : pages[page]}
    </RemoteDesktopPanel>
  )
}

/**
 * The first page, with links to the others. The display link needs control of the computer as well
 * as a capability; the security link needs just one of its five capabilities, so it also shows to
 * someone who is only watching.
 */
function Controls({ onPage }: { onPage: (page: Page) => void }) {
  const { state, layout } = useDesktopSession()
  const { t } = useTranslation()
  const skin = useStore(foldSkinChoice)
  const { lease, capabilities } = state
  // Before the capabilities are known, the empty object leaves each flag undefined, which hides
  // both links.
  const { lockOnExit, idleLock, clipboardSync, privacyScreen, hostMute, videoSettings, displayModes } =
    capabilities ?? {}
  return (
    <>
      {layout.fold ? <FoldDesktopSkinSwitch skin={skin} onChange={(next) => void foldSkinChoice.set(next)} /> : null}
      <ControlSettings />
      <SettingsGroup>
        {lease?.controlling && (videoSettings || displayModes) ? (
          <ActionInfoRow
            label={t('remoteDesktop.displaySettings')}
            onPress={() => onPage('display')}
            testID="remoteDesktop.displaySettings"
          />
        ) : null}
        {lockOnExit || idleLock || clipboardSync || privacyScreen || hostMute ? (
          <ActionInfoRow
            label={t('remoteDesktop.security')}
            onPress={() => onPage('security')}
            testID="remoteDesktop.security"
          />
        ) : null}
      </SettingsGroup>
    </>
  )
}
