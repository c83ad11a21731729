import type { MobileScheduleInput } from './schedule-input'
import { normalizeScheduleList } from './schedule-records'

/** A new automation has no name of its own until its computer gives it one: after a lost answer, only its words tell. */
export const isScheduleListed = (list: unknown, { name, prompt, cronExpr }: MobileScheduleInput): boolean =>
  normalizeScheduleList(list).some(
    (schedule) => schedule.name === name && schedule.prompt === prompt && schedule.cronExpr === cronExpr,
  )
