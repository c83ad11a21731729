/*
 * Presents the sheet with all the actions for one task. The session prop opens it and null closes
 * it, while a local copy keeps the content in place during the closing animation. Plain actions go
 * back to the caller through onAction. Tags and project move open sheets of their own, which are
 * told once this one has closed.
 */
import {
  Archive,
  ArchiveRestore,
  CopyCheck,
  FolderInput,
  type LucideIcon,
  Pencil,
  Pin,
  PinOff,
  Tag,
  Trash2,
} from 'lucide-react-native'
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { projectDraftSessionTitle } from '@/labels/tasks/draft-session-title'
import {
  sessionAllowsProjectMove,
  useSessionProjectMoveSheet,
} from '@/sessions/session-actions/move/use-session-project-move-sheet'
import {
  buildSessionActionMenu,
  type SessionMenuItem,
  type SessionRowAction,
} from '@/sessions/store/lists/session-row-actions'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { NativeTagShortcuts } from '@/sessions/tags/native-tag-shortcuts'
import { TaskMenuHeading } from '@/sessions/tags/task-menu-heading'
import { useTaskTagsSheet } from '@/sessions/tags/use-task-tags-sheet'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { TaskPeople } from '../followers/task-people'

/**
 * Typed as a full Record, so every row action must have an icon.
 */
const ICONS: Record<SessionRowAction, LucideIcon> = {
  rename: Pencil,
  pin: Pin,
  unpin: PinOff,
  archive: Archive,
  restore: ArchiveRestore,
  delete: Trash2,
}

/**
 * onClose asks for the sheet to close, so the caller should set session to null; onClosed reports
 * that it has gone. Work that opens another dialog belongs in onClosed.
 */
interface PresenterProps {
  session: RemoteSession | null
  onAction(action: SessionRowAction): void
  onClose(): void
  onClosed(): void
  /** Begins to select tasks, with this one chosen. */
  onSelect?: (session: RemoteSession) => void
}

/** Everything that can be done with one task of a list. */
export function SessionOptionsPresenter({ session, onAction, onClose, onClosed, onSelect }: PresenterProps) {
  const { t } = useTranslation()
  const move = useSessionProjectMoveSheet()
  const tags = useTaskTagsSheet()
  // While it slides away it shows what it showed.
  const [last, setLast] = useState(session)
  // Setting state while rendering makes React render again at once, before the old content is
  // shown. The comparison stops this from looping, and a null session is never copied, so last
  // keeps the task being closed.
  if (session && session !== last) setLast(session)
  const menu = buildSessionActionMenu(last?.pinnedAt, last?.status)
  // The menu is split so that the rows for tags, move and select can stand between the ordinary
  // actions and the destructive ones, which come last.
  const others = menu.filter((item) => !item.destructive)
  const destructive = menu.filter((item) => item.destructive)
  const row = (item: SessionMenuItem) => (
    <ContextSheetRow
      key={item.action}
      icon={<RowIcon icon={ICONS[item.action]} destructive={item.destructive} />}
      label={item.label}
      destructive={item.destructive}
      onPress={() => onAction(item.action)}
      testID={`home.sessionActions.${item.action}`}
    />
  )
  // The move and tags sheets are siblings of the main sheet, not children, so they don't depend on
  // its content. The key on the tag shortcuts mounts them afresh for another task, so no local
  // state carries over.
  return (
    <>
      <CompanionSheet
        visible={session !== null}
        title={projectDraftSessionTitle(last?.title, t('session.menu.unnamedTitle'))}
        onClose={onClose}
        onClosed={() => {
          // The caller hears first, then both inner sheets. They are told on every close, also
          // when neither was asked to open.
          onClosed()
          move.parentClosed()
          tags.parentClosed()
        }}
        testID="home.sessionActions"
      >
        {last ? <TaskMenuHeading session={last} showTitle={false} /> : null}
        {last ? <TaskPeople session={last} /> : null}
        {last ? <NativeTagShortcuts key={last.id} session={last} /> : null}
        {last ? (
          <ContextSheetGroup>
            {others.map(row)}
            <ContextSheetRow
              icon={<RowIcon icon={Tag} />}
              label={t('taskTags.title')}
              trailing="chevron"
              onPress={() => tags.open(last, onClose)}
              testID="home.sessionActions.tags"
            />
            {sessionAllowsProjectMove(last) ? (
              <ContextSheetRow
                icon={<RowIcon icon={FolderInput} />}
                label={t('session.menu.moveProject')}
                trailing="chevron"
                onPress={() => move.open(last, onClose)}
                testID="home.sessionActions.move"
              />
            ) : null}
            {onSelect ? (
              <ContextSheetRow
                icon={<RowIcon icon={CopyCheck} />}
                label={t('devices.list.selection.start')}
                onPress={() => {
                  // The sheet is asked to close before selection begins. last is used rather than
                  // session, because it is what the rows show.
                  onClose()
                  onSelect(last)
                }}
                testID="home.sessionActions.select"
              />
            ) : null}
            {destructive.map(row)}
          </ContextSheetGroup>
        ) : null}
      </CompanionSheet>
      {move.sheet}
      {tags.sheet}
    </>
  )
}

/**
 * Rows without a destructive flag, such as tags and move, get the secondary colour.
 */
function RowIcon({ icon: Icon, destructive = false }: { icon: LucideIcon; destructive?: boolean }) {
  const { colors } = useTheme()
  const color = destructive ? colors.destructive : colors.textSecondary
  return <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={color} />
}
