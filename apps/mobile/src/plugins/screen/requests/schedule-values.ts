import { readNumber, readOneOf, readText, type UnknownRecord } from '@/lib/read-record'
import { createMobileScheduleDraft, type MobileScheduleDraft } from '@/resources/schedules/schedule-draft'
import { validateMobileScheduleDraft } from '@/resources/schedules/schedule-validation'

export const CADENCES = ['daily', 'weekdays', 'interval'] as const
/** An automation as the sheet shows it: when it runs is a choice and a time, not a line of stars. */
export interface ScheduleValues {
  draft: MobileScheduleDraft
  cadence: (typeof CADENCES)[number]
  time: string
}
const TIME = /^([01]\d|2[0-3]):[0-5]\d$/

/** What the plugin proposes, in the phone's own time zone. */
export function proposedSchedule(proposal: UnknownRecord): ScheduleValues {
  const text = (key: string) => readText(proposal[key]) ?? ''
  const interval = readNumber(proposal.intervalMinutes, 1)
  const draft = createMobileScheduleDraft(null, { fallbackWorkingDir: text('workingDir') })
  return {
    draft: {
      ...draft,
      ...{ name: text('name') || text('title'), prompt: text('prompt') },
      timezone: Intl.DateTimeFormat().resolvedOptions().timeZone || draft.timezone,
      intervalMinutes: interval === null ? '' : String(interval),
    },
    cadence: readOneOf(proposal.cadence, CADENCES) ?? (interval === null ? 'daily' : 'interval'),
    time: TIME.test(text('time')) ? text('time') : '09:00',
  }
}

/** The draft to send, or the key of the text that says what is wrong with it. */
export function scheduleToSend({ draft, cadence, time }: ScheduleValues): MobileScheduleDraft | string {
  if (cadence === 'interval') {
    if (draft.intervalMinutes.trim() === '') return 'plugins.automationInvalid'
    return validateMobileScheduleDraft(draft) ? 'plugins.automationInvalid' : draft
  }
  if (!TIME.test(time)) return 'plugins.automationTimeInvalid'
  const [hour, minute] = time.split(':').map(Number)
  const timed = {
    ...draft,
    intervalMinutes: '',
    cronExpr: `${minute} ${hour} * * ${cadence === 'weekdays' ? '1-5' : '*'}`,
  }
  return validateMobileScheduleDraft(timed) ? 'plugins.automationInvalid' : timed
}
