/*
 * Shows the menu of one mentioned path: the rows come from chatFileChipMenuRows, and each row's
 * key picks its handler and its icon here. The parent controls the sheet through `target`, where
 * null hides it, while the last target stays in state so that there is still something to draw.
 * Opening, showing the folder and adding to the message go straight to the parent's callbacks.
 * Copying and sharing run here and turn a failure into an alert.
 */
import { Copy, Eye, FolderOpen, type LucideIcon, MessageSquarePlus, Share } from 'lucide-react-native'
import { useRef, useState } from 'react'
import { parentRelPath } from '@/files/kinds/remote-paths'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { showAlert } from '@/platform/device/alerts'
import { clipboard } from '@/platform/device/clipboard'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetGroup, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import type { ChatPathTarget } from '../../rich-text/links/chat-file-path-context'
import type { SessionScreenState } from '../session-screen-context'
import { chatFileChipMenuRows, chatFileChipMenuTitle, type FileChipAction } from './file-chip-menu-rows'

interface ChipMenuProps {
  target: ChatPathTarget | null
  onClose: () => void
  onOpen: (target: ChatPathTarget) => void
  onShowFolder: (relPath: string) => void
  onShare: (path: string, name: string) => Promise<void>
  onAddToMessage: (target: ChatPathTarget) => void
  notice: SessionScreenState['notice']
}

/** What can be done with a file that the conversation mentions. */
export function ChatFileChipMenuSheet(props: ChipMenuProps) {
  const { target, onClose, onOpen, onShowFolder, onShare, onAddToMessage, notice } = props
  const { t } = useTranslation()
  const [last, setLast] = useState(target)
  const [shareBusy, setShareBusy] = useState(false)
  // share() keeps the `shown` of the render in which it was pressed. This ref follows the prop on
  // each render, so after its await it can still see which file the menu belongs to now.
  const latest = useRef(target)
  latest.current = target
  // Setting state while rendering makes React render again at once, and the comparison with `last`
  // ends that loop. A null target leaves `last` alone, so title and rows stay filled while the
  // sheet is hidden.
  if (target && target !== last) setLast(target)
  const shown = target ?? last
  if (!shown) return null
  const name = chatFileChipMenuTitle(shown)

  const copy = async () => {
    try {
      await clipboard.setText(shown.absPath)
      notice.set({ message: t('message.renderer.copiedPath') })
    } catch {
      showAlert({ title: t('message.renderer.copyPathFailed') })
    }
  }
  const share = async () => {
    setShareBusy(true)
    try {
      await onShare(shown.absPath, name)
      // Another file's menu may be open by now.
      if (latest.current?.absPath === shown.absPath) onClose()
    } catch (error) {
      showAlert({ title: t('session.screen.shareFailedTitle'), message: humanizeRemoteError(error) })
    } finally {
      // Runs after success and failure alike. A failed share never reaches onClose, so the sheet
      // stays open and the row can be pressed again.
      setShareBusy(false)
    }
  }
  const run: Record<FileChipAction, () => void> = {
    open: () => onOpen(shown),
    // The row is offered just for files that have a relPath, so the inner fallback only satisfies
    // the type.
    revealInBrowser: () => onShowFolder(parentRelPath(shown.relPath ?? '') ?? ''),
    sendToSession: () => onAddToMessage(shown),
    copyPath: () => void copy(),
    share: () => void share(),
  }
  // Like `run`, this is keyed by each FileChipAction: a new action does not compile until it has
  // both a handler and an icon.
  const icons: Record<FileChipAction, LucideIcon> = {
    open: shown.kind === 'directory' ? FolderOpen : Eye,
    revealInBrowser: FolderOpen,
    sendToSession: MessageSquarePlus,
    copyPath: Copy,
    share: Share,
  }
  return (
    <ContextSheet visible={target !== null} title={name} onClose={onClose} testID="session.chipMenu">
      <ContextSheetGroup label={t(`composer.attachments.fileMenu.${shown.kind === 'directory' ? 'folder' : 'file'}`)}>
        {chatFileChipMenuRows(shown).map(({ key, label }) => (
          <ContextSheetRow
            key={key}
            icon={<ChipIcon icon={icons[key]} />}
            label={t(label)}
            busy={key === 'share' && shareBusy}
            dismissBeforePress={key !== 'share'}
            onPress={run[key]}
            testID={`session.chipMenu.${key}`}
          />
        ))}
      </ContextSheetGroup>
    </ContextSheet>
  )
}

function ChipIcon({ icon: Icon }: { icon: LucideIcon }) {
  const { colors } = useTheme()
  return <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
}
