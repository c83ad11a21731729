import { TaskBadgeBridge } from '@/settings/notifications/badge/task-badge-bridge'
import { PushNotificationsBridge } from '@/settings/notifications/push-notifications-bridge'
import { UpdatesBridge } from '@/settings/updates/updates-bridge'
import { AgentActivityBridge } from '@/widgets/activity/agent-activity-bridge'
import { UsageWidgetBridge } from '@/widgets/usage/usage-widget-bridge'

export default function LaterBridges() {
  return (
    <>
      <PushNotificationsBridge />
      <TaskBadgeBridge />
      <UpdatesBridge />
      <UsageWidgetBridge />
      <AgentActivityBridge />
    </>
  )
}
