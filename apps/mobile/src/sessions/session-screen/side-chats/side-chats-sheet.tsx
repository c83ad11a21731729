/*
 * Renders the sheet that lists the side chats of a task, with buttons to go back to the task,
 * create another side chat or open a listed one. The sheet shows while the screen's shared `sheet`
 * store holds the kind 'side-chats', and its content is mounted only for that time, so state and
 * reads begin anew with each opening. useFamily reads the main task and its side chats over the
 * transport and yields null until everything has arrived; the list and both other buttons derive
 * from that one result. Navigation goes through useOpenSession, which also closes the sheet.
 */
import { useEffect, useState } from 'react'
import { View } from 'react-native'
import type { SessionRecord } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { spacing } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import { ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { ErrorNotice, ErrorNoticeAction } from '@/ui/notices/error-notice'
import { useSessionScreen } from '../session-screen-context'
import { isSideChat, mainTaskId } from './main-task'
import { useCreateSideChat } from './use-create-side-chat'
import { useOpenSession } from './use-open-session'

/** The conversations beside a task, and the way back to it. */
export function SideChatsSheet() {
  const { t } = useTranslation()
  const { sheet } = useSessionScreen()
  const visible = useStore(sheet, (open) => open?.kind === 'side-chats')
  return (
    <ContextSheet
      visible={visible}
      title={t('session.sideChat.listTitle')}
      onClose={() => sheet.set(null)}
      testID="session.sideChat.sheet"
    >
      {/* Every opening starts from nothing. */}
      {visible ? <SideChats /> : null}
    </ContextSheet>
  )
}

interface Family {
  /** Null unless it can be gone on with. */
  main: SessionRecord | null
  /**
   * Kept in the order the computer listed them, because the position gives each its number in the
   * label.
   */
  sideChats: SessionRecord[]
}

function SideChats() {
  const { t } = useTranslation()
  const screen = useSessionScreen()
  const { place, session } = screen
  const open = useOpenSession(screen)
  const create = useCreateSideChat(screen)
  // Counts the retries. It is an effect dependency in useFamily, so raising it reads the same task
  // again.
  const [attempt, setAttempt] = useState(0)
  const [creating, setCreating] = useState(false)
  // The value is also the last part of the translation key in the error notice, so a new kind of
  // failure needs a text of the same name.
  const [failed, setFailed] = useState<'loadFailed' | 'createFailed' | null>(null)
  const family = useFamily(attempt, () => setFailed('loadFailed'))
  // create() catches a failed request itself and resolves to null, which is why the result is
  // tested here instead of caught.
  const createOne = async () => {
    setCreating(true)
    setFailed(null)
    const created = await create()
    setCreating(false)
    if (created) open(created)
    else setFailed('createFailed')
  }
  // Whichever failure is shown, this reads the family again; it does not repeat a failed creation.
  const retry = () => {
    setFailed(null)
    setAttempt(attempt + 1)
  }
  // Null while loading, after a failed read and when the main task is not active. In all three
  // cases the create button is disabled and the way back is hidden.
  const main = family?.main ?? null
  return (
    <View style={{ gap: spacing.sm }}>
      <ContextSheetNote text={t('session.sideChat.description')} />
      {failed ? (
        <ErrorNotice
          message={t(`session.sideChat.${failed}`)}
          actions={<ErrorNoticeAction primary label={t('session.screen.retry')} onPress={retry} />}
        />
      ) : null}
      {family || failed ? null : <RemoteListSyncingPlaceholder />}
      {isSideChat(session) && main ? (
        <MainWindowActionButton
          numberOfLines={0}
          action={{
            label: t('session.sideChat.returnMain'),
            onPress: () => open(main),
            testID: 'session.sideChat.parent',
          }}
        />
      ) : null}
      <MainWindowActionButton
        numberOfLines={0}
        action={{
          ...{ label: t('session.sideChat.create'), tone: 'primary', testID: 'session.sideChat.create' },
          ...{ busy: creating, disabled: !main, onPress: () => void createOne() },
        }}
      />
      {family?.sideChats.map((sideChat, at) => {
        // The conversation already on screen stays in the list, but its button is disabled.
        const isCurrent = sideChat.id === place.sessionId
        // Parts that do not apply are falsy and are dropped before joining. The second entry,
        // archived and not on screen, gets the item text with index 2, a separator and the
        // archived text.
        const label = [
          t('session.sideChat.item', { index: at + 1 }),
          sideChat.status === 'archived' && t('session.menu.chipArchived'),
          isCurrent && t('session.sideChat.current'),
        ]
        return (
          <MainWindowActionButton
            key={sideChat.id}
            numberOfLines={0}
            action={{
              ...{ label: label.filter(Boolean).join(' · '), testID: `session.sideChat.open.${sideChat.id}` },
              ...{ disabled: isCurrent || creating, onPress: () => open(sideChat) },
            }}
          />
        )
      })}
      {family?.sideChats.length === 0 && !failed ? <ContextSheetNote text={t('session.sideChat.empty')} /> : null}
    </View>
  )
}

function useFamily(attempt: number, onFailure: () => void): Family | null {
  const { session, transport } = useSessionScreen()
  const mainId = mainTaskId(session)
  const [family, setFamily] = useState<Family | null>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt reads again
  useEffect(() => {
    if (!mainId) return
    // The cleanup clears this flag, so a read for an earlier task or attempt, or one that ends
    // after the sheet has closed, neither sets the family nor reports a failure.
    let isCurrent = true
    // Dropping the old result brings the loading placeholder back during a retry.
    setFamily(null)
    const read = async (): Promise<Family> => {
      // The task and the list do not depend on each other and are read in parallel; the records
      // need the listed ids and follow. One rejected read fails the whole family.
      const [main, listed] = await Promise.all([transport.getSession(mainId), transport.listSideChats(mainId)])
      const records = await Promise.all(listed.map(({ id }) => transport.getSession(id)))
      // Tested on the freshly read records and not on the list entries, so a chat that is neither
      // active nor archived by now is left out.
      const belongs = ({ status, parentSessionId, source }: SessionRecord) =>
        ['active', 'archived'].includes(String(status)) && source === 'side-chat' && parentSessionId === mainId
      // A main task that is not active becomes null, yet its side chats are still returned.
      return { main: main?.status === 'active' ? main : null, sideChats: records.filter(belongs) }
    }
    read().then(
      (found) => isCurrent && setFamily(found),
      () => isCurrent && onFailure(),
    )
    return () => {
      isCurrent = false
    }
  }, [mainId, transport, attempt])
  return family
}
