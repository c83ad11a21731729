/*
 * Drives one sheet with several pages, where the shared `sheet` store decides which page is open.
 * `SessionMenuSheet` reads the page from the store and `OpenedMenu` renders it; closing and going
 * back write to the store again, so navigation has no second source of truth. The model, usage and
 * rename state is held above the pages, which lets them share it and lets it outlast a change of
 * page.
 */
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import type { RemoteSession } from '../../store/remote-session'
import { useSessionScreen } from '../session-screen-context'
import { useModelChoice } from '../settings/use-model-choice'
import { UsageView } from '../usage/usage-view'
import { useTaskUsage } from '../usage/use-task-usage'
import { ExtraFoldersView } from './extra-folders-view'
import { MenuView } from './menu-view'
import { RenameActions, RenameField, useRename } from './rename-view'
import { SessionInfoView } from './session-info-view'

type View = 'menu' | 'usage' | 'info' | 'rename' | 'folders'
/**
 * The `Record` type makes the compiler demand a title key for a newly added view.
 */
const TITLES: Record<View, string> = {
  menu: 'session.menu.title',
  usage: 'session.menu.usage.title',
  info: 'session.menu.sessionInfo',
  rename: 'session.menu.renameAction',
  folders: 'session.menu.extraFolders',
}

/** What can be done with the task, and what is known of it. */
export function SessionMenuSheet() {
  const { sheet, session } = useSessionScreen()
  // Other kinds, such as "move" and "tags", live in the same store and read as null here, so
  // opening one of them hides this sheet.
  const view = useStore(sheet, (open) => (open?.kind === 'menu' ? open.view : null))
  return (
    <MountOnFirstOpen open={view !== null && session !== null}>
      {() => (session ? <OpenedMenu session={session} view={view} /> : null)}
    </MountOnFirstOpen>
  )
}

function OpenedMenu({ session, view }: { session: RemoteSession; view: View | null }) {
  const { t } = useTranslation()
  const { sheet } = useSessionScreen()
  // While it slides away it shows what it showed.
  const [last, setLast] = useState<View>('menu')
  // Sets state during render, which React allows as long as it settles; the `view !== last` test
  // stops it from looping. Closing from "info" makes `view` null and leaves `last` at "info", so
  // title and content stay put during the slide.
  if (view && view !== last) setLast(view)
  const shown = view ?? last
  const close = () => sheet.set(null)
  const toMenu = () => sheet.set({ kind: 'menu', view: 'menu' })
  const model = useModelChoice()
  // Passes true on the two pages that receive `usage`. It tests `view` and not `shown`, so the
  // flag drops as soon as the sheet starts to close.
  const usage = useTaskUsage(session, view === 'menu' || view === 'usage')
  // Called here because the body and the footer need the same draft. Using `view` makes `isOpen`
  // turn false on closing, so the next opening counts as a change and resets the draft.
  const rename = useRename({ isOpen: view === 'rename', onDone: close })
  return (
    <ContextSheet
      visible={view !== null}
      title={t(TITLES[shown])}
      onClose={close}
      onBack={shown === 'menu' ? undefined : toMenu}
      footer={shown === 'rename' ? <RenameActions {...rename} onCancel={toMenu} /> : undefined}
      testID="session.menuSheet"
    >
      {shown === 'menu' ? <MenuView model={model} usage={usage} /> : null}
      {shown === 'usage' ? <UsageView usage={usage} /> : null}
      {shown === 'info' ? <SessionInfoView choice={model} /> : null}
      {shown === 'folders' ? <ExtraFoldersView /> : null}
      {shown === 'rename' ? <RenameField {...rename} /> : null}
    </ContextSheet>
  )
}
