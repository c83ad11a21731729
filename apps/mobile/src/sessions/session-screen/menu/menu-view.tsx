/*
 * Builds the main view of the session menu as a stack of groups, with a shorter stack for someone
 * who joined a shared task. The groups take the session, its place and the sheet store from the
 * screen context; model choice and usage are passed in. Most rows do not act themselves: they set
 * the next sheet or menu view in the store, or push a route. Changes to the session itself go
 * through the patch and change hooks, and deleting asks first.
 */
import {
  Archive,
  ArchiveRestore,
  Cpu,
  FolderInput,
  FolderOpen,
  FolderPlus,
  Info,
  LogOut,
  type LucideIcon,
  MessagesSquare,
  Monitor,
  Pencil,
  Pin,
  Search,
  Smartphone,
  Sparkles,
  Tag,
  Target,
  Trash2,
  Users,
} from 'lucide-react-native'
import { liveScreenParam } from 'tamber-shared/remote-desktop/live-screens'
import { useTranslation } from '@/i18n/use-translation'
import { isScopedPeer, isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useTaskTagName } from '@/labels/tasks/tag-face'
import { normalizeTaskTags } from '@/labels/tasks/task-tags'
import { useStore } from '@/lib/use-store'
import { permissionPresentation } from '@/models/pickers/permission-presentation'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { NativeSwitch } from '@/ui/buttons/native-switch'
import { ContextSheetChoiceRow } from '@/ui/context-sheet/context-sheet-pills'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { pushRoute } from '@/ui/navigation/guarded-push'
import { showConfirm } from '@/ui/sheets/confirm'
import { sessionAllowsProjectMove } from '../../session-actions/move/use-session-project-move-sheet'
import { mobileSessionBulkPatch } from '../../session-actions/session-bulk-patch'
import { TeamMenuRow } from '../../team/team-menu-row'
import { useSendSelfHome } from '../../team/use-send-self-home'
import { openTaskScreen } from '../live-screens/task-screen-button'
import { SessionOverviewNote } from '../overview/session-overview-note'
import { SessionMenuPrLinks } from '../pull-requests/session-menu-pr-links'
import { type SessionSheet, useSessionScreen } from '../session-screen-context'
import { effortLabel } from '../settings/effort-label'
import type { ModelChoice } from '../settings/use-model-choice'
import { useOptimisticSessionChange } from '../settings/use-optimistic-session-change'
import { usePermissionMode } from '../settings/use-permission-mode'
import { useSideChatCount } from '../side-chats/use-side-chat-count'
import { SessionUsageSummary } from '../usage/session-usage-summary'
import type { TaskUsage } from '../usage/use-task-usage'
import { useSessionMeta } from './use-session-meta'

/**
 * Model and usage come in as props and are handed to the groups that show them, so neither group
 * loads them itself.
 */
export function MenuView({ model, usage }: { model: ModelChoice; usage: TaskUsage }) {
  const { deviceId } = useSessionScreen().place
  // What only the owner of the task may change is not offered to others.
  if (isSharedTaskPeer(deviceId)) return <GuestMenu />
  return (
    <>
      <OverviewNote />
      <ModelGroup choice={model} />
      <UsageSummary model={model} usage={usage} />
      <PermissionGroup />
      <PullRequests />
      <OpenGroup />
      <TaskGroup />
    </>
  )
}

/**
 * Guests get the pull requests, a reduced open group and the way out. Leaving only sets the sheet
 * kind to 'leave'; LeaveJoinedTask watches for that, asks and does the rest.
 */
function GuestMenu() {
  const { t } = useTranslation()
  const { sheet } = useSessionScreen()
  return (
    <>
      <PullRequests />
      <OpenGroup />
      <ContextSheetGroup label={t('session.menu.task')}>
        <ContextSheetRow
          destructive
          dismissBeforePress
          icon={<MenuIcon icon={LogOut} destructive />}
          label={t('sharedTask.leave')}
          onPress={() => sheet.set({ kind: 'leave' })}
          testID="session.menu.leave"
        />
      </ContextSheetGroup>
    </>
  )
}

/** What keeps the task from going on, and what can be done about it. */
function OverviewNote() {
  // The session can be absent from the context, and the note needs a real one, so nothing is drawn
  // until then.
  const { session } = useSessionScreen()
  return session ? <SessionOverviewNote session={session} /> : null
}

function PullRequests() {
  const { place, session, sheet } = useSessionScreen()
  // True only while the menu is the open sheet. The links component is told this, as well as when
  // the session was last updated.
  const visible = useStore(sheet, (open) => open?.kind === 'menu')
  return (
    <SessionMenuPrLinks
      deviceId={place.deviceId}
      sessionId={place.sessionId}
      updatedAt={session?.updatedAt}
      visible={visible}
    />
  )
}

/**
 * Shows the model in use with its settings and leads to the model sheet.
 */
function ModelGroup({ choice }: { choice: ModelChoice }) {
  const { t } = useTranslation()
  const { session, sheet } = useSessionScreen()
  const { active, effort, fastMode } = choice
  // The label of the active choice wins; the session's raw model value is the fallback. That value
  // need not be text, so the next check drops the whole group for anything that is not a non-empty
  // string.
  const name = active?.label ?? session?.model
  if (typeof name !== 'string' || !name) return null
  // Parts that do not apply are falsy and filtered out before joining, so a lone effort label
  // stands without the separator dot.
  const detail = [effort && effortLabel(t, effort, active), fastMode !== false && t('session.menu.fastMode')]
  return (
    <ContextSheetGroup label={t('session.info.model')}>
      <ContextSheetRow
        icon={<MenuIcon icon={Cpu} />}
        label={name}
        value={detail.filter(Boolean).join(' · ')}
        trailing="chevron"
        dismissBeforePress
        onPress={() => sheet.set({ kind: 'model' })}
        testID="session.menu.model"
      />
    </ContextSheetGroup>
  )
}

function UsageSummary({ model, usage }: { model: ModelChoice; usage: TaskUsage }) {
  const { session, sheet } = useSessionScreen()
  if (!session) return null
  // Same fallback as in the model group, but a missing model becomes an empty string here, because
  // the usage summary is shown even without a model name.
  const name = model.active?.label ?? String(session.model ?? '')
  // Stays in the menu sheet and just swaps its view, unlike the model row, which changes to
  // another sheet.
  const open = () => sheet.set({ kind: 'menu', view: 'usage' })
  return <SessionUsageSummary session={session} usage={usage} model={name} onPress={open} />
}

/**
 * Lets the viewer choose what the agent may do before it has to ask. The footer describes the mode
 * that is active now, so it changes together with the selection.
 */
function PermissionGroup() {
  const { t } = useTranslation()
  // The screen-wide busy store is shared with other parts of the session screen, so a change
  // running elsewhere locks this choice as well.
  const isBusy = useStore(useSessionScreen().busy)
  const { active, options, select } = usePermissionMode()
  // The id stays untouched because select is called with it; only the label is replaced by the one
  // for display.
  const choices = options.map(({ id, label }) => ({ id, label: permissionPresentation(id, label).label }))
  return (
    <ContextSheetGroup label={t('session.menu.beforeItActs')} footer={permissionPresentation(active).description}>
      <ContextSheetChoiceRow
        label={t('session.menu.beforeItActs')}
        options={choices}
        value={active}
        onChange={(mode) => void select(mode)}
        disabled={isBusy}
        testID="session.menu.permission"
      />
    </ContextSheetGroup>
  )
}

/** What opens in place of the menu. */
function OpenGroup() {
  const { t } = useTranslation()
  const { place, session, sheet } = useSessionScreen()
  // This group is drawn in both menus. For guests it leaves out the side chats, the team row and
  // the goal.
  const isGuest = isSharedTaskPeer(place.deviceId)
  // Filled by the header button of the session screen, which does the polling; the menu only reads
  // what was found there.
  const liveScreens = useStore(useSessionScreen().liveScreens)
  const isOpen = useStore(sheet, (open) => open?.kind === 'menu')
  // Passes false while the menu is closed or the viewer is a guest, so the count is asked for only
  // where its row can be seen.
  const sideChatCount = useSideChatCount(isOpen && !isGuest)
  // Makes a row that leads to another sheet or menu view. label is a translation key, not finished
  // text, and id is used for both the React key and the test id. A target of kind 'menu' keeps the
  // sheet up and changes its view, as with the session info; any other kind, such as 'search', has
  // the menu dismissed before the press is handled.
  const entry = (icon: LucideIcon, label: string, next: SessionSheet, id: string, value?: string) => (
    <ContextSheetRow
      key={id}
      icon={<MenuIcon icon={icon} />}
      label={t(label)}
      value={value}
      trailing="chevron"
      dismissBeforePress={next.kind !== 'menu'}
      onPress={() => sheet.set(next)}
      testID={`session.menu.${id}`}
    />
  )
  // The files row stays visible but disabled without a working folder, while the desktop row is
  // left out for scoped peers. Each live screen has its own row, keyed by its route param. A side
  // chat count of zero or none shows no number, not '0'.
  return (
    <ContextSheetGroup label={t('session.menu.open')}>
      <ContextSheetRow
        dismissBeforePress
        icon={<MenuIcon icon={FolderOpen} />}
        label={t('files.browser.title')}
        trailing="chevron"
        disabled={!session?.workingDir}
        onPress={() => pushRoute({ pathname: '/files/[sessionId]', params: { ...place } })}
        testID="session.menu.files"
      />
      {isScopedPeer(place.deviceId) ? null : (
        <ContextSheetRow
          dismissBeforePress
          icon={<MenuIcon icon={Monitor} />}
          label={t('remoteDesktop.title')}
          trailing="chevron"
          onPress={() => openTaskScreen(place)}
          testID="session.menu.remoteDesktop"
        />
      )}
      {liveScreens.map((screen) => (
        <ContextSheetRow
          key={liveScreenParam(screen)}
          dismissBeforePress
          icon={<MenuIcon icon={Smartphone} />}
          label={screen.name}
          trailing="chevron"
          onPress={() => openTaskScreen(place, screen)}
          testID={`session.menu.screen-${screen.plugin}-${screen.id}`}
        />
      ))}
      {entry(Search, 'session.screen.searchTitle', { kind: 'search' }, 'search')}
      {isGuest
        ? null
        : entry(
            MessagesSquare,
            'session.sideChat.listTitle',
            { kind: 'side-chats' },
            'sideChats',
            sideChatCount ? String(sideChatCount) : undefined,
          )}
      {isGuest ? null : <TeamMenuRow visible={isOpen} />}
      {isGuest ? null : entry(Target, 'interaction.contextSheet.goalLabel', { kind: 'goal' }, 'goal')}
      <ContextSheetRow
        dismissBeforePress
        icon={<MenuIcon icon={Users} />}
        label={t('sharedTask.sharing')}
        trailing="chevron"
        onPress={() => {
          // The sharing route gets just the two ids, while the files route above takes the whole
          // place.
          const { sessionId, deviceId } = place
          pushRoute({ pathname: '/shared-session', params: { sessionId, deviceId } })
        }}
        testID="session.menu.sharing"
      />
      {entry(Info, 'session.menu.sessionInfo', { kind: 'menu', view: 'info' }, 'info')}
    </ContextSheetGroup>
  )
}

/**
 * Holds what changes the task itself: pin, name, tags, project, extra folders, title, archive and
 * delete. It is part of the owner's menu only.
 */
function TaskGroup() {
  const { t } = useTranslation()
  const { place, session, sheet } = useSessionScreen()
  // Two ways to change the session: patch takes a ready patch object, while change is given a call
  // to run against the host, as for a new title.
  const patch = useSessionMeta()
  const change = useOptimisticSessionChange()
  const nameOfTag = useTaskTagName()
  // Normalized first, so the row below can map over the tags even when the session is absent.
  const tags = normalizeTaskTags(session?.tags)
  // Pinning is stored as a value that is set or not, so its presence alone decides the switch.
  const isPinned = Boolean(session?.pinnedAt)
  const isArchived = session?.status === 'archived'
  // One path for all the simple actions: the name, such as 'pin', 'unpin', 'archive', 'restore' or
  // 'delete', is turned into the patch that stands for it. A new action needs a name that the
  // patch builder knows.
  const apply = (action: string) => void patch(mobileSessionBulkPatch(action))
  // Workers get another label on the archive row, and the press takes another path.
  const isWorker = session?.brumeRole === 'worker'
  // For a worker the press starts this flow instead of archiving directly; the archive patch is
  // handed to it as a callback.
  const sendHome = useSendSelfHome(() => apply('archive'))
  // Deletes only after the viewer has agreed. The row dismisses the menu before the press, so the
  // question is not asked on top of the open sheet.
  const remove = async () => {
    const agreed = await showConfirm({
      title: t('session.menu.deleteConfirmTitle'),
      message: t('session.menu.deleteConfirmBody'),
      cancelLabel: t('session.common.cancel'),
      confirmLabel: t('session.common.delete'),
      ...{ destructive: true, cancelable: true },
    })
    // A declined question ends here with the session unchanged.
    if (agreed) apply('delete')
  }
  // Rows that open a view inside the menu, such as renaming and the extra folders, keep the sheet
  // up; those that open another sheet dismiss it first. Moving is shown only when the session
  // allows it, the folders row only with a working folder, and its count is left empty for a
  // missing or empty list. Archive and restore take turns in one place, depending on the status.
  return (
    <ContextSheetGroup label={t('session.menu.task')}>
      <ContextSheetRow
        icon={<MenuIcon icon={Pin} />}
        label={t('session.menu.keepAtTop')}
        trailing={
          <NativeSwitch
            accessibilityLabel={t('session.menu.keepAtTop')}
            value={isPinned}
            onValueChange={(pin) => apply(pin ? 'pin' : 'unpin')}
            testID="session.pinButton"
          />
        }
      />
      <ContextSheetRow
        icon={<MenuIcon icon={Pencil} />}
        label={t('session.menu.renameAction')}
        trailing="chevron"
        onPress={() => sheet.set({ kind: 'menu', view: 'rename' })}
        testID="session.renameAction"
      />
      <ContextSheetRow
        icon={<MenuIcon icon={Tag} />}
        label={t('taskTags.title')}
        value={tags.map(nameOfTag).join(', ')}
        trailing="chevron"
        dismissBeforePress
        onPress={() => sheet.set({ kind: 'tags' })}
        testID="session.tagsAction"
      />
      {sessionAllowsProjectMove(session) ? (
        <ContextSheetRow
          icon={<MenuIcon icon={FolderInput} />}
          label={t('session.menu.moveProject')}
          trailing="chevron"
          dismissBeforePress
          onPress={() => sheet.set({ kind: 'move' })}
          testID="session.moveAction"
        />
      ) : null}
      {session?.workingDir ? (
        <ContextSheetRow
          icon={<MenuIcon icon={FolderPlus} />}
          label={t('session.menu.extraFolders')}
          value={
            Array.isArray(session.extraDirs) && session.extraDirs.length > 0 ? String(session.extraDirs.length) : ''
          }
          trailing="chevron"
          onPress={() => sheet.set({ kind: 'menu', view: 'folders' })}
          testID="session.foldersAction"
        />
      ) : null}
      <ContextSheetRow
        icon={<MenuIcon icon={Sparkles} />}
        label={t('session.menu.regenerateTitle')}
        dismissBeforePress
        onPress={() => void change((host) => host.regenerateSessionTitle(place.sessionId))}
        testID="session.regenerateTitle"
      />
      {isArchived ? (
        <ContextSheetRow
          icon={<MenuIcon icon={ArchiveRestore} />}
          label={t('session.menu.restore')}
          onPress={() => apply('restore')}
          testID="session.restoreButton"
        />
      ) : (
        <ContextSheetRow
          destructive
          dismissBeforePress
          icon={<MenuIcon icon={Archive} destructive />}
          label={t(isWorker ? 'session.collab.archive' : 'session.menu.archive')}
          onPress={() => (isWorker ? void sendHome() : apply('archive'))}
          testID="session.archiveButton"
        />
      )}
      <ContextSheetRow
        destructive
        dismissBeforePress
        icon={<MenuIcon icon={Trash2} destructive />}
        label={t('session.menu.deleteConversation')}
        onPress={() => void remove()}
        testID="session.deleteButton"
      />
    </ContextSheetGroup>
  )
}

/**
 * Keeps size, stroke and color alike for the menu's icons. A row's own destructive flag does not
 * reach its icon, so destructive rows must set it here as well.
 */
function MenuIcon({ icon: Icon, destructive = false }: { icon: LucideIcon; destructive?: boolean }) {
  const { colors } = useTheme()
  return (
    <Icon
      size={iconSize.lg}
      strokeWidth={iconStroke.regular}
      color={destructive ? colors.destructive : colors.textSecondary}
    />
  )
}
