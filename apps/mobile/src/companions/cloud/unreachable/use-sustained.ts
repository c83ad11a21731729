import { useDelayedConnectionNotice } from '@/ui/notices/connection-notice-delay'

/** So long a home may be silent before that is news. */
export const CLOUD_HOME_UNREACHABLE_AFTER_MS = 15_000

/** True once the condition has held without a break for so long. */
export const useSustained = (condition: boolean, delayMs = CLOUD_HOME_UNREACHABLE_AFTER_MS): boolean =>
  useDelayedConnectionNotice(condition, false, delayMs)
