/*
 * Lists a group's members and offers a menu of actions for those the user may do something about.
 * For each member the tab works out the permitted options and a short note, then draws either a
 * plain row or a row that opens the menu. A chosen action is passed to the parent's callbacks;
 * nothing is changed here. Names can be searched once the group is large enough.
 */
import { Ellipsis } from 'lucide-react-native'
import { type ReactNode, useState } from 'react'
import { View } from 'react-native'
import type { BotGroupChatData, BotGroupMember } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetGroup, ContextSheetNote } from '@/ui/context-sheet/context-sheet-rows'
import { SearchField } from '@/ui/text/search-field'
import { Text } from '@/ui/text/text'
import { BOT_GROUP_ROW_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import { identityOfMember } from '../faces/group-identities'
import { BotGroupMenu, type BotGroupMenuOption } from '../menu/bot-group-menu'
import { isActiveBotGroupMember } from '../records/membership'

interface MemberRowProps {
  member: BotGroupMember
  deviceId: string
  note: string
  tag?: ReactNode
  trailing?: ReactNode
  onPress?: () => void
  disabled?: boolean
}

/** One member as lists of members show them. */
export function MemberRow({ member, deviceId, note, tag, trailing, onPress, disabled }: MemberRowProps) {
  const styles = useThemedStyles(createStyles)
  // Shared by the plain and the pressable row, so that both look alike. Only the avatar of an
  // inactive member is dimmed; the text keeps its full contrast.
  const content = (
    <>
      <View style={isActiveBotGroupMember(member) ? null : { opacity: 0.45 }}>
        <BotGroupAvatar identity={identityOfMember(member)} size={BOT_GROUP_ROW_AVATAR_SIZE} deviceId={deviceId} />
      </View>
      <View style={styles.texts}>
        <View style={styles.line}>
          <Text numberOfLines={1} style={styles.name}>
            {member.name}
          </Text>
          {tag}
        </View>
        {note ? (
          <Text numberOfLines={1} style={styles.note}>
            {note}
          </Text>
        ) : null}
      </View>
      {trailing}
    </>
  )
  // The row is read out as one element, such as 'Ann, Admin'. An empty note is filtered out so
  // that no comma trails after the name.
  const face = {
    accessibilityLabel: [member.name, note].filter(Boolean).join(', '),
    testID: `botGroup.settings.member.${member.botId}`,
  }
  // A disabled row stays a touchable even without a handler, and is thus announced as disabled;
  // only a row with neither is a plain view.
  if (!onPress && !disabled)
    return (
      <View accessible {...face} style={styles.row}>
        {content}
      </View>
    )
  return (
    <Touchable {...face} disabled={disabled} onPress={onPress} style={styles.row}>
      {content}
    </Touchable>
  )
}

interface MembersProps {
  group: BotGroupChatData
  owner: boolean
  manager: boolean
  /** Each change goes straight to the chat service. */
  direct: boolean
  busy: boolean
  deviceId: string
  /**
   * Takes the actor id alone, while the other callbacks receive the whole member.
   */
  access(actorId: string): void
  role(member: BotGroupMember): void
  transfer(member: BotGroupMember): void
  remove(member: BotGroupMember): void
}

/** From this many on they can be looked through. */
const SEARCHED_FROM = 8

/** Who is in the group, and what the user may do about each. */
export function MembersTab(props: MembersProps) {
  const { group, busy, deviceId } = props
  const { colors } = useTheme()
  const { t } = useTranslation()
  const k = (key: string, values?: object) => t(`groupChat.groupSettings.${key}`, { ...values })
  const [search, setSearch] = useState('')
  const query = search.trim()
  // Upper and lower case count as equal, so 'AN' finds 'Joanna'. A blank query is part of every
  // name and keeps the full list.
  const isFound = ({ name }: BotGroupMember) => name.toLocaleLowerCase().includes(query.toLocaleLowerCase())
  // Only the rows use the filtered list. The count in the heading and the decision to show the
  // search field use the full one, so the field does not vanish while the user types.
  const members = group.members.filter(isFound)
  return (
    <View testID="botGroup.settings.members">
      {group.members.length >= SEARCHED_FROM ? (
        <SearchField
          label={k('searchMembers')}
          value={search}
          onChange={setSearch}
          style={{ marginTop: spacing.lg }}
          testID="botGroup.settings.memberSearch"
        />
      ) : null}
      <ContextSheetGroup label={k('members', { count: group.members.length })}>
        {members.length === 0 ? <ContextSheetNote text={k('membersNoMatch', { query })} /> : null}
        {members.map((member) => {
          const options = memberOptions(member, props, t)
          const note = memberNote(member, t)
          const tag = member.isSelf ? <YouTag /> : null
          // A dissolved group keeps its list but loses the menus, whatever the options would
          // allow.
          if (options.length === 0 || group.dissolvedAt)
            return <MemberRow key={member.botId} {...{ member, deviceId, note, tag }} />
          // The keys must match the ids given out by memberOptions, since the chosen id is looked
          // up here; one without an entry does nothing. The option for access is offered only
          // where an actor id exists, so its fallback is there for the types.
          const act = {
            access: () => props.access(member.actorId ?? ''),
            role: () => props.role(member),
            transfer: () => props.transfer(member),
            remove: () => props.remove(member),
          }
          return (
            <BotGroupMenu
              key={member.botId}
              title={member.name}
              accessibilityLabel={t('groupChat.settings.memberActions', { name: member.name })}
              disabled={busy}
              sections={[{ id: 'member', options }]}
              onSelect={(id) => act[id as keyof typeof act]?.()}
              testID={`botGroup.settings.memberMenu.${member.botId}`}
            >
              {(open) => (
                <MemberRow
                  {...{ member, deviceId, note, tag }}
                  disabled={busy}
                  onPress={open}
                  trailing={
                    <Ellipsis size={iconSize.md} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
                  }
                />
              )}
            </BotGroupMenu>
          )
        })}
      </ContextSheetGroup>
    </View>
  )
}

function YouTag() {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return <Text style={styles.note}>{t('groupChat.groupSettings.you')}</Text>
}

/**
 * Taken from the hook's own type, so the helpers below can be handed the function. They run once
 * per member, where calling the hook itself would make the number of hook calls vary.
 */
type Translate = ReturnType<typeof useTranslation>['t']

/**
 * Members other than bots show their role, with 'member' when none is set. For a bot, being paused
 * hides everything else; otherwise its owner comes first and its access second, with 'chat'
 * standing in for an access that is not set.
 */
function memberNote(member: BotGroupMember, t: Translate): string {
  if (member.actorKind !== 'bot') return t(`groupChat.settings.roles.${member.role ?? 'member'}`)
  if (!isActiveBotGroupMember(member)) return t('groupChat.memberStatus.paused')
  const access = t(`groupChat.groupSettings.access.${member.guestAccess ?? 'chat'}`)
  return [member.ownerName || t('groupChat.groupSettings.teammateTag'), access].join(' · ')
}

function memberOptions(member: BotGroupMember, props: MembersProps, t: Translate): BotGroupMenuOption[] {
  const { group, owner, manager, direct } = props
  // Independent of the right to manage: a user without it can still set the access of a bot of
  // their own.
  const isOwnBot = member.actorKind === 'bot' && member.isOwned === true
  // Nobody manages themselves here, and a manager who is not the owner gets no options against the
  // owner. Such a manager may still change or remove another admin.
  const mayManage = manager && !member.isSelf && Boolean(member.actorId) && (owner || member.role !== 'owner')
  // Ownership can pass only to a person with an actor id who does not hold it yet, and only in a
  // direct group.
  const mayInherit =
    direct && owner && manager && member.actorKind === 'human' && Boolean(member.actorId) && member.role !== 'owner'
  const isAdmin = member.role === 'admin'
  // The order here is the order in the menu. Outside a direct group the one option that can remain
  // is removal, and that only if the group supports it. An empty result makes the tab draw a plain
  // row.
  return [
    ...(isOwnBot && member.actorId && direct ? [{ id: 'access', title: t('groupChat.groupSettings.accessMenu') }] : []),
    ...(mayManage && direct
      ? [{ id: 'role', title: t(`groupChat.settings.${isAdmin ? 'removeAdmin' : 'makeAdmin'}`) }]
      : []),
    ...(mayInherit ? [{ id: 'transfer', title: t('groupChat.groupSettings.transfer') }] : []),
    ...(mayManage && (direct || group.supportsMemberRemoval)
      ? [{ id: 'remove', title: t('groupChat.settings.remove'), destructive: true }]
      : []),
  ]
}

const createStyles = (colors: Palette) =>
  ({
    row: { minHeight: 56, flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingVertical: spacing.sm },
    texts: { flex: 1, minWidth: 0 },
    line: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm },
    name: { ...textStyles.body, flexShrink: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    note: { ...textStyles.footnote, color: colors.textSecondary },
  }) as const
