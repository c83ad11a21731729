/*
 * Shows the settings of a group kept on one computer in a single sheet with two views: the group
 * itself, and the bots that can be added to it. Name, members and organizer are all saved with the
 * `update` action, each sending only its own field, while deleting has its own action and asks
 * first. Two states steer the sheet, the unsaved name and whether bots are being added, and both
 * are cleared once it has closed. `Member` and `Teammates` only report what was pressed; the
 * requests are made by the sheet.
 */
import { Ellipsis, EyeOff, Plus, Trash2, UserRound } from 'lucide-react-native'
import { useState } from 'react'
import type { BotGroupChatData, BotGroupMember } from 'tamber-shared/bot-groups/chat-data'
import { BOT_GROUP_MAX_MEMBERS, BOT_GROUP_MIN_MEMBERS, BOT_GROUP_NAME_MAX_CHARS } from 'tamber-shared/remote-resources'
import { useTranslation } from '@/i18n/use-translation'
import type { UnknownRecord } from '@/lib/read-record'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import {
  ContextSheetFooterButton,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { useHostTeammates } from '../create/group-candidates'
import { BOT_GROUP_ROW_AVATAR_SIZE } from '../faces/bot-group-avatar'
import { BotGroupMenu } from '../menu/bot-group-menu'
import { BotGroupOrganizerTag } from '../plans/timeline-pieces'
import { isActiveBotGroupMember } from '../records/membership'
import { RemoteCompanionAvatar } from '../teammates/remote-companion-avatar'
import { Row } from './chat-group-settings-sheet'
import { MemberRow } from './member-rows'
import { useSheetTexts } from './settings-pages'
import { useSheetActions } from './use-sheet-actions'

interface SheetProps {
  group: BotGroupChatData
  visible: boolean
  host: RemoteResourceTarget
  online: boolean
  act(action: string, input?: UnknownRecord): Promise<unknown>
  onClose(): void
  onClosed?: () => void
  onHide(): void
  /**
   * Called only after a confirmed deletion went through.
   */
  onDeleted(): void
  /**
   * Without it the row for the mask is left out.
   */
  onMask?: () => void
}

/** A group that lives on one computer: its name, its bots, and its end. */
export function ComputerGroupSettingsSheet(props: SheetProps) {
  const { group, visible, host, online, act, onClose } = props
  const { t } = useTranslation()
  const k = useSheetTexts()
  // Null means that the user has not typed: the field then shows `group.name` and follows it when
  // it changes. A string, even an empty one, is a draft and hides the group's name.
  const [name, setName] = useState<string | null>(null)
  const [isAdding, setAdding] = useState(false)
  const { busy, error, run, confirmed } = useSheetActions()
  // Keeps a second request from starting while one is under way. That matters for the members,
  // whose list is sent as a whole.
  const mayAct = online && !busy
  // A blank or unchanged name drops the draft without a request. For a group named 'Balcony', '
  // Balcony ' is dropped, while ' Roof ' is sent as 'Roof'. After a failure the draft stays, so
  // the user can try again.
  const saveName = async () => {
    const next = name?.trim()
    if (!next || next === group.name) return setName(null)
    if (await run(() => act('update', { name: next }), 'groupChat.settings.nameSaveFailed')) setName(null)
  }
  // Sends the complete list and not the change: adding c to a and b sends a, b, c, and removing a
  // from those sends b, c. Callers must therefore build it from the present `ids`, or they would
  // drop a bot or bring one back.
  const saveMembers = (botIds: readonly string[]) =>
    run(() => act('update', { botIds }), 'groupChat.settings.membersSaveFailed')
  const remove = () =>
    void confirmed(
      {
        title: t('groupChat.settings.deleteConfirmTitle', { name: group.name }),
        message: t('groupChat.settings.deleteNote'),
        confirmLabel: t('groupChat.settings.delete'),
      },
      () => act('delete', {}),
    ).then((isDone) => isDone && props.onDeleted())
  // People are listed and counted in the heading, but they are neither in the saved list nor
  // counted for the limits.
  const bots = group.members.filter(({ actorKind }) => actorKind !== 'human')
  // In the order of the group. Adding is disabled from `BOT_GROUP_MAX_MEMBERS` bots on, and
  // removing needs more than `BOT_GROUP_MIN_MEMBERS`, so that the group does not fall below the
  // minimum.
  const ids = bots.map(({ botId }) => botId)
  return (
    <ContextSheet
      visible={visible}
      title={isAdding ? k('inviteBots') : group.name}
      error={error ?? undefined}
      footer={
        name !== null && name.trim() !== group.name && !isAdding ? (
          <ContextSheetFooterButton
            busy={busy}
            disabled={!mayAct}
            label={t('devices.common.save')}
            onPress={() => void saveName()}
            testID="botGroup.settings.save"
          />
        ) : undefined
      }
      initialSnap="full"
      onBack={isAdding ? () => setAdding(false) : undefined}
      onClose={onClose}
      onClosed={() => {
        // An unsaved name is dropped here, so the next opening shows the name that the group has.
        setName(null)
        setAdding(false)
        props.onClosed?.()
      }}
      testID="botGroup.settings"
    >
      {isAdding ? (
        <Teammates
          {...{ host, visible }}
          without={ids}
          disabled={!mayAct || ids.length >= BOT_GROUP_MAX_MEMBERS}
          add={(id) => void saveMembers([...ids, id])}
        />
      ) : (
        <>
          <ContextSheetGroup label={k('name')}>
            <ContextSheetTextField
              accessibilityLabel={k('name')}
              disabled={!mayAct}
              maxLength={BOT_GROUP_NAME_MAX_CHARS}
              onChange={setName}
              testID="botGroup.settings.name"
              value={name ?? group.name}
            />
          </ContextSheetGroup>
          <ContextSheetGroup label={k('members', { count: group.members.length })}>
            {group.members.map((member) => (
              <Member
                key={member.botId}
                {...{ member, group, mayAct }}
                deviceId={host.deviceId}
                canRemove={ids.length > BOT_GROUP_MIN_MEMBERS}
                organize={() =>
                  void run(
                    () => act('update', { organizerBotId: member.botId }),
                    'groupChat.settings.organizerSaveFailed',
                  )
                }
                remove={() => void saveMembers(ids.filter((id) => id !== member.botId))}
              />
            ))}
          </ContextSheetGroup>
          <ContextSheetGroup>
            <Row
              icon={Plus}
              disabled={!mayAct}
              label={k('inviteBots')}
              onPress={() => setAdding(true)}
              testID="botGroup.settings.openInviteBots"
            />
            {props.onMask ? (
              <Row
                icon={UserRound}
                label={t('groupChat.mask.title')}
                dismissBeforePress
                onPress={props.onMask}
                testID="botGroup.settings.mask"
              />
            ) : null}
            {group.supportsListRemoval ? (
              <Row
                icon={EyeOff}
                disabled={!mayAct}
                label={t('groupChat.lifecycle.hide')}
                onPress={props.onHide}
                testID="botGroup.settings.hide"
              />
            ) : null}
            <Row
              destructive
              icon={Trash2}
              disabled={!mayAct}
              label={t('groupChat.settings.delete')}
              onPress={remove}
              testID="botGroup.settings.delete"
            />
          </ContextSheetGroup>
        </>
      )}
    </ContextSheet>
  )
}

interface MemberProps {
  member: BotGroupMember
  group: BotGroupChatData
  deviceId: string
  mayAct: boolean
  /**
   * At the minimum the option to remove stays in the menu, but disabled and with the reason below
   * it.
   */
  canRemove: boolean
  organize(): void
  remove(): void
}

/**
 * A person gets a plain row; a bot gets one that opens a menu with one or two options.
 */
function Member({ member, group, deviceId, mayAct, canRemove, organize, remove }: MemberProps) {
  const { colors } = useTheme()
  const { t } = useTranslation()
  const isOrganizer = member.botId === group.organizerBotId
  // A bot that is not active cannot be made the organizer but can still be removed. Its note says
  // 'paused' for that status and 'unavailable' for any other.
  const isActive = isActiveBotGroupMember(member)
  const row = {
    ...{ member, deviceId },
    note: isActive ? '' : t(`groupChat.memberStatus.${member.status === 'paused' ? 'paused' : 'unavailable'}`),
    tag: isOrganizer ? <BotGroupOrganizerTag /> : null,
  }
  // Stands after the hooks, which React needs to run in the same order in each render.
  if (member.actorKind === 'human') return <MemberRow {...row} />
  // Spread into the option to remove. It adds nothing while removing is allowed.
  const minimum = canRemove
    ? {}
    : { disabled: true, subtitle: t('groupChat.settings.minMembers', { min: BOT_GROUP_MIN_MEMBERS }) }
  // The menu's `onSelect` takes each id other than 'organizer' as a removal. A further option
  // needs its own branch there, or choosing it would remove the bot.
  const options = [
    ...(isActive && !isOrganizer ? [{ id: 'organizer', title: t('groupChat.settings.setOrganizer') }] : []),
    { id: 'remove', title: t('groupChat.settings.remove'), destructive: true, ...minimum },
  ]
  return (
    <BotGroupMenu
      title={member.name}
      accessibilityLabel={t('groupChat.settings.memberActions', { name: member.name })}
      disabled={!mayAct}
      sections={[{ id: 'member', options }]}
      onSelect={(id) => (id === 'organizer' ? organize() : remove())}
      testID={`botGroup.settings.memberMenu.${member.botId}`}
    >
      {(open) => (
        <MemberRow
          {...row}
          disabled={!mayAct}
          onPress={open}
          trailing={<Ellipsis size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />}
        />
      )}
    </BotGroupMenu>
  )
}

interface TeammatesProps {
  host: RemoteResourceTarget
  visible: boolean
  /**
   * The ids of the bots that are already in the group.
   */
  without: readonly string[]
  disabled: boolean
  add(botId: string): void
}

/**
 * Adding does not close the list, so several bots can be added one after another. Each goes from
 * it once the group's own data has it.
 */
function Teammates({ host, visible, without, disabled, add }: TeammatesProps) {
  const { language } = useTranslation()
  const k = useSheetTexts()
  const { rows, loading, failed } = useHostTeammates(host, visible)
  // When nothing is left and loading is over, one note says why. A failure goes first; then rows
  // that exist but are all filtered out mean that every bot is in the group, and no rows at all
  // mean that the host has none.
  const free = rows.filter(({ item }) => !without.includes(item.ref.id))
  return (
    <ContextSheetGroup>
      {free.length === 0 && !loading ? (
        <ContextSheetNote text={k(failed ? 'saveFailed' : rows.length > 0 ? 'inviteBotsAllIn' : 'noTeammates')} />
      ) : null}
      {free.map(({ item, key }) => {
        // Used for the row's label and for the avatar, so both carry the same name.
        const name = resolveRemoteText(item.display.title, language)
        return (
          <ContextSheetRow
            key={key}
            disabled={disabled}
            icon={
              <RemoteCompanionAvatar
                framed
                avatar={item.display.avatar}
                deviceId={host.deviceId}
                name={name}
                size={BOT_GROUP_ROW_AVATAR_SIZE}
              />
            }
            label={name}
            onPress={() => add(item.ref.id)}
            testID={`botGroup.settings.inviteBot.${item.ref.id}`}
            value={k('add')}
          />
        )
      })}
    </ContextSheetGroup>
  )
}
