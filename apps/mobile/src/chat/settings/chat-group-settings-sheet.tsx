/*
 * Shows the settings of a chat-service group in one sheet, whose pages are the values of a single
 * `page` state. Texts being edited live in that state until the footer button sends them; the
 * other actions start from their own rows. Requests pass through `run` or `confirmed`, which also
 * supply the busy state and the error for the whole sheet; only the notification mode goes to
 * `act` directly. With `management` the group and its `act` come from there, and some rows appear
 * only then.
 */
import { Archive, Bot, EyeOff, Link2, LogOut, type LucideIcon, Trash2, UserRound } from 'lucide-react-native'
import { useState } from 'react'
import type { BotGroupChatData, BotGroupMember } from 'tamber-shared/bot-groups/chat-data'
import { useTranslation } from '@/i18n/use-translation'
import type { UnknownRecord } from '@/lib/read-record'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { useTheme } from '@/theme/theme-provider'
import { iconSize, iconStroke } from '@/theme/tokens'
import { ContextSheet } from '@/ui/context-sheet/context-sheet'
import {
  ContextSheetFooterButton,
  ContextSheetGroup,
  ContextSheetNote,
  ContextSheetRow,
} from '@/ui/context-sheet/context-sheet-rows'
import type { ChatInvitation } from '../client/group-operations'
import { useChatClient } from '../client/use-chat-client'
import { chatGroupMembership } from '../records/membership'
import { type AboutCopy, aboutUpdate, beginAboutCopy } from './about-copy'
import { InvitationPage } from './invitation-page'
import { MembersTab } from './member-rows'
import { GroupNotificationSettings } from './notification-settings'
import { pickGroupAvatar } from './pick-group-avatar'
import { About, CompanionPage, EditPage, InviteBotsPage, ProfilePage, useSheetTexts } from './settings-pages'
import type { GroupSettingsManagement } from './use-group-settings-management'
import { useSheetActions } from './use-sheet-actions'

/**
 * The page on show together with its draft. The text of `edit` and `profile` lives only here, so
 * going to another page drops it. `companion` holds just an id, and its member is looked up in
 * each render.
 */
type Page =
  | { kind: 'home' }
  | { kind: 'edit'; copy: AboutCopy }
  | { kind: 'profile'; nickname: string }
  | { kind: 'companion'; actorId: string }
  | { kind: 'bots' }
  | { kind: 'invitation'; invitation: ChatInvitation }

interface SheetProps {
  group: BotGroupChatData
  visible: boolean
  host: RemoteResourceTarget
  online: boolean
  /**
   * Used when there is no `management`, and for leaving and dissolving in either case.
   */
  act(action: string, input?: UnknownRecord): Promise<unknown>
  /** Given when the chat service is reached directly. */
  management?: GroupSettingsManagement
  /**
   * Without it the row for the mask is left out.
   */
  onMask?: () => void
  onClose(): void
  /**
   * Called after the sheet has gone back to its home page.
   */
  onClosed?: () => void
  onHide(): void
  /** The group is no longer the user's. */
  onLeft(): void
}

/**
 * One shared object, so setting it while the home page is on show is no change of state for React.
 */
const HOME: Page = { kind: 'home' }

/** What a group of the chat service is about, who is in it, and what the user may change. */
export function ChatGroupSettingsSheet(props: SheetProps) {
  const { visible, host, online, management, onClose, onHide, onLeft } = props
  const { t } = useTranslation()
  const k = useSheetTexts()
  const [page, setPage] = useState<Page>(HOME)
  // `run` and `confirmed` resolve to a truthy value when the request went through. That decides
  // below whether a page closes and whether `onLeft` is called.
  const { busy, error, notice, setNotice, run, confirmed } = useSheetActions()
  const { uploadAvatar } = useChatClient()
  // The managed group goes before the one in the props. Everything below must read this one, or
  // rights, revisions and names could come from two different states of the group.
  const group = management?.group ?? props.group
  const act = management?.act ?? props.act
  // Also decides how a bot is invited: by its `actorId` when direct, by its `botId` otherwise.
  const direct = management !== undefined
  // Being online and idle is needed in any case. The right to edit comes from `management` where
  // that is given, and from the manager role where it is not.
  const editable = online && !busy && (management?.editable ?? chatGroupMembership(group).manager)
  // Asks for no manager role, because it also guards what other members may do, such as leaving or
  // changing their own profile. Without `management` there is nothing more to wait for, so `ready`
  // counts as true.
  const isReady = online && !busy && (management?.ready ?? true)
  // Leaving and dissolving need more than these rights: the group must support them as well, and a
  // group with `dissolvedAt` can be neither dissolved nor archived again.
  const { self, owner, manager, canLeave } = chatGroupMembership(group)
  const home = () => setPage(HOME)

  // A refused save keeps the page open with the draft and marks it `failed`, which changes the
  // revision that the next save expects. Say the edit began at revision 4 and somebody else
  // changed the same topic at 5: the first save expects 4, and after its refusal the next one
  // expects 5 and goes over theirs.
  const saveAbout = async (copy: AboutCopy) => {
    const update = aboutUpdate(copy, group)
    // With nothing to send the page closes as if it had been saved.
    if (!update) return home()
    if (await run(() => act('update', update))) home()
    else setPage({ kind: 'edit', copy: { ...copy, failed: true } })
  }
  // An unchanged nickname sends nothing, and a missing one compares as empty. After a failure the
  // page stays open with the text that was typed.
  const saveNickname = async (nickname: string) => {
    if (nickname.trim() === (self?.nickname ?? '')) return home()
    if (await run(() => act('nickname', { actorId: self?.actorId, nickname }))) home()
  }
  // A reset sends null as the avatar. Otherwise the picked image is uploaded first, and what the
  // upload returns is sent. Picking nothing ends the action without a request.
  const changeAvatar = (reset: boolean) =>
    run(async () => {
      const picked = reset ? null : await pickGroupAvatar()
      if (!reset && !picked) return
      try {
        // On a reset `picked` is null and passes through as the avatar, so both cases share the
        // request below.
        const avatar = picked && (await uploadAvatar(picked))
        await act('avatar', { actorId: self?.actorId, avatar })
      } finally {
        // Runs after success and after a failed upload or update alike, so a picked image is
        // released in each case. A reset has none.
        await picked?.release()
      }
    })
  // The page opens only with an invitation in hand. Without `management` nothing is requested and
  // the sheet stays where it is.
  const inviteFriends = () =>
    run(async () => {
      const invitation = await management?.invite()
      if (invitation) setPage({ kind: 'invitation', invitation })
    })
  // Uses the same `invite` as above, here with the link that is to end. Only after success does
  // the sheet go home and show the notice; after a failure the invitation stays on show.
  const revoke = async (link: string) => {
    if (!(await run(async () => management?.invite(link)))) return
    home()
    setNotice(k('linkRevoked'))
  }
  const about = (member: BotGroupMember) => ({ name: member.name })
  // What the members tab calls. `access` only opens a page, `role` sends at once, and the other
  // two ask the user first.
  const members = {
    access: (actorId: string) => setPage({ kind: 'companion', actorId }),
    // A switch between two roles: an admin becomes a member, and whoever is not an admin becomes
    // one.
    role: (member: BotGroupMember) =>
      void run(() =>
        act('set-member-role', { actorId: member.actorId, role: member.role === 'admin' ? 'member' : 'admin' }),
      ),
    transfer: (member: BotGroupMember) =>
      void confirmed(
        { title: k('transferTitle', about(member)), message: k('transferNote'), confirmLabel: k('transfer') },
        () => act('transfer', { actorId: member.actorId }),
      ),
    remove: (member: BotGroupMember) =>
      void confirmed(
        {
          title: k('removeTitle', about(member)),
          message: k('removeNote'),
          confirmLabel: t('groupChat.settings.remove'),
        },
        () => act('remove-member', { actorId: member.actorId, botId: member.botId }),
      ),
  }
  // Has an entry for each kind of `Page`. A new kind needs a title here, as the sheet looks it up
  // by `page.kind`.
  const titles = {
    ...{ home: group.name, edit: k('editTitle'), profile: k('profile'), companion: k('accessMenu') },
    ...{ bots: k('inviteBots'), invitation: k('inviteTitle') },
  }
  // Looked up by id in each render, so the page shows the member's present access and sends the
  // present `accessRevision`. It is false on the other pages and undefined once the member is
  // gone; no companion page is drawn then.
  const companion = page.kind === 'companion' && group.members.find(({ actorId }) => actorId === page.actorId)
  // Only the two pages with a draft can be saved. On the others this is null, and the footer is
  // left out.
  const save =
    page.kind === 'edit'
      ? () => saveAbout(page.copy)
      : page.kind === 'profile'
        ? () => saveNickname(page.nickname)
        : null
  return (
    <ContextSheet
      visible={visible}
      title={titles[page.kind]}
      error={error ?? undefined}
      footer={
        save ? (
          <ContextSheetFooterButton
            busy={busy}
            disabled={!isReady}
            label={t('devices.common.save')}
            onPress={() => void save()}
            testID="botGroup.settings.save"
          />
        ) : undefined
      }
      initialSnap="full"
      onBack={page.kind === 'home' ? undefined : home}
      onClose={onClose}
      onClosed={() => {
        // Reset here and not in `onClose`, so the page and its draft stay until the sheet reports
        // that it has closed. The next opening then starts at home.
        home()
        props.onClosed?.()
      }}
      testID="botGroup.settings"
    >
      {notice ? <ContextSheetNote text={notice} /> : null}
      {page.kind === 'home' ? (
        <>
          {management?.reason === 'unavailable' ? (
            <ContextSheetNote text={t('groupChat.errors.serviceUnavailable')} />
          ) : null}
          <About
            group={group}
            canEdit={editable}
            onEdit={() => setPage({ kind: 'edit', copy: beginAboutCopy(group) })}
          />
          {group.supportsNotificationSettings ? (
            <GroupNotificationSettings
              mode={group.notificationMode ?? 'all'}
              disabled={!isReady || group.archived === true}
              save={(mode) => act('notifications', { mode })}
            />
          ) : null}
          <ContextSheetGroup>
            {self?.actorId && direct ? (
              <Row
                icon={UserRound}
                disabled={!isReady}
                label={k('profile')}
                onPress={() => setPage({ kind: 'profile', nickname: self.nickname ?? '' })}
                testID="botGroup.settings.profile"
              />
            ) : null}
            {props.onMask ? (
              <Row
                icon={UserRound}
                label={t('groupChat.mask.title')}
                dismissBeforePress
                onPress={props.onMask}
                testID="botGroup.settings.mask"
              />
            ) : null}
          </ContextSheetGroup>
          <ContextSheetGroup label={k('join')}>
            {direct && manager ? (
              <Row
                icon={Link2}
                busy={busy}
                disabled={!editable}
                label={k('inviteFriends')}
                onPress={() => void inviteFriends()}
                testID="botGroup.settings.inviteFriends"
              />
            ) : null}
            <Row
              icon={Bot}
              disabled={!isReady || group.archived === true}
              label={k('inviteBots')}
              onPress={() => setPage({ kind: 'bots' })}
              testID="botGroup.settings.openInviteBots"
            />
          </ContextSheetGroup>
          <MembersTab {...{ group, owner, manager, direct, ...members }} busy={!isReady} deviceId={host.deviceId} />
          <ContextSheetGroup label={k('leaving')}>
            {group.supportsListRemoval ? (
              <Row
                icon={EyeOff}
                label={t('groupChat.lifecycle.hide')}
                onPress={onHide}
                testID="botGroup.settings.hide"
              />
            ) : null}
            {canLeave && group.supportsGroupLeave ? (
              <Row
                destructive
                icon={LogOut}
                disabled={!isReady}
                label={t('groupChat.lifecycle.leave')}
                onPress={() =>
                  void confirmed(
                    {
                      title: t('groupChat.lifecycle.leave'),
                      message: t('groupChat.lifecycle.leaveNote'),
                      confirmLabel: t('groupChat.lifecycle.leave'),
                    },
                    () => props.act('leave'),
                  ).then((isDone) => isDone && onLeft())
                }
                testID="botGroup.settings.leave"
              />
            ) : null}
            {direct && manager && !group.dissolvedAt ? (
              <Row
                icon={Archive}
                disabled={!isReady}
                label={t(`groupChat.lifecycle.${group.archived ? 'unarchive' : 'archive'}`)}
                onPress={() => void run(() => act('archive', { archived: !group.archived }))}
                testID="botGroup.settings.archive"
              />
            ) : null}
            {owner && group.supportsDissolve && !group.dissolvedAt ? (
              <Row
                destructive
                icon={Trash2}
                disabled={!isReady}
                label={t('groupChat.lifecycle.dissolve')}
                onPress={() =>
                  void confirmed(
                    {
                      title: t('groupChat.lifecycle.dissolve'),
                      message: t('groupChat.lifecycle.dissolveNote'),
                      confirmLabel: t('groupChat.lifecycle.dissolve'),
                    },
                    () => props.act('dissolve', { expectedRevision: group.revision }),
                  )
                }
                testID="botGroup.settings.dissolve"
              />
            ) : null}
          </ContextSheetGroup>
        </>
      ) : null}
      {page.kind === 'edit' ? (
        <EditPage
          copy={page.copy}
          editable={!busy}
          onChange={(change) => setPage({ kind: 'edit', copy: { ...page.copy, ...change } })}
        />
      ) : null}
      {page.kind === 'profile' && self ? (
        <ProfilePage
          me={self}
          nickname={page.nickname}
          onNickname={(nickname) => setPage({ kind: 'profile', nickname })}
          editable={isReady}
          canChangeAvatar={group.supportsMemberAvatar === true}
          changeAvatar={(reset) => void changeAvatar(reset)}
        />
      ) : null}
      {companion ? (
        <CompanionPage
          member={companion}
          editable={isReady}
          choose={(access) =>
            void run(() =>
              act('bot-access', { actorId: companion.actorId, access, expectedRevision: companion.accessRevision }),
            )
          }
        />
      ) : null}
      {page.kind === 'bots' ? (
        <InviteBotsPage
          {...{ group, host, direct }}
          visible={visible}
          disabled={!isReady}
          add={(id) => void run(() => act('add-member', direct ? { actorId: id } : { botId: id }))}
        />
      ) : null}
      {page.kind === 'invitation' ? (
        <InvitationPage invitation={page.invitation} busy={busy} revoke={() => void revoke(page.invitation.link)} />
      ) : null}
    </ContextSheet>
  )
}

/**
 * The icon is given as a component and not as an element, so that `Row` can set its size, stroke
 * and color.
 */
interface RowProps {
  icon: LucideIcon
  label: string
  onPress(): void
  busy?: boolean
  disabled?: boolean
  /**
   * Colors the icon and takes away the chevron, which the other rows have.
   */
  destructive?: boolean
  /** Another sheet follows this one. */
  dismissBeforePress?: boolean
  testID: string
}

/**
 * Shared with the settings of a group on one computer. What is not about the icon goes on to
 * `ContextSheetRow` as it came, `dismissBeforePress` included.
 */
export function Row({ icon: Icon, destructive, ...row }: RowProps) {
  const { colors } = useTheme()
  const color = destructive ? colors.destructive : colors.textSecondary
  return (
    <ContextSheetRow
      {...row}
      destructive={destructive}
      icon={<Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={color} />}
      trailing={destructive ? undefined : 'chevron'}
    />
  )
}
