/*
 * Mounts side by side the components that the start of the app does not wait for. They are loaded
 * through the dynamic import in after-first-screen.tsx, so a static import of this module from the
 * start code would pull them all back into it. A component added here first runs after the first
 * screen is shown, and must cope with whatever happened before that.
 */
import { ChatOutboxBridge } from '@/chat/outbox/chat-outbox-bridge'
import { CompanionMovesBridge } from '@/companions/cloud/move/companion-moves-bridge'
import { PeerFileTransport } from '@/device-link/file-peer/peer-file-transport'
import { IncomingShareBridge } from '@/incoming-shares/screen/incoming-shares-bridge'
import { PluginPromptReadsBridge } from '@/plugins/management/prompt-reads-bridge'
import { PrecreatedWorktreeRecoveryBridge } from '@/sessions/new-session/worktrees/worktree-recovery-bridge'
import { MobileOutboxBridge } from '@/sessions/outbox/mobile-outbox-bridge'
import { SharedTasksBridge } from '@/sessions/shared-tasks/list/shared-tasks-bridge'
import { TaskBadgeBridge } from '@/settings/notifications/badge/task-badge-bridge'
import { PushNotificationsBridge } from '@/settings/notifications/push-notifications-bridge'
import { UpdatesBridge } from '@/settings/updates/updates-bridge'
import { AgentActivityBridge } from '@/widgets/activity/agent-activity-bridge'
import { UsageWidgetBridge } from '@/widgets/usage/usage-widget-bridge'

/**
 * React.lazy reads the default export, so this must stay one.
 */
export default function LaterBridges() {
  return (
    <>
      <MobileOutboxBridge />
      <PrecreatedWorktreeRecoveryBridge />
      <PeerFileTransport />
      <PluginPromptReadsBridge />
      <PushNotificationsBridge />
      <TaskBadgeBridge />
      <SharedTasksBridge />
      <ChatOutboxBridge />
      <CompanionMovesBridge />
      <IncomingShareBridge />
      <UpdatesBridge />
      <UsageWidgetBridge />
      <AgentActivityBridge />
    </>
  )
}
