/*
 * Creates schedules, lists them with their runs, and marks runs as read. Schedules and runs are
 * asked of the scheduler on each request, while a read mark is written to the store and then
 * announced to phones.
 */
import { HOST } from 'tamber-shared/channels'
import { unknownId } from '../refusal.ts'
import { fields, text, wholeNumber } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'

/** Tasks that run by the clock. */
export const scheduleChannels: ChannelGroup = ({ store, options, push, scheduler }) => {
  const { schedules, runs } = scheduler
  return [
    serve('tamber:schedule:create', ([input]) => {
      const { name, cronExpr, ...more } = fields(input)
      return scheduler.add({ ...more, name: text(name, 'name'), cronExpr: text(cronExpr, 'cronExpr') })
    }),
    serve('tamber:schedule:list', schedules),
    serve(HOST.listScheduleRuns, ([scheduleId, limit]) => {
      const id = text(scheduleId, 'scheduleId')
      const own = runs().filter((run) => run.scheduleId === id)
      // Takes the front of the list: 50 runs if no limit is given, 500 at most.
      return own.slice(0, wholeNumber(limit ?? 50, 'limit', 1, 500))
    }),
    serve('tamber:schedule:list-sidebar-index-runs', () => ({
      runs: runs().flatMap(({ id, scheduleId, ...run }) => {
        const schedule = schedules().find((candidate) => candidate.id === scheduleId)
        // A run whose schedule is gone is left out, for it has no name or status to show.
        if (!schedule) return []
        const { name: scheduleName, status: scheduleStatus, nextFireAt } = schedule
        return [{ ...run, runId: id, scheduleId, scheduleName, scheduleStatus, nextFireAt }]
      }),
    })),
    serve(HOST.markRunRead, ([runId]) => {
      const id = text(runId, 'runId')
      const run = runs().find((candidate) => candidate.id === id)
      if (!run) throw unknownId('run')
      // Reading twice keeps the first time and sends no second event.
      if (run.readAt !== null) return
      const readAt = options.clock.now()
      store.setValue(
        'schedule runs',
        runs().map((other) => (other.id === id ? { ...other, readAt } : other)),
      )
      push('tamber:schedule:event', { type: 'read', scheduleId: run.scheduleId })
    }),
  ]
}
