/*
 * Chooses the settings sheet by how the open group is reached and connects it to the group screen.
 * A chat with a server gets the chat sheet together with direct management, a server-backed group
 * without one gets the same sheet without management, and the rest get the computer's sheet. In
 * each case the group and chat come from the screen's context, and leaving or hiding is handed
 * back to the caller.
 */
import type { BotGroupChatData } from 'tamber-shared/bot-groups/chat-data'
import { useGroup, useGroupChat, useGroupScreen } from '../group-screen/group-screen-context'
import type { BotGroupChat } from '../server-group/bot-group-chat'
import { ChatGroupSettingsSheet } from './chat-group-settings-sheet'
import { ComputerGroupSettingsSheet } from './computer-group-settings-sheet'
import { useBotGroupSettingsManagement } from './use-group-settings-management'

interface SheetsProps {
  visible: boolean
  onClose(): void
  onHide(): Promise<void>
  leaveScreen(): void
  onMask(): void
}

/** The settings of the group that is open, wherever it lives. */
export function GroupSheets(props: SheetsProps) {
  const group = useGroup((data) => data)
  const chat = useGroupChat((state) => state)
  // The server is tested first, so it wins even when the group is also server-backed. Separate
  // components keep the management hook out of the two other cases without calling a hook
  // conditionally.
  if (chat.server) return <DirectGroupSettings {...props} group={group} chat={chat} />
  return group.serverBacked ? (
    <RelayedGroupSettings {...props} group={group} chat={chat} />
  ) : (
    <HostedGroupSettings {...props} group={group} chat={chat} />
  )
}

type OpenProps = SheetsProps & { group: BotGroupChatData; chat: BotGroupChat }

function useHost() {
  const { deviceId, deviceName } = useGroupScreen().place
  return { deviceId, deviceName }
}

function DirectGroupSettings({ group, chat, visible, onClose, onHide, leaveScreen, onMask }: OpenProps) {
  const management = useBotGroupSettingsManagement(group, visible)
  // The chat is reloaded only after the change has succeeded; a rejection skips the reload and
  // goes on to the sheet. The reload is not awaited.
  const act: typeof management.act = async (action, input) => {
    const reply = await management.act(action, input)
    chat.reload()
    return reply
  }
  return (
    <ChatGroupSettingsSheet
      {...{ group, visible, onClose }}
      act={chat.act}
      host={useHost()}
      management={{ ...management, act }}
      online={chat.online}
      onHide={() => void onHide()}
      onLeft={leaveScreen}
      onMask={group.supportsPersonalMask ? onMask : undefined}
    />
  )
}

/** Kept by the chat service, reached through a computer. */
function RelayedGroupSettings({ group, chat, visible, onClose, onHide, leaveScreen, onMask }: OpenProps) {
  return (
    <ChatGroupSettingsSheet
      {...{ group, visible, onClose }}
      act={chat.act}
      host={useHost()}
      online={chat.online}
      onHide={() => void onHide()}
      onLeft={leaveScreen}
      onMask={group.supportsPersonalMask ? onMask : undefined}
    />
  )
}

/**
 * Here the screen is left when the group is deleted; the chat sheets leave it through onLeft.
 */
function HostedGroupSettings({ group, chat, visible, onClose, onHide, leaveScreen, onMask }: OpenProps) {
  return (
    <ComputerGroupSettingsSheet
      {...{ group, visible, onClose }}
      act={chat.act}
      host={useHost()}
      online={chat.online}
      onHide={() => void onHide()}
      onDeleted={leaveScreen}
      onMask={group.supportsPersonalMask ? onMask : undefined}
    />
  )
}
