/*
 * Lists the plugins of the user's computers and shows the opened one beside the list in a wide
 * window, or in its place in a narrow one. usePluginPlace holds the opened row and its stack of
 * steps, and the last step picks between detail, settings, readme and the plugin's own page. One
 * ComputerManagement for each host reports into a shared record, from which the list, the detail
 * and the uninstall menu read. Installing, updating and uninstalling go through
 * usePluginOperations with the management of the computer concerned.
 */
import { useIsFocused, useRouter } from 'expo-router'
import { ListFilter, X } from 'lucide-react-native'
import { useCallback, useEffect, useMemo, useState } from 'react'
import { useWindowDimensions, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { marketItemMatchesPlugin } from 'tamber-shared/plugin-records/management'
import { useAuth } from '@/auth/auth-context'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { NativePullDownMenu } from '@/ui/menus/pull-down-menu'
import { SimpleStackHeader } from '@/ui/navigation/simple-stack-header'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { useGuardedBack } from '@/ui/navigation/use-guarded-back'
import type { PluginManagement } from '../management/use-plugin-management'
import { PluginDetail } from './detail/plugin-detail'
import { PluginReadmePage } from './detail/plugin-readme-page'
import { PluginList } from './list/plugin-list'
import { useReachableHosts } from './list/use-plugin-hosts'
import { usePluginRows } from './list/use-plugin-rows'
import { ComputerManagement } from './management/computer-management'
import { PluginManagementMenu } from './management/management-menu'
import { PluginPage } from './pages/plugin-page'
import { usePluginOperations } from './use-plugin-operations'
import { usePluginPlace } from './use-plugin-place'

const LIST_WIDTH = 320
/**
 * From this width on the list stays as a sidebar. At exactly 840 the sidebar takes 320 and leaves
 * 520 for the open plugin.
 */
const WIDE = 840
/**
 * Stands in until a computer has reported. Its null state leaves `installed` undefined, so there
 * is no menu and nothing to update.
 */
const NO_MANAGEMENT: PluginManagement = { state: null, controller: null }
/**
 * Takes the place of a device id in the filter, so that one string state covers both one computer
 * and all of them.
 */
const ALL = 'all'
const HEADER_BUTTON = { width: 44, height: 44, alignItems: 'center', justifyContent: 'center' } as const

/** The plugins of all computers: to use, to set up, and to manage. */
export function PluginListScreen() {
  // Nothing that one account has open goes over to the next.
  return <Plugins key={useAuth().accountGeneration} />
}

function Plugins() {
  const { t, language } = useTranslation()
  const styles = useThemedStyles(createStyles)
  const { top } = useSafeAreaInsets()
  const isWide = useWindowDimensions().width >= WIDE
  const router = useRouter()
  const leaveScreen = useGuardedBack()
  const isFocused = useIsFocused()
  const [deviceId, setDeviceId] = useState(ALL)
  const [pageTitle, setPageTitle] = useState<string | null>(null)
  const { rows, hosts, isSettled, error, refreshing, refresh } = usePluginRows(isFocused)
  const reachable = useReachableHosts(hosts)
  const [managements, setManagements] = useState<Readonly<Record<string, PluginManagement>>>({})
  // Adds to the record it is given, not to the one of this render, so reports from two computers
  // in the same batch both stay. The empty dependencies keep the function the same between renders
  // for the ComputerManagement components that receive it.
  const noteManagement = useCallback(
    (id: string, management: PluginManagement) => setManagements((known) => ({ ...known, [id]: management })),
    [],
  )
  const isReachable = (row: RemoteCollectionRow) => reachable.includes(row.host.deviceId)
  const { place, hasPageBack, showDetail, open, enter, leave, leaveStep, close, registerBack } =
    usePluginPlace(isReachable)
  const operations = usePluginOperations(isFocused)
  // Handles Back only while this screen has the focus and something is open; otherwise Back is
  // left to the navigation.
  useBackCloses(isFocused && place !== null, leave)

  // The row from the current list is preferred, so that refreshed data reaches the open detail. If
  // the list no longer has it, the row kept at opening stands in and the view doesn't go empty.
  const selected = place && (rows.find(({ key }) => key === place.row.key) ?? place.row)
  // The last step is the one on top. Below it lie those that Back can return to, such as the
  // detail under a page that was opened from it.
  const step = place?.steps.at(-1)
  // Another page brings its own name.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the step is what the name belongs to
  useEffect(() => setPageTitle(null), [step, place?.row.key])
  const management = (selected && managements[selected.host.deviceId]) || NO_MANAGEMENT
  const installed = management.state?.snapshot?.wisps.find(({ instanceKey }) => instanceKey === selected?.item.ref.id)

  // A plugin that was removed leaves the screen with its detail.
  const isListed = rows.some(({ key }) => key === place?.row.key)
  // A missing row alone doesn't prove a removal: the list may still be loading, or its computer
  // may be out of reach. So an open detail closes only when the list is settled, the computer is
  // reachable and the row is absent. A page that is open stays even then.
  const isGone = place !== null && isSettled && !isListed && isReachable(place.row) && step?.kind !== 'page'
  useEffect(() => {
    if (isGone) close()
  }, [isGone, close])

  const shownHosts = useMemo(
    () => hosts.filter((host) => deviceId === ALL || host.deviceId === deviceId),
    [hosts, deviceId],
  )
  const shownRows = useMemo(
    () => rows.filter(({ host }) => deviceId === ALL || host.deviceId === deviceId),
    [rows, deviceId],
  )
  const chooseComputer = (id: string) => {
    if (id !== ALL && place && place.row.host.deviceId !== id && id !== deviceId) close()
    setDeviceId(id)
  }
  // Looks in the same computer's market for an item that matches the installed plugin and is
  // marked 'update-available'. If the plugin, the snapshot or such an item is missing, nothing
  // happens.
  const update = () => {
    const item =
      installed &&
      management.state?.snapshot?.market.items.find(
        (offered) => offered.installState === 'update-available' && marketItemMatchesPlugin(offered, installed),
      )
    if (selected && item) void operations.install({ deviceId: selected.host.deviceId, management }, item)
  }

  // The name a page has set for itself goes before the plugin's display title. With nothing
  // selected this is null, and the header falls back to the screen's own title.
  const title = selected && (pageTitle ?? resolveRemoteText(selected.item.display.title, language))
  // Filtered rows and hosts go in, but `managements` stays whole, looked up by device id. The
  // selection is marked only in a wide window, since a narrow one hides the list while a plugin is
  // open.
  const list = (
    <PluginList
      {...{ rows: shownRows, hosts: shownHosts, reachable, managements, isSettled, error, refreshing }}
      selectedKey={isWide ? place?.row.key : undefined}
      onRefresh={() => void refresh(true)}
      onOpen={open}
      onDetails={showDetail}
      onInstall={(host, item) =>
        void operations.install({ deviceId: host.deviceId, management: managements[host.deviceId] }, item)
      }
    />
  )
  // Detail and settings share one PluginDetail, so moving between them keeps its state, while the
  // key gives another plugin a fresh one. PluginPage needs no key here because it makes its own
  // from the computer, plugin and surface.
  const body = () => {
    if (!selected || !step) return null
    const target = { deviceId: selected.host.deviceId, pluginId: selected.item.ref.id }
    if (step.kind === 'readme') return <PluginReadmePage {...target} />
    if (step.kind === 'page')
      return (
        <PluginPage
          {...target}
          surface={step.surface}
          shown={isFocused}
          registerBack={registerBack}
          onTitle={setPageTitle}
          onTask={(sessionId) =>
            router.push({ pathname: '/sessions/[sessionId]', params: { sessionId, deviceId: target.deviceId } })
          }
        />
      )
    return (
      <PluginDetail
        key={selected.key}
        row={selected}
        online={isReachable(selected)}
        active={isFocused}
        settingsOpen={step.kind === 'settings'}
        management={management}
        onChanged={refresh}
        onOpen={(row, surface) => open(row, surface, [{ kind: 'detail' }])}
        onEnter={enter}
        onUpdate={update}
      />
    )
  }
  // Uninstalling is off for a builtin plugin, and while the computer's state is absent, offline or
  // busy.
  const menu = installed ? (
    <PluginManagementMenu
      actions={[
        {
          ...{ id: 'uninstall', title: t('plugins.management.uninstall'), destructive: true },
          disabled: installed.builtin === true || !management.state?.online || management.state.busy,
        },
      ]}
      onAction={() => {
        if (selected) void operations.uninstall({ deviceId: selected.host.deviceId, management }, selected)
      }}
    />
  ) : null
  // Back leaves the open place first and the screen only when none is open. ComputerManagement is
  // mounted for the hosts the filter hides too, so their entries in `managements` keep coming.
  return (
    <View style={[styles.screen, { paddingTop: top }]} testID="plugins.screen">
      <SimpleStackHeader
        title={title ?? t('plugins.title')}
        onBack={place ? leave : leaveScreen}
        backTestID="plugins.back"
        right={
          step?.kind === 'detail' ? (
            menu
          ) : step?.kind === 'page' && hasPageBack ? (
            <ClosePage onPress={leaveStep} />
          ) : !place && hosts.length > 1 ? (
            <ComputerFilter hosts={hosts} chosen={deviceId} onChoose={chooseComputer} />
          ) : undefined
        }
      />
      {hosts.map((host) => (
        <ComputerManagement key={host.deviceId} host={host} active={isFocused} onChange={noteManagement} />
      ))}
      <View style={styles.panes}>
        {/* The list keeps its place while something is open over it. */}
        <View style={isWide ? styles.sidebar : place ? styles.behind : styles.fill}>{list}</View>
        {place ? <View style={styles.fill}>{body()}</View> : isWide ? <View style={styles.fill} /> : null}
      </View>
    </View>
  )
}

/** While Back leads through the page's own steps. */
function ClosePage({ onPress }: { onPress: () => void }) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  return (
    <Touchable
      accessibilityLabel={t('shared.closePanel')}
      onPress={onPress}
      style={HEADER_BUTTON}
      testID="plugins.closePage"
    >
      <X size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textPrimary} />
    </Touchable>
  )
}

interface FilterProps {
  hosts: readonly { deviceId: string; deviceName: string }[]
  chosen: string
  onChoose: (deviceId: string) => void
}

function ComputerFilter({ hosts, chosen, onChoose }: FilterProps) {
  const { t } = useTranslation()
  const { colors } = useTheme()
  // The choice for all computers comes first and carries ALL as its id, so the menu can hand
  // whichever id was picked straight to onChoose.
  const choices = [{ deviceId: ALL, deviceName: t('plugins.allComputers') }, ...hosts]
  return (
    <NativePullDownMenu
      accessibilityLabel={t('plugins.computer')}
      actions={choices.map((host) => ({
        ...{ id: host.deviceId, title: host.deviceName, state: host.deviceId === chosen ? 'on' : 'off' },
      }))}
      onAction={onChoose}
      testID="plugins.computerFilter"
    >
      <View style={HEADER_BUTTON}>
        <ListFilter
          size={iconSize.lg}
          strokeWidth={iconStroke.regular}
          color={chosen === ALL ? colors.textPrimary : colors.cta}
        />
      </View>
    </NativePullDownMenu>
  )
}

/**
 * `behind` hides the list with display none instead of taking it out of the tree, because
 * unmounting would lose its state.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: { flex: 1, backgroundColor: colors.surface },
    panes: { flex: 1, flexDirection: 'row' },
    sidebar: { width: LIST_WIDTH, borderRightWidth: 1, borderColor: colors.border },
    behind: { display: 'none' },
    fill: { flex: 1, minWidth: 0 },
  }) as const
