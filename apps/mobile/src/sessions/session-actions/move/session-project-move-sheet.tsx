/*
 * Shows a sheet for walking through a computer's folders and sends the request that moves a
 * session into the chosen one, or into none. The component only draws; one hook below holds the
 * move and takes its listing from the folder browser. A successful answer patches the local store
 * and hides the sheet, and the parent is told through the sheet's own closing callback. Both the
 * open sheet and the signed-in owner must still be the same for an answer to count.
 */
import { Folder, FolderUp, House, MessagesSquare } from 'lucide-react-native'
import { useCallback, useEffect, useRef, useState } from 'react'
import { isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { asRecord, readText } from '@/lib/read-record'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import {
  ContextSheetError,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import type { RemoteSession } from '../../store/remote-session'
import { resolveSessionWriteDevices, remoteSessionStore as store } from '../../store/remote-session-store'
import { useFolderBrowser } from './use-folder-browser'

interface MoveSheetProps {
  session: RemoteSession
  preferredDeviceId?: string
  owner: MobileAuthOwner
  onClosed(): void
}

/** Browses the folders of the task's computer and moves the task into one of them. */
export function SessionProjectMoveSheet({ session, preferredDeviceId, owner, onClosed }: MoveSheetProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const [visible, setVisible] = useState(true)
  // Success only hides the sheet; the component stays mounted until the sheet reports that it has
  // closed.
  const move = useProjectMove({ session, preferredDeviceId, owner, onMoved: () => setVisible(false) })
  const { listing, isReading, isMoving, error, folder } = move
  const icon = { size: iconSize.lg, strokeWidth: iconStroke.regular, color: colors.textSecondary }
  const here = listing?.resolvedPath
  // Hidden folders are dropped here, so a folder that holds nothing else also shows the note about
  // having no folders.
  const folders = listing?.folders.filter(({ isHidden }) => !isHidden) ?? []
  return (
    <CompanionSheet
      visible={visible}
      title={t('session.menu.moveProject')}
      onClose={() => setVisible(false)}
      onClosed={onClosed}
      initialSnap="full"
      footer={
        <MainWindowActionButton
          action={{
            label: t('session.menu.moveHere'),
            tone: 'primary',
            busy: isMoving,
            disabled: !here || here === folder || isReading,
            // The button is disabled without a listing, so the empty fallback only satisfies the
            // type.
            onPress: () => void move.choose(here ?? ''),
            testID: 'home.moveProject.here',
          }}
        />
      }
      testID="home.moveProject"
    >
      {error ? <ContextSheetError text={error} /> : null}
      <ContextSheetGroup>
        <ContextSheetRow
          icon={<MessagesSquare {...icon} />}
          label={t('session.menu.moveToConversations')}
          disabled={isMoving}
          onPress={() => void move.choose(null)}
          testID="home.moveProject.none"
        />
      </ContextSheetGroup>
      <ContextSheetGroup label={here}>
        {listing?.parent ? (
          <ContextSheetRow
            icon={<FolderUp {...icon} />}
            label={t('session.menu.parentFolder')}
            onPress={() => void move.browse(listing.parent ?? '')}
          />
        ) : null}
        <ContextSheetRow
          icon={<House {...icon} />}
          label={t('session.menu.homeFolder')}
          onPress={() => void move.browse('~')}
        />
        {listing?.drives.map((path) => (
          <ContextSheetRow key={path} icon={<Folder {...icon} />} label={path} onPress={() => void move.browse(path)} />
        ))}
        {folders.map(({ name, path }) => (
          <ContextSheetRow
            key={path}
            icon={<Folder {...icon} />}
            label={name}
            trailing="chevron"
            onPress={() => void move.browse(path)}
            testID="home.moveProject.folder"
          />
        ))}
      </ContextSheetGroup>
      {isReading ? <RemoteListSyncingPlaceholder /> : null}
      {listing && !isReading && folders.length === 0 ? <ContextSheetNote text={t('session.menu.noFolders')} /> : null}
    </CompanionSheet>
  )
}

interface MoveInput extends Omit<MoveSheetProps, 'onClosed'> {
  onMoved(): void
}

/**
 * Joins browsing and moving for one session. Its listing and reading state come from the browser;
 * the busy flag and the move's error are its own.
 */
function useProjectMove({ session, preferredDeviceId, owner, onMoved }: MoveInput) {
  const { t } = useTranslation()
  const { invoke } = useDeviceLinkOperations()
  const [isMoving, setMoving] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const isOpen = useRef(true)
  // The ref keeps the first result, so later renders cannot send the move elsewhere. Calls go to
  // rpcDeviceId, while store changes go to shardId.
  const target = useRef(resolveSessionWriteDevices(session.id, session, preferredDeviceId)).current
  // The project folder wins over the working folder. With neither this is empty, and the browser
  // then asks for '~'.
  const folder = readText(session.projectDir) ?? readText(session.workingDir) ?? ''
  const isCurrent = useCallback(() => isOpen.current && isMobileAuthOwnerCurrent(owner), [owner])
  // Without a target the id is empty, and browsing does nothing.
  const { listing, isReading, error: readError, browse } = useFolderBrowser(target?.rpcDeviceId ?? '')

  // biome-ignore lint/correctness/useExhaustiveDependencies: begins once, where the task is now
  useEffect(() => {
    // Set here and not only in the ref's initial value, because React may run the cleanup and then
    // this effect again.
    isOpen.current = true
    // The browser's own reset effect was declared earlier and so runs first; it cannot wipe the
    // reading state begun here. A start folder that cannot be read gives way to '~'.
    void browse(folder, true)
    return () => {
      isOpen.current = false
    }
  }, [])

  const choose = async (workingDir: string | null) => {
    // Null means no folder and is let through even when the session has none; a path equal to the
    // present folder does nothing.
    if (!target || isMoving || !isCurrent() || (workingDir !== null && workingDir === folder)) return
    // The run status is read from the store at the moment of the tap, since the session passed in
    // may be older.
    if (store.getSessionRunStatus(session.id).isRunning) return setError(t('session.menu.moveRunning'))
    const preSend = () => {
      if (!isCurrent()) throw new Error('PROJECT_MOVE_CLOSED')
    }
    setMoving(true)
    setError(null)
    try {
      const request = { action: 'move-project', sessionId: session.id, workingDir }
      const answer = await invoke(target.rpcDeviceId, 'tamber:task-copy', [request], { preSend })
      // The same check runs once more after the answer, so a sheet closed meanwhile neither
      // patches the store nor reports success.
      preSend()
      const moved = asRecord(asRecord(answer)?.projectMove)
      const isKnownKind = moved?.workspaceKind === 'project' || moved?.workspaceKind === 'dialogue'
      // An answer must name this session and a known kind before anything local changes; otherwise
      // it counts as unsupported.
      if (moved?.sessionId !== session.id || !isKnownKind) throw new Error('MIGRATION_UNSUPPORTED')
      // The folder comes from the computer's answer, not from the request. Clearing projectDir
      // matters because it is read before workingDir above.
      const patch = { workingDir: readText(moved.workingDir), workspaceKind: moved.workspaceKind, projectDir: null }
      store.applySessionPatch(target.shardId, session.id, patch)
      onMoved()
    } catch (failure) {
      if (isCurrent()) setError(humanizeRemoteError(failure))
    } finally {
      // Asked for after failures too, and after the sheet has closed: a failed call does not prove
      // that the computer left the session in place.
      store.requestReseed(target.shardId)
      setMoving(false)
    }
  }
  // A failed move is shown before a failed read.
  return { listing, isReading, isMoving, error: error ?? readError, folder, browse, choose }
}
