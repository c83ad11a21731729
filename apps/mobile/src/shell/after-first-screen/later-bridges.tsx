import { ChatOutboxBridge } from '@/chat/outbox/chat-outbox-bridge'
import { PluginPromptReadsBridge } from '@/plugins/management/prompt-reads-bridge'
import { SharedTasksBridge } from '@/sessions/shared-tasks/list/shared-tasks-bridge'
import { TaskBadgeBridge } from '@/settings/notifications/badge/task-badge-bridge'
import { PushNotificationsBridge } from '@/settings/notifications/push-notifications-bridge'
import { UpdatesBridge } from '@/settings/updates/updates-bridge'
import { IncomingShareBridge } from '@/share/incoming-shares-bridge'
import { AgentActivityBridge } from '@/widgets/activity/agent-activity-bridge'
import { UsageWidgetBridge } from '@/widgets/usage/usage-widget-bridge'

export default function LaterBridges() {
  return (
    <>
      <PluginPromptReadsBridge />
      <PushNotificationsBridge />
      <TaskBadgeBridge />
      <SharedTasksBridge />
      <ChatOutboxBridge />
      <IncomingShareBridge />
      <UpdatesBridge />
      <UsageWidgetBridge />
      <AgentActivityBridge />
    </>
  )
}
