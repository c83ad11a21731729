import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { MountOnFirstOpen } from '@/ui/panes/mount-on-first-open'
import { useSessionScreen } from '../session-screen-context'
import { useModelChoice } from '../settings/use-model-choice'
import { ExtraFoldersView } from './extra-folders-view'
import { MenuView } from './menu-view'
import { ModelView } from './model-view'
import { RenameActions, RenameField, useRename } from './rename-view'
import { SessionInfoView } from './session-info-view'

type View = 'menu' | 'model' | 'info' | 'rename' | 'folders'
const TITLES: Record<View, string> = {
  menu: 'session.menu.title',
  model: 'session.info.model',
  info: 'session.menu.sessionInfo',
  rename: 'session.menu.renameAction',
  folders: 'session.menu.extraFolders',
}

/** What can be done with the task, and what is known of it. */
export function SessionMenuSheet() {
  const { sheet, session } = useSessionScreen()
  const view = useStore(sheet, (open) => (open?.kind === 'menu' ? open.view : null))
  return (
    <MountOnFirstOpen open={view !== null && session !== null}>
      {() => (session ? <OpenedMenu view={view} /> : null)}
    </MountOnFirstOpen>
  )
}

function OpenedMenu({ view }: { view: View | null }) {
  const { t } = useTranslation()
  const { sheet } = useSessionScreen()
  // While it slides away it shows what it showed.
  const [last, setLast] = useState<View>('menu')
  if (view && view !== last) setLast(view)
  const shown = view ?? last
  const close = () => sheet.set(null)
  const toMenu = () => sheet.set({ kind: 'menu', view: 'menu' })
  const model = useModelChoice(view === 'model')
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
      {shown === 'menu' ? <MenuView model={model} /> : null}
      {shown === 'model' ? <ModelView choice={model} /> : null}
      {shown === 'info' ? <SessionInfoView choice={model} /> : null}
      {shown === 'folders' ? <ExtraFoldersView /> : null}
      {shown === 'rename' ? <RenameField {...rename} /> : null}
    </ContextSheet>
  )
}
