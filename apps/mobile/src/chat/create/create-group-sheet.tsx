/*
 * Shows the sheet that collects a name and a choice of bots and has `ComputerGroupCreation` make
 * the group. The outer component does no more than key the form; the form holds the input, checks
 * it on submit and reports the new id before it closes. `isCreating` is shared by submitting and
 * closing, so neither starts while a creation runs.
 */
import { useMemo, useRef, useState } from 'react'
import { View } from 'react-native'
import { BOT_GROUP_MAX_MEMBERS, BOT_GROUP_MIN_MEMBERS, BOT_GROUP_NAME_MAX_CHARS } from 'tamber-shared/remote-resources'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useTranslation } from '@/i18n/use-translation'
import { useIsShown } from '@/lib/use-is-shown'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import {
  ContextSheetError,
  ContextSheetFooterButton,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { CompanionSheet } from '@/ui/sheets/companion-sheet'
import { confirmDiscard } from '@/ui/sheets/confirm-discard'
import { BOT_GROUP_ROW_AVATAR_SIZE } from '../faces/bot-group-avatar'
import { botGroupActionErrorText } from '../records/group-errors'
import { RemoteCompanionAvatar } from '../teammates/remote-companion-avatar'
import { ComputerGroupCreation } from './computer-group-creation'
import { useHostTeammates } from './group-candidates'

interface SheetProps {
  /**
   * Without a host there is no `creation`, and the submit button stays disabled.
   */
  host?: RemoteResourceTarget
  visible: boolean
  onClose(): void
  onClosed?(): void
  onCreated(groupId: string): void
}

/** Names a new group on a computer and chooses its bots. */
export function BotGroupCreateSheet(props: SheetProps) {
  const { accountGeneration } = useAuth()
  // A change of account or computer remounts the form. That clears the name, the chosen ids, which
  // belong to one computer, and the memory of an unfinished creation.
  return <Form key={`${accountGeneration}:${props.host?.deviceId ?? ''}`} {...props} />
}

function Form({ host, visible, onClose, onClosed, onCreated }: SheetProps) {
  const { t, language } = useTranslation()
  const { openLink, invoke } = useDeviceLinkOperations()
  const [name, setName] = useState('')
  // Set on submit, not while typing, so an untouched field shows no error.
  const [isNameMissing, setNameMissing] = useState(false)
  const [botIds, setBotIds] = useState<readonly string[]>([])
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  // A ref beside `busy`, because it changes at once: a second tap before the next render is
  // already stopped by it.
  const isCreating = useRef(false)
  const isShown = useIsShown(visible)
  const teammates = useHostTeammates(host, visible)
  // Has to survive renders, since the object remembers a creation whose answer was lost. A new
  // host, link function or language starts one without that memory.
  const creation = useMemo(
    () => host && new ComputerGroupCreation({ host, openLink, invoke, locale: language }),
    [host, openLink, invoke, language],
  )
  const text = (key: string, values?: object) => t(`groupChat.create.${key}`, { ...values })

  const submit = async () => {
    // Trimmed here, so a name of spaces counts as empty and the group gets no blanks at its ends.
    const wanted = { name: name.trim(), botIds }
    if (isCreating.current || !creation) return
    // Runs before the check that returns, so the note appears for an empty name and goes away on
    // the next submit with a name.
    setNameMissing(!wanted.name)
    if (!wanted.name || botIds.length < BOT_GROUP_MIN_MEMBERS || botIds.length > BOT_GROUP_MAX_MEMBERS) return
    isCreating.current = true
    setBusy(true)
    setError(null)
    try {
      const id = await creation.create(wanted)
      // The sheet may have been hidden during the wait. The group then exists, but the user is not
      // taken to it and `onClose` is not called a second time.
      if (!isShown()) return
      onCreated(id)
      onClose()
    } catch (failure) {
      if (isShown()) setError(botGroupActionErrorText(t, failure, 'groupChat.create.failed'))
    } finally {
      // Also reached by the early return above, so the form can be used again after each outcome.
      isCreating.current = false
      setBusy(false)
    }
  }
  /** False: the sheet stays. */
  const close = async () => {
    if (isCreating.current) return false
    // Looks at the untrimmed name, so even typed spaces lead to the question; an untouched form
    // closes without one.
    if (name || botIds.length > 0) {
      const isSure = await confirmDiscard(t)
      // Checked again because a creation may have started while the question was open.
      if (!isSure || isCreating.current) return false
    }
    onClose()
    return true
  }
  // Works on the latest ids, not on those of this render, so two quick taps both count. A new id
  // goes to the end.
  const toggle = (id: string) => setBotIds((ids) => (ids.includes(id) ? ids.filter((one) => one !== id) : [...ids, id]))
  // At the limit the rows not chosen are disabled, while chosen ones still respond, so that a
  // place can be freed.
  const isFull = botIds.length >= BOT_GROUP_MAX_MEMBERS
  return (
    <CompanionSheet
      visible={visible}
      title={text('title')}
      onClose={close}
      onClosed={onClosed}
      initialSnap="full"
      preventDismiss={busy}
      footer={
        <ContextSheetFooterButton
          label={text('submit')}
          busy={busy}
          disabled={!host || botIds.length < BOT_GROUP_MIN_MEMBERS}
          onPress={() => void submit()}
          testID="botGroup.create.submit"
        />
      }
      testID="botGroup.create"
    >
      <ContextSheetGroup
        label={text('name')}
        footer={isNameMissing ? text('nameMissing') : undefined}
        footerTone="error"
        footerTestID="botGroup.create.nameMissing"
      >
        <ContextSheetTextField
          accessibilityLabel={text('name')}
          disabled={busy}
          maxLength={BOT_GROUP_NAME_MAX_CHARS}
          onChange={setName}
          placeholder={text('namePlaceholder')}
          testID="botGroup.create.name"
          value={name}
        />
      </ContextSheetGroup>
      {error ? <ContextSheetError text={error} /> : null}
      <View testID="botGroup.create.bots">
        <ContextSheetGroup
          label={text('bots', { name: host?.deviceName ?? '' })}
          footer={text('botsHint', { min: BOT_GROUP_MIN_MEMBERS, max: BOT_GROUP_MAX_MEMBERS })}
        >
          {teammates.rows.map(({ item, key }) => {
            const { id } = item.ref
            const title = resolveRemoteText(item.display.title, language)
            const isChosen = botIds.includes(id)
            return (
              <ContextSheetRow
                key={key}
                disabled={busy || (isFull && !isChosen)}
                icon={
                  <RemoteCompanionAvatar
                    framed
                    avatar={item.display.avatar}
                    deviceId={host?.deviceId}
                    name={title}
                    size={BOT_GROUP_ROW_AVATAR_SIZE}
                  />
                }
                label={title}
                onPress={() => toggle(id)}
                testID={`botGroup.create.bot.${id}`}
                chosen={isChosen}
              />
            )
          })}
        </ContextSheetGroup>
      </View>
      {teammates.loading && teammates.rows.length === 0 ? <RemoteListSyncingPlaceholder /> : null}
      {!teammates.loading && teammates.rows.length === 0 ? (
        <ContextSheetNote text={text(teammates.failed ? 'botsFailed' : 'noBots')} />
      ) : null}
    </CompanionSheet>
  )
}
