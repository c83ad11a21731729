/*
 * Builds a snapshot from all stored messages, counting them and adding up their costs for each
 * pair of day and agent.
 */
import { HOST } from 'tamber-shared/channels'
import { messageUsageCostRows, usageCostTotals } from 'tamber-shared/conversation/usage-costs'
import { type ChannelGroup, serve } from './channel.ts'

const DAYS = 7

/** What the widgets of the phone's home screen show: the work of the last days, by agent. */
export const usageWidgetChannels: ChannelGroup = ({ store }) => [
  serve(HOST.getUsageWidgetSnapshot, () => {
    const rows = store.sessions().flatMap(({ id, agentKind }) =>
      store.messages(id).map(({ createdAt = '', agentMeta, role }) => ({
        day: createdAt.slice(0, 10),
        source: agentKind,
        costs: messageUsageCostRows(agentMeta, role),
      })),
    )
    // Takes the last seven days that have messages, not seven calendar days, so quiet days are
    // skipped. Messages without a date have an empty day and drop out here.
    const days = [...new Set(rows.map(({ day }) => day))].filter(Boolean).sort().slice(-DAYS)
    const sources = [...new Set(rows.map(({ source }) => source))]
    const daily = days.flatMap((day) =>
      sources.flatMap((source) => {
        const ofDay = rows.filter((row) => row.day === day && row.source === source)
        const money = usageCostTotals(ofDay.flatMap(({ costs }) => costs))
        // A pair without messages gets no row, so readers must not expect every agent on every
        // day.
        return ofDay.length > 0 ? [{ day, source, messages: ofDay.length, money }] : []
      }),
    )
    return { ok: true as const, snapshot: { version: 1, sources, usage: { daily, days } } }
  }),
]
