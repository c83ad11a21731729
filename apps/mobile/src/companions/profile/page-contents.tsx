/*
 * Chooses what stands on the current page of a companion's profile. Automations, channel tasks and
 * artifacts have components of their own and return first, because they don't wait for the
 * profile's home data. The editor needs its own data, and the remaining pages need home. Those are
 * built from one panel, shown as a form if it has an action and as a list otherwise, with links to
 * deeper pages below. User actions go to the profile, whose store then renders this again.
 */
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { conversationSessionId } from '@/resources/remote-collection-rows'
import type { RemoteResource } from '@/resources/remote-resource'
import { spacing } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { CompanionProfileArtifacts } from './artifacts-page'
import { AutomationsPage } from './automations/automations-page'
import { ChannelsPage } from './channels/channels-page'
import { CompanionFace } from './companion-face'
import type { CompanionProfile } from './companion-profile'
import { HomePage } from './home-page'
import { PanelForm } from './panel-form'
import { PanelList } from './panel-list'
import { type CompanionProfileEntry, type CompanionProfilePanel, panelOf } from './profile-data'
import { formPanelOf } from './profile-state'
import type { CompanionPlace, PageRequests } from './use-page-requests'

interface ContentsProps {
  profile: CompanionProfile
  place: CompanionPlace
  requests: PageRequests
  resource: RemoteResource
  online: boolean
  visible: boolean
}

/** The page of a companion that is on show. */
export function PageContents({ profile, place, requests, resource, online, visible }: ContentsProps) {
  const { t } = useTranslation()
  const state = useStore(profile.state)
  const { page, home, editor, isBusy, failure } = state
  const { deviceId, deviceName } = place
  const disabled = isBusy || !online
  const panel = formPanelOf(state)
  const botId = place.companion.id
  const onOpenTask = (taskId: string) => void profile.openTask(taskId)
  // Both panel lists below get the same handlers, so entries and actions behave alike on ordinary
  // pages and in the editor.
  const list = {
    disabled,
    onOpenEntry: ({ resourceId, title }: CompanionProfileEntry) => void profile.openEditor(resourceId, title),
    onOpenPanel: ({ id }: CompanionProfilePanel) => profile.openPanel(id),
    onRun: (one: CompanionProfilePanel) => void profile.submit(one),
  }
  // These two pages have links below the panel. A panel with neither text nor entries is therefore
  // left out on them, while on other pages it is still listed.
  const hasLinks = page === 'skills' || page === 'memory'
  // Its title stands above the page already.
  const form = panel?.action ? (
    <PanelForm key={panel.id} {...{ profile, panel, deviceId, online }} />
  ) : panel && (panel.text || panel.entries?.length || !hasLinks) ? (
    <PanelList panels={[{ ...panel, title: undefined }]} {...list} />
  ) : null
  // The placeholder promises that something is on its way, so it is withheld when offline or after
  // a failure.
  const reading = online && !failure ? <RemoteListSyncingPlaceholder /> : null

  if (page === 'automations') return <AutomationsPage {...{ place, requests, online, visible }} />
  if (page === 'channelTasks') return <ChannelsPage {...{ deviceId, deviceName, botId, online, onOpenTask }} />
  if (page === 'artifacts') {
    // The loaded resource is preferred, and the one passed in serves until home has been read, so
    // this page can open before that.
    const sessionId = conversationSessionId({ item: home?.resource ?? resource }) ?? ''
    return (
      <View style={{ paddingTop: spacing.sm }}>
        <CompanionProfileArtifacts {...{ deviceId, botId, sessionId, online, onOpenTask }} />
      </View>
    )
  }
  if (page === 'editor') {
    // The editor may still be null when its page is already on show; both names are then undefined
    // and the placeholder stands in.
    const { data, openPanel } = editor ?? {}
    if (!data) return reading
    // A page that opened as its form has its way to delete below it.
    const others = openPanel ? data.panels.filter(({ id }) => id === 'remove' && id !== openPanel) : data.panels
    // With panels 'entry', 'history' and 'remove', opening as 'entry' leaves just 'remove' below
    // the form. If 'remove' is itself the open panel, nothing is listed twice. Without an open
    // panel all three are listed.
    return (
      <>
        {form}
        <PanelList panels={others} {...list} />
      </>
    )
  }
  // From here on home is needed. The home page can already show the face from the passed resource,
  // disabled, while the rest is being read.
  if (!home)
    return (
      <>
        {page === 'home' ? <CompanionFace disabled {...{ resource, deviceId, online }} /> : null}
        {reading}
      </>
    )
  // Home data without panels doesn't return here. It goes on to the checks below, where a missing
  // panel ends in the upgrade note.
  if (page === 'home' && home.panels.length > 0)
    return <HomePage data={home} {...{ profile, deviceId, online, disabled }} />
  // Only an undefined value leaves the row without a number; a count of 0 is shown as '0'.
  const link = (target: string, value?: number) => (
    <ContextSheetRow
      key={target}
      label={t(`devices.companionProfile.pages.${target}`)}
      value={value === undefined ? undefined : String(value)}
      trailing="chevron"
      disabled={disabled}
      onPress={() => void profile.open(target)}
      testID={`companion.profile.open.${target}`}
    />
  )
  // Home has been read by now, so a panel that is absent won't turn up by waiting. The note names
  // the device instead of showing a placeholder.
  if (!panel) return <ContextSheetNote text={t('devices.companionProfile.hostUpgrade', { deviceName })} />
  return (
    <>
      {form}
      {page === 'skills' ? (
        <ContextSheetGroup>
          {link('personalSkills')}
          {link('connections')}
        </ContextSheetGroup>
      ) : null}
      {page === 'memory' ? (
        <ContextSheetGroup>{link('memoryEntries', panelOf(home, 'memory')?.count)}</ContextSheetGroup>
      ) : null}
      {page === 'settings' ? <ContextSheetGroup>{link('avatar')}</ContextSheetGroup> : null}
    </>
  )
}
