/*
 * Shows a sheet of actions for one entry and reports the chosen one to its owner, which has to
 * carry it out. The owner opens the sheet by passing an item and closes it by passing null. The
 * last item is held in state, so the content outlives the closing.
 */
import { Copy, Eye, FolderOpen, type LucideIcon, MessageSquarePlus, Share } from 'lucide-react-native'
import { useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { shownFileName } from '@/labels/remote-file-names'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { type FileBrowserItem, fileMetaLabel } from './file-browser-items'

export type FileItemAction = 'preview' | 'send' | 'copy' | 'share'

interface FileItemMenuProps {
  item: FileBrowserItem | null
  onClose: () => void
  onAction: (action: FileItemAction, item: FileBrowserItem) => void
}

/** What can be done with one entry of a folder. */
export function FileItemMenu({ item, onClose, onAction }: FileItemMenuProps) {
  const { t } = useTranslation()
  // It stays readable while the sheet goes.
  const [last, setLast] = useState(item)
  // Setting state while rendering makes React render again at once with the new value; the
  // comparison ends that after one round. Null is never stored, or the title and rows would vanish
  // while the sheet is closing.
  if (item && item !== last) setLast(item)
  const shown = item ?? last
  // Nothing is mounted until a first item has been given.
  if (!shown) return null
  const isFolder = shown.kind === 'dir'
  // Labels are translation keys, translated where the rows are drawn. Folders get no share row,
  // and their preview action is worded as opening.
  const rows: [FileItemAction, LucideIcon, string][] = [
    ['preview', isFolder ? FolderOpen : Eye, isFolder ? 'session.menu.open' : 'files.browser.preview'],
    ['send', MessageSquarePlus, 'files.browser.sendToSession'],
    ['copy', Copy, 'files.browser.copyPath'],
    ...(isFolder ? [] : [['share', Share, 'files.browser.exportShare'] as [FileItemAction, LucideIcon, string]]),
  ]
  // Visibility follows the item itself and not the remembered one, which would keep the sheet open
  // for good.
  return (
    <ContextSheet visible={item !== null} title={shownFileName(shown.name)} onClose={onClose} testID="files.context">
      <ContextSheetNote text={fileMetaLabel(shown)} />
      <ContextSheetGroup>
        {rows.map(([action, icon, label]) => (
          <ContextSheetRow
            key={action}
            dismissBeforePress
            icon={<RowIcon icon={icon} />}
            label={t(label)}
            onPress={() => onAction(action, shown)}
            testID={`files.context.${action}`}
          />
        ))}
      </ContextSheetGroup>
    </ContextSheet>
  )
}

function RowIcon({ icon: Icon }: { icon: LucideIcon }) {
  const { colors } = useTheme()
  return <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
}
