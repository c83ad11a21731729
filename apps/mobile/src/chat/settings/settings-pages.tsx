/*
 * Holds the pages of the group settings sheet: the about card, the edit form, the user's profile
 * in the group, the access of one bot and the list of bots to invite. Text being edited lives in
 * the parent, and each change or choice goes back to it through a callback; the invitation page
 * keeps only its search text. That page does the most work, merging bots from the host and from
 * the cloud and leaving out those already in the group. Texts come from one shared hook, styles
 * from one shared function.
 */
import { useState } from 'react'
import { StyleSheet, View } from 'react-native'
import type { BotGroupChatData, BotGroupMember } from 'tamber-shared/bot-groups/chat-data'
import { BOT_GROUP_NAME_MAX_CHARS } from 'tamber-shared/remote-resources'
import { useTranslation } from '@/i18n/use-translation'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { ContextSheetGroup, ContextSheetNote, ContextSheetRow } from '@/ui/context-sheet/context-sheet-rows'
import { ContextSheetTextField } from '@/ui/context-sheet/context-sheet-text-field'
import { RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import { SearchField } from '@/ui/text/search-field'
import { Text } from '@/ui/text/text'
import { useCloudGroupCandidates, useHostTeammates } from '../create/group-candidates'
import { BOT_GROUP_MENTION_AVATAR_SIZE, BOT_GROUP_ROW_AVATAR_SIZE, BotGroupAvatar } from '../faces/bot-group-avatar'
import { identityOfMember } from '../faces/group-identities'
import { BotGroupMenu } from '../menu/bot-group-menu'
import { RemoteCompanionAvatar } from '../teammates/remote-companion-avatar'
import { chatMemberAvatar } from '../views/member-avatar'
import type { AboutCopy } from './about-copy'

const MAX_TOPIC = 250
const MAX_DESCRIPTION = 2_000
const MAX_NICKNAME = 40

/** The sheet's own texts. */
export function useSheetTexts() {
  // Adds the common prefix, so callers name only the last part of a key. Spreading missing values
  // gives an empty object.
  const { t } = useTranslation()
  return (key: string, values?: object) => t(`groupChat.groupSettings.${key}`, { ...values })
}

interface AboutProps {
  group: BotGroupChatData
  canEdit: boolean
  onEdit(): void
}

/** What the group is about. */
export function About({ group, canEdit, onEdit }: AboutProps) {
  const styles = useThemedStyles(createStyles)
  const k = useSheetTexts()
  // Trimmed first, so that text made of spaces alone counts as missing.
  const topic = group.topic?.trim()
  const description = group.description?.trim()
  const isEmpty = !topic && !description
  // Someone who cannot edit sees no empty card; someone who can gets it with a hint and a link to
  // add text.
  if (isEmpty && !canEdit) return null
  return (
    <View style={styles.about} testID="botGroup.settings.about">
      <View style={styles.line}>
        <Text accessibilityRole="header" style={styles.heading}>
          {k('about')}
        </Text>
        {canEdit ? (
          <Touchable hitSlop={12} onPress={onEdit} testID="botGroup.settings.editAbout">
            <Text style={styles.link}>{k(isEmpty ? 'add' : 'edit')}</Text>
          </Touchable>
        ) : null}
      </View>
      {isEmpty ? <Text style={styles.note}>{k('aboutEmpty')}</Text> : null}
      {topic ? (
        <Text selectable style={styles.text}>
          {topic}
        </Text>
      ) : null}
      {description ? (
        <Text selectable style={styles.note}>
          {description}
        </Text>
      ) : null}
    </View>
  )
}

interface EditProps {
  copy: AboutCopy
  editable: boolean
  /**
   * Each field reports only itself, for instance just the topic, and relies on the parent to merge
   * it into the copy.
   */
  onChange(change: Partial<AboutCopy>): void
}

/**
 * Fully controlled: without the parent passing the changed copy back, typing has no lasting
 * effect. Nothing is saved from here.
 */
export function EditPage({ copy, editable, onChange }: EditProps) {
  const k = useSheetTexts()
  return (
    <>
      <ContextSheetGroup label={k('name')}>
        <ContextSheetTextField
          accessibilityLabel={k('name')}
          disabled={!editable}
          maxLength={BOT_GROUP_NAME_MAX_CHARS}
          onChange={(name) => onChange({ name })}
          testID="botGroup.settings.name"
          value={copy.name}
        />
      </ContextSheetGroup>
      <ContextSheetGroup label={k('topic')} footer={k('topicHint')}>
        <ContextSheetTextField
          accessibilityLabel={k('topic')}
          disabled={!editable}
          maxLength={MAX_TOPIC}
          onChange={(topic) => onChange({ topic })}
          testID="botGroup.settings.topic"
          value={copy.topic}
        />
      </ContextSheetGroup>
      <ContextSheetGroup label={k('description')} footer={k('descriptionHint')}>
        <ContextSheetTextField
          multiline
          accessibilityLabel={k('description')}
          disabled={!editable}
          maxLength={MAX_DESCRIPTION}
          onChange={(description) => onChange({ description })}
          testID="botGroup.settings.description"
          value={copy.description}
        />
      </ContextSheetGroup>
    </>
  )
}

interface ProfileProps {
  me: BotGroupMember
  nickname: string
  onNickname(nickname: string): void
  editable: boolean
  canChangeAvatar: boolean
  /**
   * True asks for the group picture to be dropped, false for a new one to be picked.
   */
  changeAvatar(reset: boolean): void
}

/** How the user is called and looks in this group alone. */
export function ProfilePage({ me, nickname, onNickname, editable, canChangeAvatar, changeAvatar }: ProfileProps) {
  const styles = useThemedStyles(createStyles)
  const k = useSheetTexts()
  // Two conditions act on the avatar differently: without canChangeAvatar the menu is missing,
  // without editable it is there but locked. Resetting is offered only while a group picture is
  // set. The nickname's placeholder is the member's display name, or the plain name when there is
  // none.
  return (
    <>
      <View style={styles.portrait}>
        <BotGroupAvatar identity={identityOfMember(me)} size={72} />
        {canChangeAvatar ? (
          <BotGroupMenu
            title={k('changeAvatar')}
            disabled={!editable}
            sections={[
              {
                id: 'avatar',
                options: [
                  { id: 'pick', title: k('changeAvatar') },
                  ...(me.groupAvatar ? [{ id: 'reset', title: k('resetAvatar') }] : []),
                ],
              },
            ]}
            onSelect={(id) => changeAvatar(id === 'reset')}
            testID="botGroup.settings.avatar"
          >
            {(open) => (
              <Touchable disabled={!editable} hitSlop={12} onPress={open} testID="botGroup.settings.avatarButton">
                <Text style={styles.link}>{k('changeAvatar')}</Text>
              </Touchable>
            )}
          </BotGroupMenu>
        ) : null}
        <Text style={styles.note}>{k('groupAvatarHint')}</Text>
      </View>
      <ContextSheetGroup label={k('nickname')} footer={k('nicknameHint')}>
        <ContextSheetTextField
          accessibilityLabel={k('nickname')}
          disabled={!editable}
          maxLength={MAX_NICKNAME}
          onChange={onNickname}
          placeholder={me.displayName ?? me.name}
          testID="botGroup.settings.nickname"
          value={nickname}
        />
      </ContextSheetGroup>
    </>
  )
}

/**
 * The order of the rows. Each value is the end of a text key and is also what choose receives; it
 * must stay among the values accepted for the 'bot-access' action.
 */
const LEVELS = ['none', 'chat', 'tools']

interface CompanionProps {
  member: BotGroupMember
  editable: boolean
  choose(level: string): void
}

/** How far one of the user's bots may go in this group. */
export function CompanionPage({ member, editable, choose }: CompanionProps) {
  const styles = useThemedStyles(createStyles)
  const k = useSheetTexts()
  const { name } = member
  // An access that is not set is shown as 'chat', the same default the member list uses.
  const current = member.guestAccess ?? 'chat'
  // A change of access is refused unless it comes with a revision, so without a known one the rows
  // are locked instead of failing on press.
  const isOff = !editable || member.accessRevision === undefined
  // The rows work like radio buttons: pressing the chosen one calls nothing, so no needless change
  // is sent.
  return (
    <>
      <View style={styles.portrait}>
        <BotGroupAvatar identity={identityOfMember(member)} size={BOT_GROUP_MENTION_AVATAR_SIZE} />
        <Text style={styles.text}>{name}</Text>
        <Text style={styles.note}>{k('yourTeammate')}</Text>
      </View>
      <View testID="botGroup.settings.access">
        <ContextSheetGroup label={k('accessQuestion', { name })} footer={k(`accessHint.${current}`, { name })}>
          {LEVELS.map((level) => (
            <ContextSheetRow
              key={level}
              disabled={isOff}
              label={k(`access.${level}`)}
              onPress={() => level !== current && choose(level)}
              testID={`botGroup.settings.access.${level}`}
              chosen={level === current}
            />
          ))}
        </ContextSheetGroup>
      </View>
    </>
  )
}

interface InviteBotsProps {
  group: BotGroupChatData
  host: RemoteResourceTarget
  direct: boolean
  visible: boolean
  disabled: boolean
  /**
   * Receives the cloud's actor id in a direct group and the bot's external or host id otherwise.
   */
  add(id: string, name: string): void
}
/**
 * The common shape of both sources. Those from the host carry a display and no actor id, those
 * from the cloud the reverse. The id is what is passed to add, while the actor id serves only to
 * recognise members.
 */
interface Candidate {
  id: string
  actorId?: string
  name: string
  avatar: ReturnType<typeof chatMemberAvatar>
  display?: object
}

/** The bots that could join. */
export function InviteBotsPage({ group, host, direct, visible, disabled, add }: InviteBotsProps) {
  const styles = useThemedStyles(createStyles)
  const { language } = useTranslation()
  const k = useSheetTexts()
  const [search, setSearch] = useState('')
  const query = search.trim()
  const cloud = useCloudGroupCandidates(visible)
  // A direct group takes its candidates from the cloud alone, so the host gets no target and is
  // not asked. The hook itself is still called each time, as hooks must be.
  const teammates = useHostTeammates(direct ? undefined : host, visible && !direct, search)
  // The avatar is left blank because these rows are drawn from their display.
  const fromHost = teammates.rows.map(
    ({ item }): Candidate => ({
      id: item.ref.id,
      name: resolveRemoteText(item.display.title, language),
      avatar: { avatar: '', avatarUrl: null },
      display: item.display.avatar,
    }),
  )
  // Outside a direct group the host's own list speaks for its bots, and the cloud adds only those
  // at home on another device. With host 'A', a bot whose home is 'B' is added unless the host
  // already lists its id; one at home on 'A', or with no known home, is left out.
  const isElsewhere = (externalId: string, home: string | null) =>
    externalId !== '' && home !== null && home !== host.deviceId && !fromHost.some(({ id }) => id === externalId)
  const fromCloud = cloud.rows
    .filter((actor) => direct || isElsewhere(actor.externalId, actor.homeDeviceId))
    .map(
      ({ id, externalId, name, avatar }): Candidate => ({
        ...{ id: direct ? id : externalId, actorId: id, name, avatar: chatMemberAvatar(avatar) },
      }),
    )
  const all = [...fromHost, ...fromCloud]
  // Either id of the candidate may match either id of the member, because the two sources identify
  // bots differently. A candidate with id 'b1' and actor id 'a1' is recognised by a member whose
  // actor id is 'a1', even if the bot ids differ. Empty ids are skipped, so two missing ones do
  // not count as a match.
  const isMember = ({ id, actorId }: Candidate) =>
    group.members.some(({ botId, actorId: known }) =>
      [id, actorId].some((one) => one && (one === botId || one === known)),
    )
  // Kept apart from the searched list, so that the empty text can tell a search without hits from
  // a group that has everyone.
  const free = all.filter((candidate) => !isMember(candidate))
  const shown = free.filter(({ name }) => name.toLocaleLowerCase().includes(query.toLocaleLowerCase()))
  // True while either source is loading. The placeholder also requires that nothing is free yet,
  // so bots from the faster source appear without waiting for the slower one.
  const isLoading = cloud.loading || teammates.loading
  // The first case that fits wins: a failure of either source, then a search without hits, then
  // nobody left to add. With three bots found and all three in the group the text is
  // 'inviteBotsAllIn'; with none found at all it is 'noTeammates'.
  const emptyText =
    cloud.failed || teammates.failed
      ? k('saveFailed')
      : query && free.length > 0
        ? k('inviteBotsNoMatch', { query })
        : k(all.length > 0 ? 'inviteBotsAllIn' : 'noTeammates')
  // A row's icon prefers the display from the host, then an emoji from the cloud; with neither,
  // the spread yields an empty object and the image address and name are what remains to draw
  // from.
  return (
    <>
      <SearchField
        label={k('searchTeammates')}
        value={search}
        onChange={setSearch}
        style={styles.search}
        testID="botGroup.settings.inviteSearch"
      />
      {isLoading && free.length === 0 ? <RemoteListSyncingPlaceholder /> : null}
      {!isLoading && shown.length === 0 ? <ContextSheetNote text={emptyText} /> : null}
      <View testID="botGroup.settings.inviteBots">
        <ContextSheetGroup>
          {shown.map(({ id, name, avatar, display }) => (
            <ContextSheetRow
              key={id}
              disabled={disabled}
              icon={
                <RemoteCompanionAvatar
                  framed
                  avatar={{ ...(display ?? (avatar.avatar && { kind: 'emoji', value: avatar.avatar })) }}
                  imageUrl={avatar.avatarUrl}
                  deviceId={host.deviceId}
                  name={name}
                  size={BOT_GROUP_ROW_AVATAR_SIZE}
                />
              }
              label={name}
              onPress={() => add(id, name)}
              testID={`botGroup.settings.inviteBot.${id}`}
              value={k('add')}
            />
          ))}
        </ContextSheetGroup>
      </View>
      <View style={styles.end} />
    </>
  )
}

/**
 * Takes the palette so that colours follow the theme. The const assertion keeps values such as
 * 'row' as literals; widened to string they would no longer fit the style types.
 */
const createStyles = (colors: Palette) =>
  ({
    about: {
      gap: spacing.xs,
      marginTop: spacing.lg,
      padding: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
    },
    line: { flexDirection: 'row', justifyContent: 'space-between' },
    heading: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textTertiary },
    link: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.cta },
    text: { ...textStyles.body, color: colors.textPrimary },
    note: { ...textStyles.footnote, color: colors.textSecondary, textAlign: 'left' },
    portrait: { alignItems: 'center', gap: spacing.sm, paddingVertical: spacing.lg },
    search: { marginTop: spacing.lg },
    end: { height: spacing.md },
  }) as const
