/*
 * Keeps schedules and their runs in the store and starts a task whenever one falls due. A single
 * timer wakes it; each due schedule first gets its next time and is then fired, which stores a run
 * and hands the prompt to a session. The run stays `running` until the news that the session's
 * turn has ended comes back through `notice`. Nothing but the timer is held in memory, so lists
 * are read afresh from the store and written back whole.
 */
import type { Timer } from 'tamber-shared/clock'
import { isRecord } from 'tamber-shared/is-record'
import type { OpenRecord } from 'tamber-shared/records'
import type { Desktop } from '../desktop.ts'
import { nextFiring } from './cron.ts'

export interface Schedule extends OpenRecord {
  id: string
  name: string
  status: 'active' | 'paused' | 'expired'
  /** The task in which it works; each run has one of its own when it names none. */
  targetSessionId: string | null
  /**
   * In milliseconds; null when the expression can't be read or has no further time, and then the
   * timer passes it over.
   */
  nextFireAt: number | null
  prompt?: string
  cronExpr?: string
  timezone?: string
  /** The folder of a plugin that it can't do without. */
  needsPlugin?: string
}
export interface StoredRun extends OpenRecord {
  id: string
  scheduleId: string
  /**
   * Null when a missing plugin stopped the run before it had a task.
   */
  sessionId: string | null
  firedAt: number
  status: 'running' | 'success' | 'failed' | 'interrupted'
  readAt: number | null
}

/**
 * Older runs beyond this number drop out when a new one is stored.
 */
const MANY_RUNS = 500
const TITLE = '[Schedule] '

/** Begins tasks by the clock, and keeps what became of each. */
export class Scheduler {
  private readonly desktop: Desktop
  private timer: Timer | null = null

  constructor(desktop: Desktop) {
    this.desktop = desktop
  }

  schedules = (): Schedule[] => this.desktop.store.value<Schedule[]>('schedules', [])
  /** Newest first. */
  runs = (): StoredRun[] =>
    this.desktop.store.value<StoredRun[]>('schedule runs', []).sort((a, b) => b.firedAt - a.firedAt)

  /**
   * Must come before other work: a run still marked as running at this point has no turn left that
   * could end it. Firings missed meanwhile are caught up by the timer.
   */
  start(): void {
    // What the last end of the program cut off.
    for (const { id, status } of this.runs())
      if (status === 'running') this.finish(id, { status: 'interrupted', errorMsg: 'The computer was switched off.' })
    this.wait()
  }
  stop(): void {
    this.desktop.options.clock.clearTimeout(this.timer)
  }

  /** One with the id of a known one takes its place. */
  add(input: OpenRecord): Schedule {
    const id = typeof input.id === 'string' ? input.id : globalThis.crypto.randomUUID()
    const { cronExpr, timezone, targetSessionId, recurring } = input
    // The fixed fields come after the input and win over it, so a paused schedule that is added
    // again is active. An unreadable expression is stored too, with null as its next time.
    const schedule: Schedule = {
      ...input,
      ...{ id, name: String(input.name ?? ''), status: 'active', updatedAt: this.now() },
      targetSessionId: typeof targetSessionId === 'string' ? targetSessionId : null,
      nextFireAt: nextFiring(String(cronExpr ?? ''), this.now(), typeof timezone === 'string' ? timezone : undefined),
      ...(recurring === false && { recurring }),
    }
    this.save([...this.schedules().filter((one) => one.id !== id), schedule])
    this.tell('changed', schedule.id)
    this.wait()
    return schedule
  }

  /** As by the clock, only now. */
  fire(scheduleId: string): void {
    const schedule = this.schedules().find(({ id }) => id === scheduleId)
    if (!schedule) return
    const { store, sessions, inputs, agents } = this.desktop
    const firedAt = this.now()
    const missing = this.missingPlugin(schedule)
    const known = schedule.targetSessionId ? store.session(schedule.targetSessionId) : null
    // A named task that no longer exists is replaced by a new one. With the plugin missing none is
    // created, so a blocked run leaves no empty task behind.
    const session = known ?? (missing ? null : sessions.create({ title: TITLE + schedule.name, source: 'scheduler' }))
    const run: StoredRun = {
      ...{ id: globalThis.crypto.randomUUID(), scheduleId, sessionId: session?.id ?? null, firedAt, readAt: null },
      status: 'running',
    }
    // Stored before the agent sets off, because `notice` finds the run by its session and its
    // `running` status.
    store.setValue('schedule runs', [run, ...this.runs()].slice(0, MANY_RUNS))
    this.change(scheduleId, { lastFiredAt: firedAt })
    this.tell('fired', scheduleId, { runId: run.id })
    if (missing) {
      const preRunHookResult = { decision: 'block', stderr: 'A plugin is missing', checkSucceeded: false }
      const errorMsg = `The plugin “${missing.name}” is missing.`
      this.finish(run.id, {
        status: 'failed',
        failureKind: 'precheck',
        missingPlugin: missing,
        preRunHookResult,
        errorMsg,
      })
      return
    }
    if (!session) return
    this.tell('session-bound', scheduleId, { runId: run.id, sessionId: session.id })
    inputs.add(session.id, { clientId: globalThis.crypto.randomUUID(), text: String(schedule.prompt ?? schedule.name) })
    agents.advance(session.id)
  }

  /** Hears what phones are told: the end of a turn is the end of its run. */
  notice(channel: string, payload: unknown): void {
    if (channel !== 'tamber:status-changed' || !isRecord(payload) || payload.isRunning !== false) return
    // Turns that a person began in a task without a running run find nothing here and are left
    // alone.
    const run = this.runs().find(({ status, sessionId }) => status === 'running' && sessionId === payload.sessionId)
    if (!run?.sessionId) return
    // Only the last message decides: an error there fails the run, and anything else, even no
    // message, counts as success.
    const [last] = this.desktop.store.latestMessages(run.sessionId, 1)
    const message = last?.role === 'error' && isRecord(last.content) ? String(last.content.message) : null
    if (message === null) this.finish(run.id, { status: 'success' })
    else this.finish(run.id, { status: 'failed', errorMsg: message })
  }

  /**
   * Closes a run and tells the phones. An interrupted run keeps that status in the store but is
   * told as `failed`.
   */
  private finish(runId: string, changes: Partial<StoredRun>): void {
    const run = this.runs().find(({ id }) => id === runId)
    if (!run) return
    const { scheduleId, sessionId } = run
    const done = { ...run, ...changes, finishedAt: this.now() }
    this.desktop.store.setValue(
      'schedule runs',
      this.runs().map((one) => (one.id === runId ? done : one)),
    )
    const error = done.status === 'success' ? {} : { error: String(changes.errorMsg) }
    this.tell(done.status === 'success' ? 'completed' : 'failed', scheduleId, {
      ...{ runId, ...error },
      ...(sessionId && { sessionId }),
    })
  }

  private missingPlugin({ needsPlugin }: Schedule) {
    if (!needsPlugin) return null
    const installed = this.desktop.plugins.installed().find(({ folder }) => folder === needsPlugin)
    // A plugin that is installed but switched off counts as missing as well; `installed` in the
    // result tells the two cases apart.
    if (installed?.enabled) return null
    const name = needsPlugin[0]?.toUpperCase() + needsPlugin.slice(1)
    return { wispId: needsPlugin, pluginId: needsPlugin, name, ...(installed && { installed: true }) }
  }

  /** One timer for whatever comes next. */
  private wait(): void {
    const { clock } = this.desktop.options
    clock.clearTimeout(this.timer)
    const due = this.schedules().flatMap(({ status, cronExpr, nextFireAt }) =>
      status === 'active' && cronExpr && nextFireAt ? [nextFireAt] : [],
    )
    if (due.length === 0) return
    // Sleeps an hour at most and then reckons again from the clock: something due in two and a
    // half hours takes wakings after one, two and two and a half. What is overdue gets a wait of
    // 0.
    this.timer = clock.setTimeout(() => this.fireDue(), Math.max(0, Math.min(Math.min(...due) - this.now(), 3_600_000)))
  }
  private fireDue(): void {
    for (const { id, status, cronExpr, timezone, nextFireAt, recurring } of this.schedules()) {
      if (status !== 'active' || !cronExpr || !nextFireAt || nextFireAt > this.now()) continue
      // Counted from now and not from the time that was due, so missed firings shrink to one. An
      // hourly schedule due at 10:00 and noticed at 13:10 fires once and is next due at 14:00.
      const next = recurring === false ? null : nextFiring(cronExpr, this.now(), timezone)
      // Moved on before it fires, so the same time can't come due again; `fire` then merges its
      // own change into the newly stored schedule.
      this.change(id, { nextFireAt: next, ...(next === null && { status: 'expired' }) })
      this.fire(id)
    }
    this.wait()
  }

  private now = () => this.desktop.options.clock.now()
  private save(schedules: readonly Schedule[]): void {
    this.desktop.store.setValue('schedules', schedules)
  }
  private change(id: string, changes: Partial<Schedule>): void {
    this.save(this.schedules().map((one) => (one.id === id ? { ...one, ...changes } : one)))
  }
  private tell(type: string, scheduleId: string, more: object = {}): void {
    this.desktop.push('tamber:schedule:event', { type, scheduleId, ...more })
  }
}
